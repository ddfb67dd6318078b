/*
 * Downloads a cloud file's ciphertext and imports it into the vault as an asset. An opId, kept in
 * the checkpoint from before the import starts, ties job and import together: through it both a
 * new run and the result check can ask the vault whether the import went through, and drop the
 * download if it did.
 */
import { newToken } from '../new-token';
import {
  executorOf,
  needsAction,
  type TaskCheckResult,
  type TaskExecutor,
  type TaskOutcome,
} from '../task/task-executor';
import { decryptIntoVault } from '../transfer/decrypt-download';
import { outcomeOfError } from '../transfer/outcomes';
import type { CloudFile } from './cloud-scope';
import {
  CipherFetch,
  type CloudDownloadCheckpoint,
  type DownloadContext,
  discardDownload,
} from './fetch-cipher';
import type { CloudJobDeps } from './job-deps';

export interface CloudSaveIntent extends CloudFile {
  /** In the vault; null is its top. */
  folderId: string | null;
  name: string;
  /** The name with the cloud file's extension. */
  fileName: string;
}

type SaveContext = DownloadContext<CloudSaveIntent>;

export function saveToVaultExecutor(deps: CloudJobDeps): TaskExecutor {
  return executorOf<CloudSaveIntent, CloudDownloadCheckpoint>('cloud-save-to-vault', {
    run: (context) => runSaveToVaultTask(deps, context).catch(outcomeOfError),
    checkResult: (context) => checkSave(deps, context),
    discard: discardDownload,
  });
}

async function runSaveToVaultTask(deps: CloudJobDeps, context: SaveContext): Promise<TaskOutcome> {
  const scope = deps.scope();
  if (!scope) return needsAction('tasks.reason.not-ready');
  // The name may be taken by this job's own asset, made just as the vault closed.
  if ((await checkSave(deps, context)) === 'completed') return { kind: 'completed' };
  const { nodeId, folderId, name, fileName } = context.intent;
  // Asked before the download, so that a taken name or a missing folder costs no transfer.
  const target = deps.assets.checkImportName({ folderId, name, fileName });
  if (target === 'name-taken') return needsAction('tasks.reason.asset-name-taken');
  if (target === 'folder-missing') return needsAction('tasks.reason.target-missing');

  const fetch = new CipherFetch(deps, scope, context, 'cloud-asset');
  const stop = await fetch.fetchCipher();
  if (stop) return stop;
  // An earlier id is kept: with a new one, checkSave could no longer find an import begun under
  // the old one.
  const opId = context.checkpoint?.opId ?? newToken('cimp');
  await fetch.save({ opId });
  const request = { opId, name, folderId, fileName, source: 'cloud', ref: nodeId } as const;
  return decryptIntoVault(context, await fetch.download(), deps.assets, request);
}

async function checkSave({ assets }: CloudJobDeps, context: SaveContext): Promise<TaskCheckResult> {
  const opId = context.checkpoint?.opId;
  // The id is saved just before the import, so without one no import can have begun.
  if (!opId) return 'not-done';
  const { state } = await assets.checkImport(opId);
  // A vault that isn't ready can't tell, which is different from an import that didn't happen.
  if (state !== 'completed') return state === 'not-ready' ? 'unknown' : 'not-done';
  await discardDownload(context);
  return 'completed';
}
