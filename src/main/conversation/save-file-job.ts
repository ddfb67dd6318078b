/*
 * Saves a file received in a conversation, either to a path or into the vault. A run fetches the
 * ciphertext chunk by chunk into a temporary file, noting each chunk in the checkpoint, and then
 * decrypts the whole to its target. The same look at the target serves at the beginning of a run
 * and when a result is checked, so a save that had already succeeded isn't repeated. The
 * checkpoint's placing flag, written before anything appears at the destination, decides whether
 * an empty file there may be removed.
 */
import { windowsFiles, windowsPath, writeFully } from '@corvel/windows-files';
import { sm3OfFile } from '../gm/decrypt-file';
import { fileContentContext } from '../gm/message-seal';
import { checkWithoutDrive, driveOnceOpen } from '../space/drive-once-open';
import {
  executorOf,
  needsAction,
  type TaskCheckResult,
  type TaskContext,
  type TaskExecutor,
  type TaskOutcome,
} from '../task/task-executor';
import { type Download, decryptIntoVault, decryptToFile, partFileOf } from '../transfer/decrypt-download';
import { dropTemporary, mayGoOnIn, outcomeOfError, stopOutcome } from '../transfer/outcomes';
import { stampOf } from '../user-files/source-stamp';
import { exists, unlinkIfExists } from '../user-files/vault-fs';
import { type FileJobDeps, patiently } from './file-jobs';
import { recordAt, type StoredFile } from './local-message';
import type { Desk } from './mailbox';

interface PathTarget {
  kind: 'path';
  destPath: string;
  /** The encrypted drive, for a destination on it. */
  drive?: string;
}

/**
 * The message is found again by conversation and seq on each run. Its key and digest come from the
 * stored message and aren't copied into the job.
 */
export interface ConvSaveFileIntent {
  owner: string;
  conversationId: string;
  seq: number;
  /** The name of the download's temporary file. */
  tmpKey: string;
  /**
   * A vault import is recognised by its opId, so the id has to stay the same over all runs of the
   * job.
   */
  target: PathTarget | { kind: 'vault'; name: string; folderId: string | null; opId: string };
}

/**
 * Each save hands over a whole checkpoint, so one without `placing` takes the mark back.
 */
interface Checkpoint {
  /** Chunks. */
  fetched: number;
  /** The destination may have come into being. */
  placing?: true;
}

type Context = TaskContext<ConvSaveFileIntent, Checkpoint>;

/**
 * An import that can't be looked up is unknown, not undone: taking it for undone could import the
 * file twice.
 */
const IMPORT_CHECKS = { completed: 'completed', incomplete: 'not-done', 'not-ready': 'unknown' } as const;

export function fileSaveExecutor(deps: FileJobDeps): TaskExecutor {
  // The part file holds plaintext and lies by the destination. A vault target has none here.
  async function dropPart({ id, intent: { target } }: Context): Promise<void> {
    if (target.kind === 'path') await dropTemporary(partFileOf(target.destPath, id));
  }

  async function dropTemporaries(context: Context): Promise<void> {
    await dropPart(context);
    await dropTemporary(cipherPathOf(deps, context));
  }

  return executorOf<ConvSaveFileIntent, Checkpoint>('conv-save-file', {
    // Decryption begins anew in each run, so an old part file goes first. The ciphertext stays
    // unless the run completed or was cancelled, and lets the next run go on from its last chunk.
    run: async (context) => {
      const { target } = context.intent;
      await dropPart(context);
      const outcome = await save(deps, context).catch(outcomeOfError);
      if (outcome.kind === 'completed' || outcome.kind === 'cancelled') await dropTemporaries(context);
      // Asked after the save, since the drive may have closed during it. A cancelled job then
      // still needs its discard, which can wait for the drive.
      const isOutOfReach = target.kind === 'path' && !isDriveThere(deps, target);
      return outcome.kind === 'cancelled' ? { ...outcome, needsDiscard: isOutOfReach } : outcome;
    },
    // Without a finished file only the plaintext goes. The fetched chunks are kept for another
    // run.
    checkResult: async (context) => {
      const result = await savedAlready(deps, context);
      await (result === 'completed' ? dropTemporaries(context) : dropPart(context));
      return result;
    },
    discard: async (context) => {
      const { target } = context.intent;
      await dropTemporary(cipherPathOf(deps, context));
      // The first checkpoint follows the first chunk and so comes before any decryption. Without
      // one there is no plaintext to look for.
      if (target.kind !== 'path' || !context.checkpoint) return;
      // A kill or a pulled card leaves half the plaintext on a drive that may be closed by now.
      const watch = { scope: deps.verifiedSerial, spaceMount: deps.spaceMount };
      // If another drive opens, or none does, nothing is touched: the same path could then lead to
      // somebody else's files.
      if (target.drive !== undefined && (await driveOnceOpen(watch)) !== target.drive) return;
      await dropPart(context);
      await dropClaim(target, context);
    },
    onLoaded: dropPart,
  });
}

async function save(deps: FileJobDeps, context: Context): Promise<TaskOutcome> {
  const { owner, conversationId, seq, target } = context.intent;
  const desk = await deps.messages.mailboxes.desk();
  // Also stops when there is no desk at all, as undefined never equals the owner.
  if (desk?.mailbox.owner !== owner) return needsAction('tasks.reason.not-ready');
  const message = await messageOf(desk, context.intent);
  const file = message?.file;
  if (!file) return needsAction('tasks.reason.source-missing');
  if (target.kind === 'path' && !isDriveThere(deps, target)) return needsAction('tasks.reason.space-closed');
  // An earlier run may have placed the file and ended before its outcome was kept.
  if ((await savedAlready(deps, context)) === 'completed') return { kind: 'completed' };
  if (target.kind === 'path') {
    // Has to come before the check for existence, or the empty file of an interrupted run would
    // pass for somebody else's and block the job.
    await dropClaim(target, context);
    if (await exists(target.destPath)) return needsAction('tasks.reason.target-exists');
  }

  const stop =
    (await fetchCipher(deps, context, file)) ?? stopOutcome(context, 'tasks.reason.paused-decrypting');
  if (stop) return stop;
  const download: Download = {
    ring: desk.crypto.ring,
    key: await desk.crypto.keyOf(file.key),
    purpose: fileContentContext({ ...message, conversationId }),
    cipherPath: cipherPathOf(deps, context),
    plainSize: file.size,
    plainSm3: file.sm3,
    // With nothing counted as fetched, the next run downloads from the first chunk.
    startOver: () => context.saveCheckpoint({ fetched: 0 }),
  };
  // Tells a failure before the destination was touched from one after it.
  let isPlacing = false;
  // On disk before anything appears, so that a restart knows what may have happened.
  const beforePlacing = () => {
    isPlacing = true;
    return context.saveCheckpoint({ fetched: chunksOf(file), placing: true });
  };
  if (target.kind === 'path') {
    const outcome = await decryptToFile(context, download, {
      path: target.destPath,
      isDriveThere: () => isDriveThere(deps, target),
      beforePlacing,
    });
    if (outcome.kind !== 'needs-action') return outcome;
    // Returns with `placing` still in the checkpoint, so an empty claim on the closed drive can be
    // dropped once it is back.
    if (!isDriveThere(deps, target)) return needsAction('tasks.reason.space-closed');
    // Whatever stands there from now on is somebody else's, even an empty file.
    if (isPlacing) await context.saveCheckpoint({ fetched: chunksOf(file) });
    return outcome;
  }
  // From here on the import may exist, whatever becomes of this run.
  await beforePlacing();
  const { name, folderId, opId } = target;
  const request = { name, folderId, opId, fileName: file.name, ref: `${conversationId}:${seq}` };
  return decryptIntoVault(context, download, deps.assets, request);
}

/** Null when the temporary file is whole. */
async function fetchCipher(
  deps: FileJobDeps,
  context: Context,
  file: StoredFile,
): Promise<TaskOutcome | null> {
  const { attachmentId, cipherSize, chunkSize } = file;
  const path = cipherPathOf(deps, context);
  // The bytes in the first so many chunks. With 10,000 bytes in chunks of 4,096 that is 4,096,
  // 8,192 and 10,000, as the last chunk is short.
  const bytesOf = (chunks: number) => Math.min(cipherSize, chunks * chunkSize);
  const kept = context.checkpoint?.fetched ?? 0;
  // A file shorter than the checkpoint claims has lost data, and is fetched from the start. A
  // longer one is fine: a chunk may have been written just before its checkpoint, and is written
  // again.
  const first = ((await stampOf(path))?.size ?? 0) < bytesOf(kept) ? 0 : kept;
  context.progress('downloading', bytesOf(first), cipherSize);
  if (first === chunksOf(file)) return null;
  if (!(await mayGoOnIn(path, context))) return stopOutcome(context, 'tasks.reason.paused-downloading');

  await windowsFiles.mkdir(deps.tmpDir);
  // 'r+' keeps the chunks already there, while 'w' would empty the file.
  const handle = await windowsFiles.open(path, first > 0 ? 'r+' : 'w');
  try {
    for (let index = first; index < chunksOf(file); index++) {
      const get = () => deps.client.getAttachmentChunk(context.intent.conversationId, attachmentId, index);
      const chunk = await patiently(context, deps, 'tasks.reason.paused-downloading', get, (reason) =>
        needsAction(reason === 'not-found' ? 'tasks.reason.source-missing' : 'tasks.reason.failed'),
      );
      if ('kind' in chunk) return chunk;
      // In the example above the third chunk must have exactly 10,000 - 8,192 = 1,808 bytes. Any
      // other length would leave a gap or spill over.
      if (chunk.value.length !== bytesOf(index + 1) - bytesOf(index))
        return needsAction('tasks.reason.integrity');
      await writeFully(handle, chunk.value, bytesOf(index));
      // The bytes must be on disk before the checkpoint counts them, or a power cut could leave a
      // chunk marked as fetched that isn't there.
      await handle.datasync();
      context.progress('downloading', bytesOf(index + 1), cipherSize);
      await context.saveCheckpoint({ fetched: index + 1 });
    }
    return null;
  } finally {
    await handle.close();
  }
}

/** A file is known by its content, an asset by the id of its import. Throws when the card fails. */
async function savedAlready(
  deps: FileJobDeps,
  { intent, checkpoint }: Context,
): Promise<TaskCheckResult | TaskOutcome> {
  const { target } = intent;
  if (target.kind === 'vault') return IMPORT_CHECKS[(await deps.assets.checkImport(target.opId)).state];
  // Nothing can be read from a closed drive. The save is certainly not done only if placing never
  // began.
  if (!isDriveThere(deps, target))
    return checkpoint?.placing ? checkWithoutDrive(deps.spaceMount()) : 'not-done';
  const stamp = await stampOf(target.destPath);
  if (!stamp) return 'not-done';
  const desk = await deps.messages.mailboxes.desk();
  // Without the desk there is no digest to compare with, so a file that stands there proves
  // nothing.
  if (!desk) return 'unknown';
  const file = (await messageOf(desk, intent))?.file;
  // The size is compared first, which spares hashing a file that can't match. A message that is
  // gone gives undefined and so counts as not done.
  return file?.size === stamp.size && (await holds(desk, target, file)) ? 'completed' : 'not-done';
}

/** Throws when the store can't be read, which doesn't say that the message is gone. */
async function messageOf(desk: Desk, { conversationId, seq }: ConvSaveFileIntent) {
  return recordAt(await desk.historyOf(conversationId).records(), seq);
}

async function holds({ crypto }: Desk, { destPath }: PathTarget, { sm3 }: StoredFile): Promise<boolean> {
  return (await sm3OfFile(crypto.ring.card, destPath))?.sm3 === sm3;
}

/** Without hard links the name is claimed with an empty file, which an interrupted run may have left. */
async function dropClaim({ destPath }: PathTarget, { checkpoint }: Context): Promise<void> {
  // Both conditions are needed: an empty file may be the user's own if placing never began, and a
  // file with content is never removed here.
  if (checkpoint?.placing && (await stampOf(destPath))?.size === 0) await unlinkIfExists(destPath);
}

/** While the encrypted drive is closed, its letter may be another drive's. */
function isDriveThere({ spaceMount }: FileJobDeps, { drive }: PathTarget): boolean {
  return drive === undefined || drive === spaceMount();
}

function chunksOf({ cipherSize, chunkSize }: StoredFile): number {
  // 10,000 bytes in chunks of 4,096 make 2.44, so three chunks.
  return Math.ceil(cipherSize / chunkSize);
}

function cipherPathOf({ tmpDir }: FileJobDeps, { intent }: Context): string {
  return windowsPath.join(tmpDir, intent.tmpKey);
}
