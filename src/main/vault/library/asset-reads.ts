/** An asset's content on its way out. All that is decrypted is compared with its record before it counts. */
import { log } from '@corvel/log';
import { windowsFiles, windowsPath } from '@corvel/windows-files';
import { inBatches } from '../../gm/card-batches';
import { decryptFile, sm3OfFile } from '../../gm/decrypt-file';
import { type Refusal, refuse } from '../../results';
import { errorCode } from '../../user-files/file-errors';
import { dropTemporary } from '../../user-files/temporaries';
import { exists, placeExclusive, siblingTemp } from '../../user-files/vault-fs';
import type { AssetContentSource, OnChunk } from '../vault-assets-port';
import {
  type ContentBinding,
  decryptContent,
  digestOf,
  isSameContent,
  withContentContext,
} from './asset-content';
import { isDamage } from './errors';
import type { AssetRecord } from './schema';
import type { VaultLibrary } from './vault-library';

export interface CopyOptions {
  /** Whose copy it is, such as a job's id: with it `removeCopyLeftover` finds what an interrupted run has left. */
  owner?: string;
  onProgress?: (bytesWritten: number) => void;
  /** Asked after each piece, and while another program holds the finished file. */
  shouldStop?: () => boolean;
  /** Has the card's part of the work wait for its turn. */
  inTurn?: (write: () => Promise<Written>) => Promise<Written>;
}

export type CopyRefusal =
  | 'not-found'
  | 'target-exists'
  | 'cancelled'
  | 'content-missing'
  | 'content-corrupt'
  | 'disk-full'
  | 'io-failed';

export type Written = { ok: true; size: number } | Refusal<CopyRefusal>;

class CopyStopped extends Error {}

/** The target either doesn't exist or holds a whole, verified copy; until then the plaintext lies beside it, hidden. */
export async function copyContentTo(
  library: VaultLibrary,
  assetId: string,
  target: string,
  { inTurn = (write) => write(), ...options }: CopyOptions = {},
): Promise<Written> {
  const temporary = copyTemp(target, options.owner);
  const written = await inTurn(async () => {
    const asset = library.asset(assetId);
    if (!asset) return refuse('not-found');
    if (await windowsFiles.exists(target)) return refuse('target-exists');
    // While an earlier run's file of that name waits to be deleted, this one would go in its place.
    await dropTemporary(temporary);
    const refusal = await library.whileReading(assetId, () => writeCopy(library, asset, temporary, options));
    return refusal ? refuse(refusal) : { ok: true, size: asset.content.size };
  });
  const refusal = written.ok ? await placeCopy(temporary, target, options) : written.reason;
  if (!refusal) return written;
  await dropTemporary(temporary);
  return refuse(refusal);
}

/** Never fails. */
export function removeCopyLeftover(target: string, owner: string): Promise<void> {
  return dropTemporary(copyTemp(target, owner));
}

function copyTemp(target: string, owner: string | undefined): string {
  return siblingTemp(target, 'cvl-copy', owner);
}

async function writeCopy(
  library: VaultLibrary,
  asset: AssetRecord,
  path: string,
  { onProgress, shouldStop }: CopyOptions,
): Promise<CopyRefusal | null> {
  const afterPiece = (written: number) => {
    if (shouldStop?.()) throw new CopyStopped();
    library.assertOpen();
    onProgress?.(written);
  };
  try {
    const folder = windowsPath.dirname(path);
    // A drive's root can't be made, even where it is there.
    if (!(await exists(folder))) await windowsFiles.mkdir(folder);
    const result = await withContentContext(library.ring, bindingOf(asset), (cipher) =>
      decryptFile(cipher, library.files.pathOf(asset), path, { onProgress: afterPiece, plainDigest: true }),
    );
    return isSameContent(digestOf(result), asset.content) ? null : 'content-corrupt';
  } catch (error) {
    if (error instanceof CopyStopped) return 'cancelled';
    if (await isContentGone(library, asset, error)) return 'content-missing';
    if (isDamage(error)) return 'content-corrupt';
    if (errorCode(error) === 'ENOSPC') return 'disk-full';
    log.warn(`[vault] 写出副本 · 写临时文件失败 · ${errorCode(error) ?? 'unknown'}`);
    return 'io-failed';
  }
}

async function placeCopy(
  temporary: string,
  target: string,
  { shouldStop }: CopyOptions,
): Promise<CopyRefusal | null> {
  try {
    return (await placeExclusive(temporary, target, shouldStop)) ? null : 'target-exists';
  } catch (error) {
    log.warn(`[vault] 写出副本 · 落地失败 · ${errorCode(error) ?? 'unknown'}`);
    return 'io-failed';
  }
}

/** Whether the file holds the asset's current content. Only one of the right size is worth the card's time. */
export async function checkCopy(
  library: VaultLibrary,
  assetId: string,
  target: string,
): Promise<'completed' | 'different' | 'absent'> {
  const stats = await windowsFiles.stat(target).catch(() => null);
  if (!stats) return 'absent';
  if (stats.size !== library.asset(assetId)?.content.size) return 'different';
  try {
    const digest = await sm3OfFile(library.ring.card, target);
    if (!digest) return 'absent';
    const asset = library.asset(assetId);
    return asset && isSameContent(digest, asset.content) ? 'completed' : 'different';
  } catch {
    return 'different';
  }
}

/** Into memory. A failure of `onProgress` ends it. */
export async function readContent(
  library: VaultLibrary,
  assetId: string,
  maxBytes: number,
  { onProgress }: { onProgress?: (bytesDone: number) => void } = {},
): Promise<{ ok: true; bytes: Uint8Array } | Refusal<'not-found' | 'too-large' | 'unreadable'>> {
  const asset = library.asset(assetId);
  if (!asset) return refuse('not-found');
  if (asset.content.size > maxBytes) return refuse('too-large');
  const bytes = new Uint8Array(asset.content.size);
  let done = 0;
  const gather = async (chunk: Uint8Array) => {
    bytes.set(chunk, done);
    done += chunk.length;
    onProgress?.(done);
  };
  if (await library.whileReading(assetId, () => readsSound(library, asset, gather)))
    return { ok: true, bytes };
  bytes.fill(0);
  return refuse('unreadable');
}

/** After "unreadable" the receiver throws away every chunk it got. */
export async function streamContent(
  library: VaultLibrary,
  assetId: string,
  expectVersion: number,
  onChunk: OnChunk,
): Promise<{ ok: true; size: number; sm3: string } | Refusal<'not-found' | 'changed' | 'unreadable'>> {
  const asset = library.asset(assetId);
  if (!asset) return refuse('not-found');
  const { version, size, sm3 } = asset.content;
  if (version !== expectVersion) return refuse('changed');
  const isSound = await library.whileReading(assetId, () => readsSound(library, asset, onChunk));
  return isSound ? { ok: true, size, sm3 } : refuse('unreadable');
}

/** Lends the encrypted file and its key to work of the caller's own, whose failure is thrown. */
export async function withContentSource<T>(
  library: VaultLibrary,
  assetId: string,
  expectVersion: number,
  work: (source: AssetContentSource) => Promise<T>,
): Promise<{ ok: true; value: T } | Refusal<'not-found' | 'changed'>> {
  const asset = library.asset(assetId);
  if (!asset) return refuse('not-found');
  const { version, size, sm3 } = asset.content;
  if (version !== expectVersion) return refuse('changed');
  const path = library.files.pathOf(asset);
  const value = await library.whileReading(assetId, () =>
    withContentContext(library.ring, bindingOf(asset), (ctx) => work({ ctx, path, size, sm3 })),
  );
  return { ok: true, value };
}

/** Reads all of it through the card. */
export async function verifyContent(
  library: VaultLibrary,
  assetId: string,
): Promise<'ready' | 'missing' | 'corrupt'> {
  const asset = library.asset(assetId);
  if (!asset || (await library.files.contentPresence(asset)) === 'missing') return 'missing';
  if (!(await readsSound(library, asset, async () => undefined))) return 'corrupt';
  library.files.forget(assetId);
  return 'ready';
}

/** Loads every content key once, as after a data recovery; decrypts nothing. */
export function verifyKeys(library: VaultLibrary): Promise<{ total: number; failed: number }> {
  async function* steps() {
    const assets = [...library.catalog.activeAssets()];
    let failed = 0;
    for (const asset of assets) {
      try {
        await withContentContext(library.ring, bindingOf(asset), async () => undefined);
        await library.releaseKey(asset.content.key.keyId);
      } catch {
        failed += 1;
      }
      // The old card's wrap refused, the new one loaded, the slot freed.
      yield 3;
    }
    return { total: assets.length, failed };
  }
  return inBatches(library.ring.card, steps());
}

function bindingOf({ assetId, content }: AssetRecord): ContentBinding {
  return { assetId, version: content.version, key: content.key };
}

async function readsSound(library: VaultLibrary, asset: AssetRecord, onChunk: OnChunk): Promise<boolean> {
  try {
    const digest = await decryptContent(
      library.ring,
      bindingOf(asset),
      library.files.pathOf(asset),
      (chunk) => {
        library.assertOpen();
        return onChunk(chunk);
      },
    );
    return isSameContent(digest, asset.content);
  } catch (error) {
    await isContentGone(library, asset, error);
    return false;
  }
}

/** An asset whose file is gone is marked. */
async function isContentGone(library: VaultLibrary, asset: AssetRecord, error: unknown): Promise<boolean> {
  if (errorCode(error) !== 'ENOENT') return false;
  return (await library.files.contentPresence(asset).catch(() => 'unknown')) === 'missing';
}
