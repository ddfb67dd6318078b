import { createHash } from 'node:crypto';
import { windowsPath } from '@corvel/windows-files';
import type { VaultImportFailure } from '#shared/vault';
import { decryptFile, decryptFileStream } from '../gm/decrypt-file';
import type { GmDecryptResult } from '../gm/object-core';
import { GmIntegrityError } from '../gm/object-format';
import type { TaskOutcome, TaskReason } from '../task/task-executor';
import { needsAction } from '../task/task-executor';
import { placeExclusive } from '../user-files/vault-fs';
import type {
  StreamImportRequest,
  StreamReader,
  TurnOptions,
  VaultAssetsPort,
} from '../vault/vault-assets-port';
import {
  dropTemporary,
  outcomeOfError,
  stopOutcome,
  type TransferContext,
  throwIfAskedToStop,
} from './outcomes';
import { type SealedFile, withFileCipher } from './sealed-file';

/** A finished download, and what its plaintext must be. */
export interface Download extends SealedFile {
  cipherPath: string;
  plainSize: number;
  /** Where the sender has named one. */
  plainSm3?: string;
  /** The download was damaged and is deleted: the job's checkpoint must forget it. */
  startOver(): Promise<void>;
}

export interface FileTarget {
  path: string;
  /** Asked when the card's turn has come, for a target on the encrypted drive. */
  isDriveThere?(): boolean;
  /** The last step before the target appears. A failure keeps it from appearing. */
  beforePlacing?(): Promise<void>;
}

const IMPORT_REASONS: Partial<Record<VaultImportFailure, TaskReason>> = {
  'name-conflict': 'tasks.reason.asset-name-taken',
  'folder-not-found': 'tasks.reason.target-missing',
  'disk-space': 'tasks.reason.disk-space',
  'disk-full': 'tasks.reason.disk-full',
  'space-unknown': 'tasks.reason.space-unknown',
  network: 'tasks.reason.offline',
};

/** Where this job's plaintext lies until it is placed. Not made from the target's name, which may be as long as any. */
export function partFileOf(targetPath: string, jobId: string): string {
  const name = createHash('sha256').update(jobId).digest('hex').slice(0, 16);
  return windowsPath.join(windowsPath.dirname(targetPath), `${name}.cvl-part`);
}

/** The target appears whole and verified, or not at all, and replaces nothing. Never throws. */
export async function decryptToFile(
  context: TransferContext,
  download: Download,
  { path, isDriveThere = () => true, beforePlacing }: FileTarget,
): Promise<TaskOutcome> {
  const part = partFileOf(path, context.id);
  const onProgress = (done: number) => {
    context.progress('decrypting', done, download.plainSize);
    throwIfAskedToStop(context);
  };
  try {
    onProgress(0);
    const result = await context.card(async () => {
      throwIfAskedToStop(context);
      if (!isDriveThere()) return null;
      await dropTemporary(part);
      return withFileCipher(download, (cipher) =>
        decryptFile(cipher, download.cipherPath, part, { onProgress, ...digestFor(download) }),
      );
    });
    if (!result) return needsAction('tasks.reason.space-closed');
    checkPlaintext(result, download);
    await beforePlacing?.();
    if (!(await placeExclusive(part, path, () => context.control() !== null)))
      return needsAction('tasks.reason.target-exists');
    return await finish(download, { kind: 'completed' });
  } catch (error) {
    const stop = stopOutcome(context, 'tasks.reason.paused-decrypting');
    return stop ? await finish(download, stop) : await failWith(error, download);
  } finally {
    await dropTemporary(part);
  }
}

/**
 * As a new asset, without any plaintext on disk. Once the import has begun it runs to its end, unless another program
 * holds the encrypted file. Never throws.
 */
export async function decryptIntoVault(
  context: TransferContext,
  download: Download,
  assets: Pick<VaultAssetsPort, 'importStreamed'>,
  request: Omit<StreamImportRequest, 'size'> & { opId: string },
): Promise<TaskOutcome> {
  const { cipherPath, plainSize } = download;
  // The vault only learns that the reading failed.
  let readFailure: unknown;
  const read: StreamReader = async (onChunk) => {
    let done = 0;
    const pass = async (chunk: Uint8Array) => {
      done += chunk.length;
      await onChunk(chunk);
      context.progress('decrypting', done, plainSize);
    };
    try {
      const result = await withFileCipher(download, (cipher) =>
        decryptFileStream(cipher, cipherPath, pass, digestFor(download)),
      );
      checkPlaintext(result, download);
      return { ok: true };
    } catch (error) {
      readFailure = error;
      return { ok: false };
    }
  };

  const options: TurnOptions = {
    inTurn: (work) =>
      context.card(async () => {
        throwIfAskedToStop(context);
        context.progress('decrypting', 0, plainSize);
        return work();
      }),
    shouldStop: () => context.control() !== null,
  };
  const result = await assets
    .importStreamed({ ...request, size: plainSize }, read, options)
    .catch(() => null);
  if (result?.state === 'completed') return finish(download, { kind: 'completed' });
  if (result?.state === 'failed' && readFailure) return failWith(readFailure, download);
  const stop = stopOutcome(context, 'tasks.reason.paused-decrypting');
  if (stop) return finish(download, stop);
  switch (result?.state) {
    case 'interrupted':
      return needsAction('tasks.reason.not-ready');
    case 'failed':
      return needsAction(IMPORT_REASONS[result.reason] ?? 'tasks.reason.failed');
    default:
      return { kind: 'unknown' };
  }
}

function digestFor({ plainSm3 }: Download): { plainDigest: boolean } {
  return { plainDigest: plainSm3 !== undefined };
}

function checkPlaintext(result: GmDecryptResult, { plainSize, plainSm3 }: Download): void {
  if (result.plainLength !== plainSize) throw new GmIntegrityError('length');
  if (plainSm3 !== undefined && result.plainSm3 !== plainSm3) throw new GmIntegrityError('digest');
}

/** Only a job that can go on keeps its download. */
async function finish({ cipherPath }: Download, outcome: TaskOutcome): Promise<TaskOutcome> {
  if (outcome.kind !== 'paused') await dropTemporary(cipherPath);
  return outcome;
}

async function failWith(error: unknown, { cipherPath, startOver }: Download): Promise<TaskOutcome> {
  if (!(error instanceof GmIntegrityError)) return outcomeOfError(error);
  await dropTemporary(cipherPath);
  // A checkpoint that still counts on the file is put right by its absence.
  await startOver().catch(() => undefined);
  return needsAction('tasks.reason.integrity');
}
