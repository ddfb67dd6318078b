import { closeSync, fstatSync, openSync, readdirSync, readFileSync, readSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { flushFolderSync } from '@corvel/windows-files';
import { writeWhole } from '../frame/files';
import type { Store } from '../frame/store';

/** Small, so that small files have several parts too. */
export const PART_SIZE = 2 ** 20;
const END_BYTES = 32;

/** Of part `n`, counted from 1; 0 or less where there is no such part. */
export function partLength(cipherSize: number, n: number): number {
  return Math.min(PART_SIZE, cipherSize - (n - 1) * PART_SIZE);
}

/** The parts of every upload, a file each. One is there whole or not at all, and stays where it is after the commit. */
export class PartFiles {
  constructor(private readonly store: Pick<Store, 'folder' | 'flushed'>) {}

  /** Native path. */
  pathOf(uploadId: string, n: number): string {
    return join(this.folderOf(uploadId), String(n));
  }

  /** In ascending order; they are on the disk. */
  received(uploadId: string, cipherSize: number): number[] {
    const folder = this.folderOf(uploadId);
    const names = unlessGone(() => readdirSync(folder), []);
    // The service can have been killed between the writing of a part and the flush of its name, or still be there.
    unlessGone(() => flushFolderSync(folder), undefined);
    return names
      .map(Number)
      .filter((n) => Number.isInteger(n) && isWhole(this.pathOf(uploadId, n), partLength(cipherSize, n)))
      .sort((a, b) => a - b);
  }

  /** A part that is there already stays as it is. */
  async keep(uploadId: string, n: number, bytes: Uint8Array): Promise<void> {
    const path = this.pathOf(uploadId, n);
    if (!isWhole(path, bytes.length)) await writeWhole(path, bytes);
  }

  read(uploadId: string, offset: number, length: number): Uint8Array {
    const [first, last] = [Math.floor(offset / PART_SIZE), Math.ceil((offset + length) / PART_SIZE)];
    const parts = Array.from({ length: last - first }, (_, at) =>
      readFileSync(this.pathOf(uploadId, first + at + 1)),
    );
    const start = offset - first * PART_SIZE;
    return Buffer.concat(parts).subarray(start, start + length);
  }

  /** Only once it is on the disk that nothing counts on them any more. What can't be removed stays, unused. */
  remove(uploadId: string): void {
    this.store
      .flushed()
      .then(() => rm(this.folderOf(uploadId), { recursive: true, force: true }))
      .catch(() => undefined);
  }

  private folderOf(uploadId: string): string {
    return join(this.store.folder, 'cloud', uploadId);
  }
}

/**
 * Parts were not always flushed, so a power cut can have left some short, or with zeros to the end, with which no
 * encrypted part ends.
 */
function isWhole(path: string, length: number): boolean {
  const file = unlessGone(() => openSync(path, 'r'), null);
  if (file === null) return false;
  try {
    if (fstatSync(file).size !== length) return false;
    const end = Buffer.alloc(END_BYTES);
    readSync(file, end, 0, END_BYTES, Math.max(0, length - END_BYTES));
    return end.some((byte) => byte !== 0);
  } finally {
    closeSync(file);
  }
}

/** Removing goes on while others ask. */
function unlessGone<T>(work: () => T, otherwise: T): T {
  try {
    return work();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return otherwise;
    throw error;
  }
}
