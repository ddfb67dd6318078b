/** New content is encrypted into a work file, outside the vault's queue, and moved into place once it is whole. */
import { log } from '@corvel/log';
import { windowsFiles, windowsPath } from '@corvel/windows-files';
import { LIMITS } from '#shared/vault-names';
import { encryptFileResumable, type GmEncryptCheckpoint } from '../../gm/encrypt-file';
import { GmKeyError } from '../../gm/key-error';
import { type Refusal, refuse } from '../../results';
import { errorCode, ifExists, isHeldBack } from '../../user-files/file-errors';
import { isSameStamp, type SourceStamp, stampOf } from '../../user-files/source-stamp';
import { dropTemporary } from '../../user-files/temporaries';
import { exists, onceReleased, unlinkIfExists } from '../../user-files/vault-fs';
import type { TurnOptions } from '../vault-assets-port';
import { type ContentBinding, digestOf, newAssetKey, withContentContext } from './asset-content';
import { contentFile } from './content-files';
import { type AssetRecord, type ContentDigest, OP_ID_RE, type StoredKey, type VaultLayout } from './schema';
import type { VaultLibrary } from './vault-library';

export type WriteRefusal = 'source-unreadable' | 'too-large' | 'network' | 'disk-full' | 'io-failed';

export interface FileSource {
  sourcePath: string;
  /** How the caller last saw it. A run that goes on from a checkpoint relies on this to be the same file still. */
  stamp?: SourceStamp;
}

/** Where an encryption can go on: with the same asset id, which its digest covers, and the same key. */
export interface ContentResume extends StoredKey {
  assetId: string;
  enc: GmEncryptCheckpoint;
}

export interface EncryptOptions<Resume> extends TurnOptions {
  /** A failure ends the work. */
  onProgress?: (bytesDone: number) => void;
  /** With it the run can be resumed. It settles when the checkpoint is kept. */
  onCheckpoint?: (resume: Resume) => Promise<void>;
  resume?: Resume;
  checkpointBytes?: number;
}

const EXTENSION_OF = { import: 'c', replace: 'r' } as const;

export function workFile(
  layout: VaultLayout,
  opId: string,
  work: keyof typeof EXTENSION_OF,
  isResumable: boolean,
): string {
  return windowsPath.join(
    isResumable ? layout.partialDir : layout.stagingDir,
    `${opId}.${EXTENSION_OF[work]}`,
  );
}

function partialFiles(layout: VaultLayout, opId: string): string[] {
  if (!OP_ID_RE.test(opId)) return [];
  return [workFile(layout, opId, 'import', true), workFile(layout, opId, 'replace', true)];
}

/** What a resumable run has written so far. */
export async function partialBytes(layout: VaultLayout, opId: string): Promise<number> {
  let sum = 0;
  for (const path of partialFiles(layout, opId))
    sum += (await ifExists(windowsFiles.stat(path), null))?.size ?? 0;
  return sum;
}

/** Needs no open vault, and never fails. */
export async function discardPartial(layout: VaultLayout, opId: string): Promise<void> {
  for (const path of partialFiles(layout, opId)) await dropTemporary(path);
}

/** What can't be deleted goes with the next opening, or with its job. */
export async function dropWorkFile(path: string): Promise<void> {
  await unlinkIfExists(path).catch(() => undefined);
}

export async function contentKey(
  library: VaultLibrary,
  assetId: string,
): Promise<{ ok: true; key: StoredKey } | Refusal<'network' | 'io-failed'>> {
  try {
    return { ok: true, key: await newAssetKey(library.ring, assetId) };
  } catch (error) {
    log.warn('[vault] no content key', error);
    return refuse(error instanceof GmKeyError && error.reason !== 'card' ? 'network' : 'io-failed');
  }
}

export function writeRefusalOf(error: unknown, sourcePath?: string): WriteRefusal {
  if (error instanceof RangeError && error.message === 'too-large') return 'too-large';
  if (errorCode(error) === 'ENOSPC') return 'disk-full';
  return sourcePath && isHeldBack(error, sourcePath) ? 'source-unreadable' : 'io-failed';
}

/**
 * Encrypts a file as this version of the asset. One that another program saves meanwhile is "source-unreadable", and
 * the mixture is deleted; after other failures the work file is the caller's to keep or delete.
 */
export async function encryptSource(
  library: VaultLibrary,
  { sourcePath, stamp }: FileSource,
  { assetId, version, path }: { assetId: string; version: number; path: string },
  { onProgress, onCheckpoint, resume, checkpointBytes }: EncryptOptions<ContentResume>,
): Promise<
  { ok: true; binding: ContentBinding; digest: ContentDigest; stamp: SourceStamp } | Refusal<WriteRefusal>
> {
  const before = await stampOf(sourcePath);
  if (!before || !isSameStamp(before, stamp ?? before)) return refuse('source-unreadable');
  if (before.size > LIMITS.maxFileBytes) return refuse('too-large');

  let key = resume && { keyId: resume.keyId, wrap: resume.wrap };
  if (!key) {
    const made = await contentKey(library, assetId);
    if (!made.ok) return made;
    key = made.key;
  }
  const binding = { assetId, version, key };

  const encrypt = async () => {
    await windowsFiles.mkdir(windowsPath.dirname(path));
    return withContentContext(library.ring, binding, (cipher) =>
      encryptFileResumable(cipher, sourcePath, path, {
        maxBytes: LIMITS.maxFileBytes,
        plainDigest: true,
        resume: resume?.enc,
        checkpointBytes,
        onCheckpoint: onCheckpoint && ((enc) => onCheckpoint({ assetId, ...binding.key, enc })),
        onProgress: (done) => {
          library.assertOpen();
          onProgress?.(done);
        },
      }),
    );
  };
  const [end] = await Promise.allSettled([encrypt()]);

  const after = await stampOf(sourcePath);
  if (after && !isSameStamp(before, after)) await dropWorkFile(path);
  if (!after || !isSameStamp(before, after)) return refuse('source-unreadable');
  if (end.status === 'rejected') return refuse(writeRefusalOf(end.reason, sourcePath));
  return { ok: true, binding, digest: digestOf(end.value), stamp: before };
}

/**
 * Whether no other program holds the work file any more. Scanners read a large one for a while, so this waits outside
 * every queue; the file stays either way.
 */
export async function isReleased(
  library: VaultLibrary,
  path: string,
  shouldStop: () => boolean = () => false,
): Promise<boolean> {
  try {
    await onceReleased(path, () => library.isClosed || shouldStop());
    return true;
  } catch (error) {
    log.warn('[vault] a work file is held', error);
    return false;
  }
}

/**
 * Within the vault's turn: moves the work file into place and commits the record that names it, or leaves neither. Only
 * where another program was in the way is the work file kept, for a run that goes on.
 */
export async function commitContent(
  library: VaultLibrary,
  path: string,
  asset: AssetRecord,
  op: 'asset.created' | 'asset.content-updated',
): Promise<{ ok: true; isDurable: boolean } | Refusal<'disk-full' | 'io-failed'>> {
  const { assetId } = asset;
  const contentVersion = asset.content.version;
  const place = contentFile(library.layout, assetId, contentVersion);
  try {
    await library.files.place(path, assetId, contentVersion);
    const change = { table: 'assets', id: assetId, record: asset } as const;
    return { ok: true, isDurable: await library.commit(change, { op, assetId, contentVersion }) };
  } catch (error) {
    log.warn('[vault] content not committed', error);
    if (isHeldBack(error)) {
      const hasMoved = !(await exists(path).catch(() => true));
      if (hasMoved) await windowsFiles.rename(place, path).catch(() => dropWorkFile(place));
    } else {
      await dropWorkFile(path);
      await dropWorkFile(place);
    }
    return refuse(errorCode(error) === 'ENOSPC' ? 'disk-full' : 'io-failed');
  }
}
