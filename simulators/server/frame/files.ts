import { closeSync, fsyncSync, mkdirSync, openSync } from 'node:fs';
import { type FileHandle, open, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { onceFree } from '@corvel/windows-files';

/** What a disk answers when it could not keep what was written. */
const LOST = ['ENOSPC', 'EDQUOT', 'EIO', 'EROFS'];

export function isLost(error: unknown): boolean {
  return LOST.includes((error as NodeJS.ErrnoException).code ?? '');
}

/** Not every disk can flush; what was written is then as safe as there. */
export function unlessLost(error: unknown): void {
  if (isLost(error)) throw error;
}

/** Once it returns, the folder's entry is on the disk too. It waits for that, so that nobody counts on it earlier. */
export function makeFolder(folder: string): void {
  const first = mkdirSync(folder, { recursive: true, mode: 0o700 });
  if (!first) return;
  for (let made = folder; made.length >= first.length; made = dirname(made)) flushFolder(dirname(made));
}

/** Puts the names in it on the disk. */
export function flushFolder(folder: string): void {
  // Windows has no handle for a folder; its journal orders the changes.
  if (process.platform === 'win32') return;
  const handle = openSync(folder, 'r');
  try {
    fsyncSync(handle);
  } catch (error) {
    unlessLost(error);
  } finally {
    closeSync(handle);
  }
}

const writers = new Map<string, Promise<void>>();

/**
 * For what is too large for the store. Once it resolves, the file is on the disk; after a kill or a power cut before
 * that it is there whole, or as it was. Several writers of one file take turns.
 */
export function writeWhole(path: string, bytes: Uint8Array): Promise<void> {
  const written = (writers.get(path) ?? Promise.resolve()).then(() => write(path, bytes));
  const ended = written
    .catch(() => undefined)
    .then(() => {
      if (writers.get(path) === ended) writers.delete(path);
    });
  writers.set(path, ended);
  return written;
}

async function write(path: string, bytes: Uint8Array): Promise<void> {
  const [folder, temporary] = [dirname(path), `${path}.tmp`];
  makeFolder(folder);
  try {
    await writeFlushed(await open(temporary, 'w'), bytes);
    await onceFree(() => rename(temporary, path));
  } catch (error) {
    // On a full disk it would keep others from writing.
    await rm(temporary, { force: true });
    throw error;
  }
  if (process.platform !== 'win32') await writeFlushed(await open(folder, 'r'));
}

async function writeFlushed(file: FileHandle, bytes?: Uint8Array): Promise<void> {
  try {
    if (bytes) await file.writeFile(bytes);
    await file.sync().catch(unlessLost);
  } finally {
    await file.close();
  }
}
