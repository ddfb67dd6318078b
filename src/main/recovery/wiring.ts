import type { CardFlowSession } from '@corvel/account-host';
import type { AreaCheck, RecoveryArea } from '#shared/recovery';
import type { CardAccess } from '#shared/space';
import { LocalData } from '../activation/adopt-local-data';
import type { Environment } from '../environment';
import { NO_CARD_SIGNATURE } from '../server-api/server-api-client';
import type { DataAreas } from './data-area';
import { DataRecoveryClient } from './data-recovery-client';
import { RecoveryVerifier } from './recovery-verifier';

export interface DataRecovery {
  client: DataRecoveryClient;
  verifier: RecoveryVerifier;
  localData: LocalData;
}

export interface DataRecoveryDeps {
  session(): CardFlowSession | null;
  cardAccess(): CardAccess;
  areas: DataAreas;
}

export function createDataRecovery(
  { env }: { env: Pick<Environment, 'serverUrl' | 'installDir'> },
  { session, cardAccess, areas }: DataRecoveryDeps,
): DataRecovery {
  const client = new DataRecoveryClient({ baseUrl: env.serverUrl, session, signCard: NO_CARD_SIGNATURE });
  const localData = new LocalData(env.installDir, areas);

  async function check(name: RecoveryArea, cardSn: string): Promise<AreaCheck> {
    const inFolder = name === 'vault' || name === 'conversation';
    if (inFolder && !(await localData.hasAreaData(name, cardSn))) return 'none';
    // Files that no area can open are data out of reach.
    return areas[name]?.verifyRecovery(cardSn) ?? (inFolder ? 'incomplete' : 'none');
  }

  return { client, localData, verifier: new RecoveryVerifier({ client, access: cardAccess, check }) };
}
