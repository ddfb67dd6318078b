/*
 * Builds the cloud services once and keeps them tied to the verified card. The keyring's two
 * callbacks set and clear the shared current scope, and the host and the jobs reach it through the
 * scope function, so each call sees the card of that moment. The executors are registered with the
 * task center before the services are returned.
 */
import type { CardFlowSession } from '@corvel/account-host';
import { windowsPath } from '@corvel/windows-files';
import type { Keyrings } from '../gm/wiring';
import type { DataArea } from '../recovery/data-area';
import { NO_CARD_SIGNATURE, type ServerApiResult } from '../server-api/server-api-client';
import type { ClientSpace, SpacePort } from '../space/client-space';
import type { TaskCenter } from '../task/task-executor';
import { SealedCopies } from '../transfer/sealed-copies';
import type { Pickers } from '../user-files/pickers';
import type { VaultAssetsPort } from '../vault/vault-assets-port';
import { CLOUD_CLIENT_TIMES, CloudClient } from './cloud-client';
import { CloudHost } from './cloud-host';
import { CloudScope } from './cloud-scope';
import { CloudDownloads } from './downloads';
import { CLOUD_TUNING, type CloudJobDeps, type CloudTuning } from './job-deps';
import { CloudPreviews } from './previews';
import { retrieveExecutor } from './retrieve-job';
import { saveToVaultExecutor } from './save-job';
import { uploadExecutor } from './upload-job';
import { CloudUploads } from './uploads';

export interface CloudContext {
  pickers: Pickers;
  env: { serverUrl: string };
  desktop: { app: { userDataDir: string } };
}

export interface CloudDeps {
  session(): CardFlowSession | null;
  keyrings: Pick<Keyrings, 'ofVerifiedCard'>;
  space: Pick<ClientSpace, 'spaceMount' | 'isOnClosedDrive' | 'verifiedSerial'> & {
    host: Pick<SpacePort, 'onAccessChange'>;
  };
  tasks: CloudJobDeps['tasks'] & Pick<TaskCenter, 'register'>;
  assets: VaultAssetsPort;
  /** Serials of the cards that this one replaced. */
  predecessors(cardSn: string): Promise<ServerApiResult<string[]>>;
  tuning?: Partial<CloudTuning>;
}

/** The cloud space by subject, as its handlers call it. */
export interface ClientCloud {
  host: CloudHost;
  uploads: CloudUploads;
  downloads: CloudDownloads;
  previews: CloudPreviews;
  /** For the move to a replacement card. */
  dataArea: DataArea;
}

/** The cloud space, following the verified card, with its jobs registered. */
export function createCloud(
  { env, pickers, desktop }: CloudContext,
  { session, keyrings, space, tasks, assets, predecessors, tuning }: CloudDeps,
): ClientCloud {
  // The session is passed as a function, so this one client can serve through changes of account
  // and card.
  const client = new CloudClient({
    baseUrl: env.serverUrl,
    session,
    signCard: NO_CARD_SIGNATURE,
    ...CLOUD_CLIENT_TIMES,
  });
  const copies = new SealedCopies(windowsPath.join(desktop.app.userDataDir, 'cloud-tmp'), predecessors);
  // A new ring gets a new scope object instead of a changed old one. That lets code that has
  // waited tell by identity whether its scope still holds.
  let current: CloudScope | null = null;
  const keys = keyrings.ofVerifiedCard({
    scope: () => space.verifiedSerial(),
    onNew: (ring) => {
      const cardSn = space.verifiedSerial();
      if (!cardSn) return;
      current = new CloudScope(ring, client, cardSn);
      // Not awaited: the new scope is already in place and can be used while the copies are dealt
      // with.
      void copies.dropReplaced(cardSn);
    },
    onDrop: () => {
      current = null;
    },
  });
  // This has to follow the creation of keys, whose sync function is handed over here to run on
  // changes of access.
  space.host.onAccessChange(keys.sync);
  // Without a ring the answer is empty even if current still holds a scope. current is read after
  // keys.ring() returns, so a change made during that call is seen.
  const scope = () => keys.ring() && current;

  const jobs = {
    client,
    scope,
    tasks,
    assets,
    // Wrapped so that the method runs on space itself and the mount is asked for at each use,
    // since it can change while a job runs.
    spaceMount: () => space.spaceMount(),
    isOnClosedDrive: (path: string) => space.isOnClosedDrive(path),
    copies,
    tuning: { ...CLOUD_TUNING, ...tuning },
  };
  const host = new CloudHost({ client, scope });
  const previews = new CloudPreviews(jobs);

  tasks.register(uploadExecutor(jobs));
  tasks.register(retrieveExecutor(jobs));
  tasks.register(saveToVaultExecutor(jobs));
  // The executor comes from the same instance that is returned below, so the preview jobs and the
  // callers work with one CloudPreviews.
  tasks.register(previews.previewExecutor());

  return {
    host,
    uploads: new CloudUploads({ ...jobs, pickFile: pickers.pickFile }),
    downloads: new CloudDownloads({ ...jobs, pickSaveTarget: pickers.pickSaveTarget }),
    previews,
    dataArea: { verifyRecovery: () => host.verifyRecovery() },
  };
}
