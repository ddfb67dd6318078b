/*
 * Brings a cloud file down as ciphertext, decrypts it and places the plaintext at the picked path
 * on the encrypted drive. The checkpoint's placing flag is set just before the placing and cleared
 * when that doesn't complete, so the run after an interruption can tell the job's own file at the
 * target from somebody else's. The download is kept in the checkpoint from run to run, whereas a
 * leftover part file is dropped at the start of each.
 */
import { windowsFiles } from '@corvel/windows-files';
import { cipherSizeOf } from '../gm/object-format';
import { driveOnceOpen } from '../space/drive-once-open';
import { executorOf, needsAction, type TaskExecutor, type TaskOutcome } from '../task/task-executor';
import { decryptToFile, partFileOf } from '../transfer/decrypt-download';
import { dropTemporary, outcomeOfError } from '../transfer/outcomes';
import { ifExists } from '../user-files/file-errors';
import { unlinkIfExists } from '../user-files/vault-fs';
import type { CloudFile } from './cloud-scope';
import {
  CipherFetch,
  type CloudDownloadCheckpoint,
  type DownloadContext,
  discardDownload,
} from './fetch-cipher';
import type { CloudJobDeps } from './job-deps';

export interface CloudRetrieveIntent extends CloudFile {
  targetPath: string;
  /** The encrypted drive when the target was picked. */
  drive: string;
}

type RetrieveContext = DownloadContext<CloudRetrieveIntent>;

export function retrieveExecutor(deps: CloudJobDeps): TaskExecutor {
  const dropPart = ({ id, intent }: RetrieveContext) => dropTemporary(partFileOf(intent.targetPath, id));
  return executorOf<CloudRetrieveIntent, CloudDownloadCheckpoint>('cloud-retrieve', {
    run: async (context) => {
      await dropPart(context);
      return runRetrieveTask(deps, context).catch(outcomeOfError);
    },
    onLoaded: dropPart,
    discard: async (context) => {
      const { checkpoint, intent } = context;
      await discardDownload(context);
      await dropPart(context);
      // A kill or a pulled card leaves half the plaintext on a drive that may be closed by now.
      const hasDecrypted = checkpoint?.fetched === cipherSizeOf(intent.plainSize);
      // Decryption begins once the whole ciphertext is there, so with less of it no plaintext can
      // have been left. With another drive open than the one picked, the clean-up ends here.
      if (!hasDecrypted || (await driveOnceOpen(deps)) !== intent.drive) return;
      await dropPart(context);
      // Called for its side effect: an empty file that had claimed the name is removed.
      if (checkpoint.placing) await atTarget(context);
    },
  });
}

async function runRetrieveTask(deps: CloudJobDeps, context: RetrieveContext): Promise<TaskOutcome> {
  const scope = deps.scope();
  if (!scope) return needsAction('tasks.reason.not-ready');
  const { targetPath, drive } = context.intent;
  const isDriveThere = () => deps.spaceMount() === drive;
  const wasPlacing = context.checkpoint?.placing === true;
  // With the drive away, the target would look absent and a file already placed would be fetched
  // again.
  if (wasPlacing && !isDriveThere()) return needsAction('tasks.reason.space-closed');

  const fetch = new CipherFetch(deps, scope, context, 'cloud-down');
  const found = await atTarget(context);
  if (found === 'own') {
    await discardDownload(context);
    return { kind: 'completed' };
  }
  // Withdrawn before the run goes on, or a later one could take a foreign file of equal size for
  // its own.
  if (wasPlacing) await fetch.save({ placing: false });
  if (found === 'foreign') return needsAction('tasks.reason.target-exists');

  const stop = await fetch.fetchCipher();
  if (stop) return stop;
  // The drive may have been closed during the download, which doesn't need it.
  if (!isDriveThere()) return needsAction('tasks.reason.space-closed');
  let isPlacing = false;
  const outcome = await decryptToFile(context, await fetch.download(), {
    path: targetPath,
    isDriveThere,
    beforePlacing: () => {
      isPlacing = true;
      return fetch.save({ placing: true });
    },
  });
  // Whatever stands there is somebody else's, and may well have the same size.
  if (isPlacing && outcome.kind !== 'completed') await fetch.save({ placing: false });
  return outcome;
}

/** Whose file stands at the target. The empty one with which an interrupted placing had claimed the name goes. */
async function atTarget({ intent, checkpoint }: RetrieveContext): Promise<'none' | 'own' | 'foreign'> {
  const stats = await ifExists(windowsFiles.lstat(intent.targetPath), null);
  if (!stats) return 'none';
  if (!checkpoint?.placing || !stats.isFile()) return 'foreign';
  // Compared before the test for emptiness, so that an empty cloud file counts as placed. For a
  // plainSize of 1000, a file of 1000 bytes is the job's own, one of 400 is foreign, and one of 0
  // is removed.
  if (stats.size === intent.plainSize) return 'own';
  if (stats.size > 0) return 'foreign';
  await unlinkIfExists(intent.targetPath);
  return 'none';
}
