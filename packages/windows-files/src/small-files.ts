import {
  closeSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { dirname } from 'node:path';
import { flushFolderSync, flushSync } from './flush';
import { OWN_FOLDERS, toNative } from './mapping';
import { onceFreeSync } from './once-free';

/** Small files whose state must be settled before anything else happens. */
export const smallFiles = {
  /** null when there is none. */
  read: (path: string): Buffer | null => {
    try {
      return readFileSync(toNative(path));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
      throw error;
    }
  },
  /** Whole or not at all, by way of a file with ".tmp" behind its name, which a power cut can leave. */
  replace: (path: string, data: string | Uint8Array): void => {
    const native = toNative(path);
    const temporary = `${native}.tmp`;
    mkdirSync(dirname(native), OWN_FOLDERS);
    const file = openSync(temporary, 'w', 0o600);
    try {
      writeFileSync(file, data);
      flushSync(file);
    } finally {
      closeSync(file);
    }
    onceFreeSync(() => renameSync(temporary, native));
    flushFolderSync(dirname(native));
  },
  /** For a file that can't be removed: another program holds it open, say. */
  empty: (path: string): void => truncateSync(toNative(path)),
  /** For good: what it said doesn't come back after a power cut. Nothing there is fine. */
  remove: (path: string): void => {
    const native = toNative(path);
    try {
      rmSync(native);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return;
      throw error;
    }
    flushFolderSync(dirname(native));
  },
};

export type SmallFiles = typeof smallFiles;
