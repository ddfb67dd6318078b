/** New content for an asset. At every moment its record names one whole content, the old or the new. */
import { windowsPath } from '@corvel/windows-files';
import type { ProvenanceKind } from '#shared/vault';
import { sameFormat } from '#shared/vault-format';
import { splitFileName } from '#shared/vault-names';
import { type Refusal, refuse } from '../../results';
import { isSameStamp, type SourceStamp, stampOf } from '../../user-files/source-stamp';
import { type ContentBinding, decryptContent, isSameContent } from './asset-content';
import type { AssetResult } from './asset-edits';
import { type AssetRecord, type ContentDigest, OP_ID_RE } from './schema';
import type { VaultLibrary } from './vault-library';
import {
  type ContentResume,
  commitContent,
  dropWorkFile,
  type EncryptOptions,
  encryptSource,
  type FileSource,
  isReleased,
  type WriteRefusal,
  workFile,
} from './work-files';

export interface ReplaceRequest extends FileSource {
  opId: string;
  provenance: ProvenanceKind;
}

export interface ReplaceResume extends ContentResume {
  fromVersion: number;
}

/** "changed": another replacement came first. */
export type ReplaceRefusal =
  | 'invalid-op'
  | 'not-found'
  | 'format-mismatch'
  | 'busy'
  | 'changed'
  | WriteRefusal;

/**
 * A run that fails keeps nothing, even a resumable one: only what a crash has left, or another program has held to the
 * end, is gone on with.
 */
export async function replaceContent(
  library: VaultLibrary,
  assetId: string,
  request: ReplaceRequest,
  options: EncryptOptions<ReplaceResume> = {},
): Promise<AssetResult<ReplaceRefusal>> {
  if (!OP_ID_RE.test(request.opId)) return refuse('invalid-op');
  const { inTurn = (work) => work(), shouldStop, onCheckpoint } = options;
  const path = workFile(library.layout, request.opId, 'replace', onCheckpoint !== undefined);
  const isFree = () => isReleased(library, path, shouldStop);
  if (!(await isFree())) return refuse('io-failed');
  const written = await inTurn(() => encryptReplacement(library, assetId, request, path, options));
  if (!written.ok) return written;
  if (!(await isFree())) return refuse('io-failed');
  // Reading back has taken as long as encrypting, and a scanner its time.
  const stamp = await stampOf(request.sourcePath);
  if (!stamp || !isSameStamp(stamp, written.stamp)) return giveUp(path, 'source-unreadable');
  // Jobs that read the asset have their turn on the card too: none of them is in the way then.
  return inTurn(() => library.serial(() => switchContent(library, request, written, path)));
}

/** Into a work file that is known to open. */
async function encryptReplacement(
  library: VaultLibrary,
  assetId: string,
  request: ReplaceRequest,
  path: string,
  options: EncryptOptions<ReplaceResume>,
): Promise<({ ok: true; stamp: SourceStamp } & Written) | Refusal<ReplaceRefusal>> {
  const asset = library.asset(assetId);
  if (!asset) return refuse('not-found');
  const { ext } = splitFileName(windowsPath.basename(request.sourcePath));
  if (!sameFormat(ext, asset.fileExtension)) return refuse('format-mismatch');
  if (library.isBeingRead(assetId)) return refuse('busy');

  const { onCheckpoint, onProgress, resume } = options;
  const fromVersion = asset.content.version;
  const written = await encryptSource(
    library,
    request,
    { assetId, version: fromVersion + 1, path },
    {
      ...options,
      resume: resume?.assetId === assetId && resume.fromVersion === fromVersion ? resume : undefined,
      onCheckpoint: onCheckpoint && ((reached) => onCheckpoint({ ...reached, fromVersion })),
    },
  );
  if (!written.ok) return giveUp(path, written.reason);
  if (!(await readsBack(library, written, path, onProgress))) return giveUp(path, 'io-failed');
  return written;
}

/** Whether the asset's content is newer than that version. */
export function checkReplace(
  library: VaultLibrary,
  assetId: string,
  fromVersion: number,
): { state: 'not-found' } | { state: 'replaced' | 'unchanged'; asset: AssetRecord } {
  const asset = library.asset(assetId);
  if (!asset) return { state: 'not-found' };
  return { state: asset.content.version > fromVersion ? 'replaced' : 'unchanged', asset };
}

interface Written {
  binding: ContentBinding;
  digest: ContentDigest;
}

/** The old content is given up only for one that is known to open. The caller may still stop it, from `onProgress`. */
async function readsBack(
  library: VaultLibrary,
  { binding, digest }: Written,
  path: string,
  onProgress?: (bytesDone: number) => void,
): Promise<boolean> {
  const onChunk = async () => {
    library.assertOpen();
    onProgress?.(digest.size);
  };
  try {
    return isSameContent(await decryptContent(library.ring, binding, path, onChunk), digest);
  } catch {
    return false;
  }
}

async function switchContent(
  library: VaultLibrary,
  { provenance }: ReplaceRequest,
  { binding: { assetId, version, key }, digest }: Written,
  path: string,
): Promise<AssetResult<ReplaceRefusal>> {
  const before = library.asset(assetId);
  if (!before) return giveUp(path, 'not-found');
  if (before.content.version !== version - 1) return giveUp(path, 'changed');
  if (library.isBeingRead(assetId)) return giveUp(path, 'busy');

  const now = library.nowIso();
  const asset: AssetRecord = {
    ...before,
    content: { version, ...digest, key, replacedAt: now, replacedFrom: provenance },
    thumbnail: { state: 'none', version: before.thumbnail.version },
    updatedAt: now,
  };
  const committed = await commitContent(library, path, asset, 'asset.content-updated');
  if (!committed.ok) return committed;
  // Else a power cut could bring back the record that names it. The next opening deletes what stays.
  if (committed.isDurable) await dropWorkFile(library.files.pathOf(before));
  await library.files.removeThumbnail(assetId).catch(() => undefined);
  await library.releaseKey(before.content.key.keyId);
  return { ok: true, asset };
}

async function giveUp(path: string, reason: ReplaceRefusal) {
  await dropWorkFile(path);
  return refuse(reason);
}
