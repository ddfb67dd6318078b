import type { FileHandle } from 'node:fs/promises';
import type { GmCardPort } from '@corvel/card-host';
import { readExactly, windowsFiles, writeFully } from '@corvel/windows-files';
import { MIB } from '#shared/storage-sizes';
import { inBatches } from './card-batches';
import { creating, objectSource, reading } from './files';
import { decryptCore, type GmCipherContext, type GmDecryptResult } from './object-core';

const HASH_BYTES = MIB;

/**
 * Gives the plaintext piece by piece, at most 1 MiB each, which is cleared once `onChunk` has settled. What was given
 * is authentic only when the whole call succeeds.
 */
export function decryptFileStream(
  cipher: GmCipherContext,
  objectPath: string,
  onChunk: (chunk: Uint8Array) => Promise<void>,
  { plainDigest }: { plainDigest?: boolean } = {},
): Promise<GmDecryptResult> {
  return reading(objectPath, async (file) => {
    const sink = { write: (chunk: Uint8Array) => onChunk(chunk) };
    return decryptCore(cipher, await objectSource(file), sink, undefined, plainDigest);
  });
}

export interface DecryptFileOptions {
  /** A failure ends the work. */
  onProgress?: (bytesWritten: number) => void | Promise<void>;
  plainDigest?: boolean;
}

/**
 * Into a new file, which holds unverified plaintext until the call has succeeded. A failure removes it; a kill leaves
 * it, in the way of the next try: whoever starts the work records its name beforehand, and removes that leftover first.
 */
export function decryptFile(
  cipher: GmCipherContext,
  objectPath: string,
  plainPath: string,
  { onProgress, plainDigest }: DecryptFileOptions = {},
): Promise<GmDecryptResult> {
  return creating(plainPath, async (plain) => {
    let written = 0;
    const write = async (chunk: Uint8Array) => {
      await writeFully(plain, chunk, written);
      written += chunk.length;
      await onProgress?.(written);
    };
    return decryptFileStream(cipher, objectPath, write, { plainDigest });
  });
}

/** Size and digest of a plain file, by the card; null when it can't be opened. */
export async function sm3OfFile(
  card: GmCardPort,
  path: string,
): Promise<{ size: number; sm3: string } | null> {
  const file = await windowsFiles.open(path, 'r').catch(() => null);
  if (!file) return null;
  try {
    return await inBatches(card, hashSteps(card, file));
  } finally {
    await file.close();
  }
}

async function* hashSteps(card: GmCardPort, file: FileHandle) {
  const block = new Uint8Array(HASH_BYTES);
  let ctx = await card.sm3Init();
  let size = 0;
  try {
    for (;;) {
      const piece = await readExactly(file, size, HASH_BYTES, block);
      if (piece.length === 0) break;
      ctx = await card.sm3Update(ctx, piece);
      size += piece.length;
      yield 1;
    }
  } finally {
    block.fill(0);
  }
  return { size, sm3: Buffer.from(await card.sm3Final(ctx)).toString('hex') };
}
