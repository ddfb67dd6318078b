import { closeSync, fsyncSync, openSync } from 'node:fs';

/** What a drive answers when it could not keep what was written. */
const LOST = ['EIO', 'ENOSPC', 'EDQUOT', 'EROFS'];

export function isLost(error: unknown): boolean {
  return LOST.includes((error as NodeJS.ErrnoException).code ?? '');
}

/** For a failed flush: not every drive can, and what was written is then as safe as there. */
export function unlessLost(error: unknown): void {
  if (isLost(error)) throw error;
}

export function flushSync(file: number): void {
  try {
    fsyncSync(file);
  } catch (error) {
    unlessLost(error);
  }
}

/** Makes the names in a folder outlast a power cut. Takes its native path. */
export function flushFolderSync(native: string): void {
  // Windows has no handle for a folder; its journal keeps their order.
  if (process.platform === 'win32') return;
  const folder = openSync(native, 'r');
  try {
    flushSync(folder);
  } finally {
    closeSync(folder);
  }
}
