import { windowsFiles, windowsPath } from '@corvel/windows-files';
import {
  encryptFileResumable,
  type GmEncryptCheckpoint,
  type GmTranscryptCheckpoint,
  transcryptFileResumable,
} from '../gm/encrypt-file';
import type { GmCipherContext } from '../gm/object-core';
import { GmIntegrityError } from '../gm/object-format';
import type { TaskOutcome } from '../task/task-executor';
import { needsAction } from '../task/task-executor';
import { isHeldBack } from '../user-files/file-errors';
import { isSameStamp, type SourceStamp, stampOf } from '../user-files/source-stamp';
import type { VaultAssetsPort } from '../vault/vault-assets-port';
import {
  dropTemporary,
  mayGoOnIn,
  outcomeOfError,
  stopOutcome,
  type TransferContext,
  throwIfAskedToStop,
} from './outcomes';
import { type SealedFile, withFileCipher } from './sealed-file';

/** What is to be sent, as it was when the user chose it. */
export type SendSource =
  | ({ kind: 'path'; path: string } & SourceStamp)
  | { kind: 'asset'; assetId: string; version: number; size: number };

/** Where sources lie. */
export interface SourcePlaces {
  assets: Pick<VaultAssetsPort, 'assetForSend' | 'withAssetSource'>;
  /** Of the encrypted drive. */
  isOnClosedDrive(path: string): boolean;
}

const CHANGED = needsAction('tasks.reason.source-changed');

/** Where an unfinished encryption goes on: `enc` of a file, `tx` of an asset. */
export interface EncryptionResume {
  enc?: GmEncryptCheckpoint;
  tx?: GmTranscryptCheckpoint;
}

export interface Sending extends SealedFile, SourcePlaces {
  source: SendSource;
  /** The temporary file; its folder is made. */
  cipherPath: string;
  resume: EncryptionResume;
  /** Puts it into the job's checkpoint. */
  saveResume(resume: EncryptionResume): Promise<void>;
  /** Costs a card call for each MiB. */
  plainDigest?: boolean;
  /** Besides the job's own "encrypting". */
  onProgress?(bytesDone: number): void;
  /** In place of 16 MiB. */
  checkpointBytes?: number;
}

type Encrypted = { plainSm3: string | null };

/** Why it can't be read as it was chosen; null when it can. */
export async function sourceObstacle(
  source: SendSource,
  { assets, isOnClosedDrive }: SourcePlaces,
): Promise<TaskOutcome | null> {
  if (source.kind === 'asset') {
    const asset = assets.assetForSend(source.assetId);
    return asset?.version === source.version && asset.size === source.size ? null : CHANGED;
  }
  const stamp = await stampOf(source.path);
  if (stamp !== null && isSameStamp(stamp, source)) return null;
  return isOnClosedDrive(source.path) ? needsAction('tasks.reason.space-closed') : CHANGED;
}

/**
 * Encrypts the source into the temporary file, looking at it before and afterwards. Never throws. An unfinished file
 * stays only where a later run can go on with it.
 */
export async function encryptForSending(
  context: TransferContext,
  sending: Sending,
): Promise<({ ok: true } & Encrypted) | { ok: false; outcome: TaskOutcome }> {
  const { source, cipherPath, resume } = sending;
  const before = await sourceObstacle(source, sending);
  if (before) return { ok: false, outcome: before };

  let canGoOn = Boolean(resume.enc ?? resume.tx);
  const saveResume = async (next: EncryptionResume) => {
    await sending.saveResume(next);
    canGoOn = true;
  };
  await mayGoOnIn(cipherPath, context);
  const [end] = await Promise.allSettled([
    context.card(async () => {
      throwIfAskedToStop(context);
      await windowsFiles.mkdir(windowsPath.dirname(cipherPath));
      return withFileCipher(sending, (cipher) => encrypt(context, cipher, { ...sending, saveResume }));
    }),
  ]);

  // A pulled card takes the drive and the vault with it, and stops the job: that is no change of the source.
  const paused = canGoOn ? 'tasks.reason.paused-encrypting-kept' : 'tasks.reason.paused-encrypting';
  const after = await sourceObstacle(source, sending);
  if (end.status === 'fulfilled' && end.value && !after) return { ok: true, ...end.value };
  const stop = stopOutcome(context, paused);
  const outcome = stop ?? after ?? (end.status === 'rejected' ? failureOf(end.reason, source) : CHANGED);
  if (!canGoOn || outcome === CHANGED || outcome.kind === 'cancelled') await dropTemporary(cipherPath);
  return { ok: false, outcome };
}

/** An unchanged file that can't be read is one that another program has locked. */
function failureOf(error: unknown, source: SendSource): TaskOutcome {
  const outcome = outcomeOfError(error);
  const isLocked = source.kind === 'path' && isHeldBack(error, source.path);
  return isLocked ? needsAction('assets.import.unreadable') : outcome;
}

/** Null when what was read is not what was chosen. */
async function encrypt(
  context: TransferContext,
  cipher: GmCipherContext,
  { source, assets, cipherPath, resume, saveResume, plainDigest, checkpointBytes, onProgress }: Sending,
): Promise<Encrypted | null> {
  const options = {
    plainDigest,
    checkpointBytes,
    onProgress: (done: number) => {
      context.progress('encrypting', done, source.size);
      onProgress?.(done);
      throwIfAskedToStop(context);
    },
  };
  if (source.kind === 'path') {
    const { plainLength, plainSm3 } = await encryptFileResumable(cipher, source.path, cipherPath, {
      ...options,
      resume: resume.enc,
      onCheckpoint: (enc) => saveResume({ enc }),
    });
    return plainLength === source.size ? { plainSm3 } : null;
  }

  const read = await assets.withAssetSource(source.assetId, source.version, async (content) => {
    try {
      const result = await transcryptFileResumable(content.ctx, content.path, cipher, cipherPath, {
        ...options,
        srcPlainDigest: true,
        resume: resume.tx,
        onCheckpoint: (tx) => saveResume({ tx }),
      });
      const isSame = result.plainLength === source.size && result.srcPlainSm3 === content.sm3;
      return isSame ? { plainSm3: result.plainSm3 } : null;
    } catch (error) {
      if (error instanceof GmIntegrityError) return null;
      throw error;
    }
  });
  return read.ok ? read.value : null;
}
