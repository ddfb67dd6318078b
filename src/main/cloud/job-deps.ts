import type { CloudTaskStart } from '#shared/cloud';
import { MIB } from '#shared/storage-sizes';
import type { TaskCenter, TaskSubmission } from '../task/task-executor';
import { NETWORK_TIMES, type NetworkTimes } from '../transfer/network-wait';
import type { SealedCopies } from '../transfer/sealed-copies';
import type { SpaceLocation } from '../user-files/import-source';
import type { VaultAssetsPort } from '../vault/vault-assets-port';
import type { CloudClient } from './cloud-client';
import type { CurrentScope } from './cloud-scope';

export interface CloudTuning extends NetworkTimes {
  /** How long parts may make no progress before the server is probed. */
  stallMs: number;
  downloadChunkBytes: number;
  /** Of a download's unbroken beginning, from one checkpoint to the next. */
  downloadCheckpointBytes: number;
  encryptCheckpointBytes?: number;
}

const DOWNLOAD_CHUNK = 8 * MIB;
const DOWNLOAD_CHECKPOINT_BYTES = 64 * MIB;

export const CLOUD_TUNING: CloudTuning = {
  ...NETWORK_TIMES,
  stallMs: 15_000,
  downloadChunkBytes: DOWNLOAD_CHUNK,
  downloadCheckpointBytes: DOWNLOAD_CHECKPOINT_BYTES,
};

/** What the cloud space's jobs, and the requests that start them, can do to the world. */
export interface CloudJobDeps {
  client: CloudClient;
  scope: CurrentScope;
  tasks: Pick<TaskCenter, 'submit' | 'wait' | 'view' | 'listIsRead' | 'intentsOf'>;
  assets: VaultAssetsPort;
  spaceMount(): SpaceLocation;
  isOnClosedDrive(path: string): boolean;
  copies: Pick<SealedCopies, 'pathOf'>;
  tuning: CloudTuning;
}

export async function startJob({ tasks }: CloudJobDeps, job: TaskSubmission): Promise<CloudTaskStart> {
  const taskId = await tasks.submit(job);
  return taskId === null ? { error: 'not-ready' } : { taskId };
}
