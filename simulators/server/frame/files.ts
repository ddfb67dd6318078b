import { mkdirSync } from 'node:fs';
import { type FileHandle, open, rename, rm, statfs } from 'node:fs/promises';
import { dirname } from 'node:path';
import { flushFolderSync, onceFree, unlessLost } from '@corvel/windows-files';

/** Windows has no handle for a folder; its journal orders the changes. */
const CAN_OPEN_FOLDERS = process.platform !== 'win32';

/** With its place on the disk. Nobody else gets to count on the folder before that. */
export function makeFolder(folder: string): void {
  const first = mkdirSync(folder, { recursive: true, mode: 0o700 });
  if (!first) return;
  for (let made = folder; made.length >= first.length; made = dirname(made)) flushFolderSync(dirname(made));
}

/** Large contents leave it to the store: on a disk that they have filled, nobody could delete one of them. */
const STORE_ROOM_BYTES = 8 * 2 ** 20;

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
  const { bavail, bsize } = await statfs(folder);
  if (bavail * bsize < bytes.length + STORE_ROOM_BYTES) {
    throw Object.assign(new Error('the disk is full'), { code: 'ENOSPC' });
  }
  try {
    await closeFlushed(await open(temporary, 'w'), (file) => file.writeFile(bytes));
    await onceFree(() => rename(temporary, path));
  } catch (error) {
    // It would take room that a full disk needs.
    await rm(temporary, { force: true });
    throw error;
  }
  if (CAN_OPEN_FOLDERS) await closeFlushed(await open(folder, 'r'));
}

async function closeFlushed(file: FileHandle, work?: (file: FileHandle) => Promise<void>): Promise<void> {
  try {
    await work?.(file);
    await file.sync().catch(unlessLost);
  } finally {
    await file.close();
  }
}
