import { randomBytes } from 'node:crypto';
import {
  constants,
  createReadStream,
  type Dirent,
  existsSync,
  mkdirSync,
  type ReadStream,
  readdirSync,
  renameSync,
  type Stats,
  type StatsFs,
  statfsSync,
  statSync,
} from 'node:fs';
import * as fs from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { driveOf, mappedEntry, OWN_FOLDERS, toNative, toWindows } from './mapping';
import { onceFree, onceFreeSync } from './once-free';
import { usedBytes, usedBytesSync } from './used-bytes';

export interface VolumeStats {
  totalBytes: number;
  freeBytes: number;
}

export type FileSystemStats = Pick<StatsFs, 'type' | 'bsize' | 'blocks' | 'bavail'>;

type Flags = 'r' | 'r+' | 'w' | 'wx' | 'w+' | 'wx+' | 'a';

/** An error names the path that was asked for, never the one behind it. */
async function under<T>(path: string, work: (native: string) => Promise<T>): Promise<T> {
  const native = toNative(path);
  try {
    return await work(native);
  } catch (error) {
    if (native !== path && error instanceof Error && 'path' in error) {
      error.message = error.message.split(native).join(path);
      error.path = path;
    }
    throw error;
  }
}

function sameDrive(from: string, to: string): void {
  if (driveOf(from) === driveOf(to)) return;
  throw Object.assign(new Error('EXDEV: another drive'), { code: 'EXDEV', path: from });
}

async function flushFolder(native: string): Promise<void> {
  // Windows has no handle for a folder; its journal orders the rename.
  if (process.platform === 'win32') return;
  const folder = await fs.open(native, 'r');
  await folder.sync().finally(() => folder.close());
}

const ATOMIC_TEMPORARY = /^\.w-[0-9a-f]{12}\.tmp$/;
/** Names of the temporary files that this process is writing. */
const beingWritten = new Set<string>();

type Write = (file: fs.FileHandle) => Promise<unknown>;

async function replaceFile(native: string, write: Write): Promise<void> {
  const name = `.w-${randomBytes(6).toString('hex')}.tmp`;
  const temporary = join(dirname(native), name);
  beingWritten.add(name);
  let bytes = 0;
  try {
    const file = await fs.open(temporary, 'wx');
    try {
      await write(file);
      await file.sync();
      bytes = (await file.stat()).size;
    } finally {
      await file.close();
    }
    await onceFree(() => fs.rename(temporary, native), bytes);
  } catch (error) {
    await fs.rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  } finally {
    beingWritten.delete(name);
  }
}

async function removeLeftoversIn(folder: string, depth: number): Promise<void> {
  for (const entry of await fs.readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) {
      if (depth > 0) await removeLeftoversIn(path, depth - 1);
    } else if (ATOMIC_TEMPORARY.test(entry.name) && !beingWritten.has(entry.name)) {
      await fs.unlink(path).catch(() => undefined);
    }
  }
}

/** All file access of the main process: node's own calls, over Windows paths. */
export const windowsFiles = {
  /** "wx" creates and fails on an existing file. The handle reads and writes at positions, truncates, flushes. */
  open: (path: string, flags: Flags): Promise<fs.FileHandle> =>
    under(path, (native) => fs.open(native, flags)),
  readFile: (path: string): Promise<Buffer> => under(path, (native) => fs.readFile(native)),
  /** null when there is no such file. */
  readIfExists: (path: string): Promise<Buffer | null> =>
    under(path, (native) =>
      fs.readFile(native).catch((error: NodeJS.ErrnoException) => {
        if (error.code === 'ENOENT') return null;
        throw error;
      }),
    ),
  readText: (path: string): Promise<string> => under(path, (native) => fs.readFile(native, 'utf8')),
  writeFile: (path: string, data: string | Uint8Array, options?: { flag?: Flags }): Promise<void> =>
    under(path, (native) => fs.writeFile(native, data, options)),
  readStream: (path: string, range?: { start?: number; end?: number }): ReadStream =>
    createReadStream(toNative(path), range),

  /** Whole or not at all, whenever the process or the machine ends. Makes the folders above it too. */
  writeFileAtomic: (path: string, data: string | Uint8Array): Promise<void> =>
    under(path, async (native) => {
      await fs.mkdir(dirname(native), OWN_FOLDERS);
      await replaceFile(native, (file) => file.writeFile(data));
      await flushFolder(dirname(native));
    }),
  /**
   * The same for content that is written piece by piece, into a folder that is there. After a failure the old file
   * stands; the new one outlasts a power cut once its folder is flushed.
   */
  replaceFile: (path: string, write: Write): Promise<void> =>
    under(path, (native) => replaceFile(native, write)),
  /** Makes the names in a folder outlast a power cut. */
  flushFolder: (path: string): Promise<void> => under(path, flushFolder),
  /** Removes the temporary files that a kill during `writeFileAtomic` left, down to `depth` folders below. Never fails. */
  removeAtomicLeftovers: (path: string, depth: number): Promise<void> =>
    under(path, (native) => removeLeftoversIn(native, depth)).catch(() => undefined),

  /** Makes the folders above it too. */
  mkdir: async (path: string): Promise<void> => {
    await under(path, (native) => fs.mkdir(native, OWN_FOLDERS));
  },
  readdir: (path: string): Promise<string[]> => under(path, (native) => fs.readdir(native)),
  readdirEntries: (path: string): Promise<Dirent[]> =>
    under(path, (native) => fs.readdir(native, { withFileTypes: true })),
  stat: (path: string): Promise<Stats> => under(path, (native) => fs.stat(native)),
  lstat: (path: string): Promise<Stats> => under(path, (native) => fs.lstat(native)),
  exists: (path: string): Promise<boolean> =>
    under(path, (native) => fs.access(native)).then(
      () => true,
      () => false,
    ),
  existsSync: (path: string): boolean => {
    try {
      return existsSync(toNative(path));
    } catch {
      return false;
    }
  },
  truncate: (path: string, length: number): Promise<void> =>
    under(path, (native) => fs.truncate(native, length)),
  rename: async (from: string, to: string): Promise<void> => {
    sameDrive(from, to);
    await under(from, (native) => onceFree(() => fs.rename(native, toNative(to))));
  },
  /** Fails on an existing target. */
  link: async (existing: string, path: string): Promise<void> => {
    sameDrive(existing, path);
    await under(existing, (native) => fs.link(native, toNative(path)));
  },
  /** Fails on an existing target. */
  copyNew: (from: string, to: string): Promise<void> =>
    under(from, (native) => fs.copyFile(native, toNative(to), constants.COPYFILE_EXCL)),
  unlink: (path: string): Promise<void> => under(path, (native) => fs.unlink(native)),
  /** Fails on a folder that has entries. */
  rmdir: (path: string): Promise<void> => under(path, (native) => fs.rmdir(native)),
  /** A file or a whole folder; nothing there is fine. */
  remove: (path: string): Promise<void> =>
    under(path, (native) => fs.rm(native, { recursive: true, force: true })),
  /** Through links and mapped letters, to where the file really lies. */
  realpath: (path: string): Promise<string> =>
    under(path, async (native) => toWindows(await fs.realpath(native))),
  /** Of the drive that holds the path. */
  volumeStats: (path: string): Promise<VolumeStats> =>
    under(path, async (native) => {
      const entry = mappedEntry(driveOf(path));
      if (entry?.totalBytes !== undefined) {
        const used = await usedBytes(entry.folder);
        return { totalBytes: entry.totalBytes, freeBytes: Math.max(0, entry.totalBytes - used) };
      }
      const stats = await fs.statfs(native);
      return { totalBytes: stats.blocks * stats.bsize, freeBytes: stats.bavail * stats.bsize };
    }),

  // For answers that can't wait, about drives and a handful of small files.
  readdirSync: (path: string): string[] => readdirSync(toNative(path)),
  statSync: (path: string): Stats => statSync(toNative(path)),
  /** Makes the folders above it too. */
  mkdirSync: (path: string): void => void mkdirSync(toNative(path), OWN_FOLDERS),
  renameSync: (from: string, to: string): void => {
    sameDrive(from, to);
    onceFreeSync(() => renameSync(toNative(from), toNative(to)));
  },
  /** Of the drive that holds the path. Fails for a volume without a file system. */
  statfsSync: (path: string): FileSystemStats => {
    const entry = mappedEntry(driveOf(path));
    if (entry?.totalBytes === undefined) return statfsSync(toNative(path));
    const { folder, totalBytes } = entry;
    readdirSync(folder);
    return {
      type: 0,
      bsize: 1,
      blocks: totalBytes,
      // Counted only for who asks.
      get bavail() {
        return Math.max(0, totalBytes - usedBytesSync(folder));
      },
    };
  },
};

export type WindowsFiles = typeof windowsFiles;
