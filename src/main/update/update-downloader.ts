import { createHash, type Hash } from 'node:crypto';
import { windowsFiles, windowsPath, writeFully } from '@corvel/windows-files';
import { GIB } from '#shared/storage-sizes';
import type { UpdateDownloadError } from '#shared/update';
import { stampOf } from '../user-files/source-stamp';
import { onceReleased } from '../user-files/vault-fs';

/** For an offer that names no size: an answer without end must not fill the disk. */
const MOST_BYTES = 4 * GIB;

export interface DownloadRequest {
  url: string;
  destPath: string;
  /** 0 when not known. */
  expectedSize: number;
  expectedSha512: string;
  onProgress?(progress: { downloadedBytes: number; totalBytes: number }): void;
  signal?: AbortSignal;
  fetch?: typeof fetch;
}

type DownloadFailure = { ok: false; code: UpdateDownloadError; detail?: string };
export type DownloadResult = { ok: true; path: string } | DownloadFailure;

/** The bytes received so far, and the file beside them that names the digest they are meant to have. */
interface PartialFile {
  path: string;
  claim(): Promise<void>;
  remove(): Promise<void>;
}

/**
 * Goes on from what earlier attempts received, and puts the file in place only when its size and digest are the
 * expected ones. Throws when the partial file can't be made, read or renamed.
 */
export async function downloadResumable(request: DownloadRequest): Promise<DownloadResult> {
  const { destPath, expectedSize } = request;
  const digest = request.expectedSha512.toLowerCase();
  const ownerPath = `${destPath}.part.sha512`;
  const partial: PartialFile = {
    path: `${destPath}.part`,
    claim: () => windowsFiles.writeFile(ownerPath, digest),
    remove: async () => {
      await windowsFiles.remove(partial.path);
      await windowsFiles.remove(ownerPath);
    },
  };
  await windowsFiles.mkdir(windowsPath.dirname(destPath));

  let resumedFrom = await sizeOf(partial.path);
  if (resumedFrom > 0) {
    const owner = (await windowsFiles.readText(ownerPath).catch(() => '')).trim().toLowerCase();
    if (owner !== digest || (expectedSize > 0 && resumedFrom > expectedSize)) {
      await partial.remove();
      resumedFrom = 0;
    }
  }
  if (resumedFrom === 0) await partial.claim();

  const isWhole = expectedSize > 0 && resumedFrom === expectedSize;
  const received = isWhole ? null : await receive(request, partial, resumedFrom);
  if (received?.ok === false) return received;

  const size = await sizeOf(partial.path);
  if (expectedSize > 0 && size !== expectedSize) {
    return { ok: false, code: 'UPDATE_SIZE_MISMATCH', detail: `size=${size}` };
  }
  const actual = await sha512Hex(partial.path);
  if (actual !== digest) {
    await partial.remove();
    // Two different digests tell a fault of this disk from one of the transfer.
    const stream = received?.streamDigest ? ` stream=${received.streamDigest.slice(0, 16)}` : '';
    const detail = `size=${size} sha512=${actual.slice(0, 16)}${stream} resumedFrom=${resumedFrom}`;
    return { ok: false, code: 'UPDATE_CHECKSUM_MISMATCH', detail };
  }
  await onceReleased(partial.path, () => request.signal?.aborted === true);
  await windowsFiles.rename(partial.path, destPath);
  await windowsFiles.remove(ownerPath).catch(() => undefined);
  return { ok: true, path: destPath };
}

/** `streamDigest`: of the whole file as it came over the network; null when no byte came this time. */
async function receive(
  { url, expectedSize, onProgress, signal, fetch: send = fetch }: DownloadRequest,
  partial: PartialFile,
  existing: number,
): Promise<{ ok: true; streamDigest: string | null } | DownloadFailure> {
  const headers: Record<string, string> = existing > 0 ? { Range: `bytes=${existing}-` } : {};
  const response = await send(url, { headers, signal }).catch(() => null);
  if (!response) return { ok: false, code: 'UPDATE_NETWORK_ERROR' };
  const { status, body } = response;
  if (status !== 200 && status !== 206) {
    await body?.cancel().catch(() => undefined);
    // There is nothing behind what we have, and asking again would be answered alike for ever.
    if (status === 416) await partial.remove();
    return { ok: false, code: `UPDATE_HTTP_${status}` };
  }
  if (!body) return { ok: false, code: 'UPDATE_EMPTY_BODY' };

  // A server that doesn't know ranges sends the whole file.
  const start = status === 206 ? existing : 0;
  const hash = start > 0 ? await hashOf(partial.path) : createHash('sha512');
  const file = await windowsFiles.open(partial.path, start > 0 ? 'r+' : 'w');
  let position = start;
  try {
    for await (const chunk of body) {
      await writeFully(file, chunk, position);
      hash.update(chunk);
      position += chunk.length;
      onProgress?.({ downloadedBytes: position, totalBytes: expectedSize });
      if (position > (expectedSize || MOST_BYTES)) break;
    }
    await file.sync();
  } catch {
    return { ok: false, code: 'UPDATE_DOWNLOAD_INTERRUPTED' };
  } finally {
    await file.close();
  }
  return { ok: true, streamDigest: position > start ? hash.digest('hex') : null };
}

/** 0 for anything but a regular file. */
export async function sizeOf(path: string): Promise<number> {
  return (await stampOf(path))?.size ?? 0;
}

export async function sha512Hex(path: string): Promise<string> {
  return (await hashOf(path)).digest('hex');
}

async function hashOf(path: string): Promise<Hash> {
  const hash = createHash('sha512');
  for await (const chunk of windowsFiles.readStream(path)) hash.update(chunk);
  return hash;
}
