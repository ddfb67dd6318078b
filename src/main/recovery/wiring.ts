/*
 * Builds the recovery client, the local data and the verifier, and connects them. Session and card
 * access are handed on as functions, so their current values can be read at the time of use. Vault
 * and conversation are checked only after a look at whether local data exists for the card; space
 * and cloud go straight to their own check.
 */
import type { CardFlowSession } from '@corvel/account-host';
import type { CardAccess } from '#shared/space';
import type { Environment } from '../environment';
import { NO_CARD_SIGNATURE } from '../server-api/server-api-client';
import { LocalData } from './adopt-local-data';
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
  areas: Required<DataAreas>;
}

export function createDataRecovery(
  { env }: { env: Pick<Environment, 'serverUrl' | 'installDir'> },
  { session, cardAccess, areas }: DataRecoveryDeps,
): DataRecovery {
  const client = new DataRecoveryClient({ baseUrl: env.serverUrl, session, signCard: NO_CARD_SIGNATURE });
  const localData = new LocalData(env.installDir, areas);

  // Without local data for this card the area answers 'none', which doesn't hold back completion.
  const inFolder = (area: 'vault' | 'conversation') => async (cardSn: string) =>
    (await localData.hasAreaData(area, cardSn)) ? areas[area].verifyRecovery(cardSn) : 'none';
  const checks = {
    space: areas.space.verifyRecovery,
    vault: inFolder('vault'),
    conversation: inFolder('conversation'),
    cloud: areas.cloud.verifyRecovery,
  };

  return { client, localData, verifier: new RecoveryVerifier({ client, access: cardAccess, checks }) };
}
