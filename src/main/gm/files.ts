import type { FileHandle } from 'node:fs/promises';
import { readExactly, windowsFiles, writeFully } from '@corvel/windows-files';
import type { GmByteSink, GmByteSource, GmObjectSource } from './object-core';
import { GmIntegrityError } from './object-format';

/** Runs the work with the file open. */
export async function reading<T>(path: string, work: (file: FileHandle) => Promise<T>): Promise<T> {
  const file = await windowsFiles.open(path, 'r');
  try {
    return await work(file);
  } finally {
    await file.close();
  }
}

/** Makes a file that is there whole, on stable storage, or not at all. Fails on an existing one. */
export async function creating<T>(path: string, work: (file: FileHandle) => Promise<T>): Promise<T> {
  const file = await windowsFiles.open(path, 'wx');
  try {
    const result = await work(file);
    await file.sync();
    await file.close();
    return result;
  } catch (error) {
    await discard(file, path);
    throw error;
  }
}

/** Closes and deletes the file; what can't be deleted stays. */
export async function discard(file: FileHandle, path: string): Promise<void> {
  await file.close().catch(() => undefined);
  await windowsFiles.unlink(path).catch(() => undefined);
}

export async function sizeOf(file: FileHandle): Promise<number> {
  return (await file.stat()).size;
}

export function checkSize(size: number, maxBytes: number | undefined): void {
  if (maxBytes !== undefined && size > maxBytes) throw new RangeError('too-large');
}

/** A plain file whose size is known. It may grow meanwhile, but not shrink. */
export function plainSource(file: FileHandle): GmByteSource {
  return sourceOf(file, () => new Error('source changed while reading'));
}

export async function objectSource(file: FileHandle): Promise<GmObjectSource> {
  return { length: await sizeOf(file), ...sourceOf(file, () => new GmIntegrityError('length')) };
}

function sourceOf(file: FileHandle, tooShort: () => Error): GmByteSource {
  return {
    read: async (offset, length, room) => {
      const bytes = await readExactly(file, offset, length, room);
      if (bytes.length < length) throw tooShort();
      return bytes;
    },
  };
}

export function fileSink(file: FileHandle): GmByteSink {
  return { write: (bytes, position) => writeFully(file, bytes, position) };
}
