import * as fs from 'node:fs';
import { dirname, isAbsolute } from 'node:path';
import { discard, flushAll, freeBytes, isForbidden, native, nativePath } from './plain-files';
import {
  type BytePath,
  bytePath,
  type Entry,
  isFull,
  type LateEntry,
  type Link,
  recordBytes,
  recordsOf,
  type SpaceContents,
  writeFully,
} from './space-file';

const LOOK_EVERY_MS = 100;

export interface Opening {
  file: string;
  contents: SpaceContents;
  key: Uint8Array;
  /** Is made. */
  folder: string;
}

const onWindows = process.platform === 'win32';

function setMarks(mode: number, set: () => void): void {
  // Windows has but one, "read-only".
  if (onWindows && mode & 0o200) return;
  try {
    set();
  } catch (error) {
    // Not every disk keeps them.
    if (!isForbidden(error)) throw error;
  }
}

/** Whatever is less than a microsecond gets cut off, which would take one from a file's time at each opening. */
const secondsOf = (ms: number) => (Math.round(ms * 1000) + 0.5) / 1e6;

const failure = (code: string) => Object.assign(new Error(`the volume can't be opened: ${code}`), { code });

/**
 * Puts the files of a space file into a new folder, where they outlast a power cut. Gives the links that this system
 * lets nobody make. After a failure there is no folder: "EDAMAGED" for wrong bytes, "ENOSPC" without room, "ECANCELED"
 * when nobody wants it any more.
 */
export async function unpack(
  { file, contents, key, folder }: Opening,
  isWanted: () => boolean,
): Promise<Link[]> {
  if ((contents.room ?? recordBytes(file, contents)) > freeBytes(dirname(folder))) throw failure('ENOSPC');
  const expectWanted = () => {
    if (!isWanted()) throw failure('ECANCELED');
  };
  const unpacker = new Unpacker(folder);
  try {
    fs.mkdirSync(folder, { mode: 0o700 });
    let nextLook = 0;
    for (const [entry, piece] of recordsOf(file, contents, key)) {
      unpacker.restore(entry, piece);
      if (performance.now() < nextLook) continue;
      expectWanted();
      nextLook = performance.now() + LOOK_EVERY_MS;
    }
    await during(flushAll(folder), expectWanted);
    return unpacker.unmadeLinks;
  } catch (error) {
    unpacker.close();
    await discard(folder);
    throw error;
  }
}

/** Fails as soon as the check does. */
async function during(work: Promise<void>, check: () => void): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const failed = new Promise<never>((_done, fail) => {
    const look = async () => check();
    timer = setInterval(() => look().catch(fail), LOOK_EVERY_MS);
  });
  await Promise.race([work, failed]).finally(() => clearInterval(timer));
  check();
}

/** Puts entries back in the order in which they were written. */
class Unpacker {
  readonly unmadeLinks: Link[] = [];
  /** What the last piece went into, and up to where. */
  private open: { path: BytePath; file: number; end: number } | null = null;

  constructor(private readonly folder: string) {}

  restore(entry: Entry | LateEntry, piece: Buffer): void {
    const path = nativePath(this.folder, entry.path);
    switch (entry.kind) {
      case 'folder':
        fs.mkdirSync(path);
        break;
      case 'piece':
        this.write(entry.path, piece, entry.at);
        break;
      case 'file':
        this.finish(entry);
        break;
      case 'gone':
        if (fs.lstatSync(path).isDirectory()) fs.rmdirSync(path);
        else fs.unlinkSync(path);
        break;
      case 'link':
        this.link(entry);
        break;
      case 'marks':
        fs.utimesSync(path, secondsOf(entry.mtimeMs), secondsOf(entry.mtimeMs));
        setMarks(entry.mode, () => fs.chmodSync(path, entry.mode));
    }
  }

  close(): void {
    if (this.open) fs.closeSync(this.open.file);
    this.open = null;
  }

  private opened(path: BytePath): { file: number; end: number } {
    if (this.open?.path === path) return this.open;
    this.close();
    const native = nativePath(this.folder, path);
    const open = () => fs.openSync(native, fs.constants.O_WRONLY | fs.constants.O_CREAT);
    let file: number;
    try {
      file = open();
    } catch (error) {
      if (!fs.existsSync(native)) throw error;
      // It comes a second time, and was read-only at the first.
      fs.chmodSync(native, 0o600);
      file = open();
    }
    this.open = { path, file, end: fs.fstatSync(file).size };
    return this.open;
  }

  private write(path: BytePath, piece: Buffer, at: number): void {
    const open = this.opened(path);
    writeFully(open.file, piece, at);
    open.end = Math.max(open.end, at + piece.length);
  }

  private finish({ path, size, mtimeMs, mode }: Extract<Entry, { kind: 'file' }>): void {
    const { file, end } = this.opened(path);
    if (end !== size) fs.ftruncateSync(file, size);
    fs.futimesSync(file, secondsOf(mtimeMs), secondsOf(mtimeMs));
    if (mode !== undefined) setMarks(mode, () => fs.fchmodSync(file, mode));
    this.close();
  }

  private link({ path, to, isInDrive }: Link): void {
    const target = native(isInDrive ? bytePath(this.folder) + to : to);
    // On Windows everybody may make this kind.
    const isJunction = onWindows && isAbsolute(String(target)) && isFolder(target);
    try {
      fs.symlinkSync(target, nativePath(this.folder, path), isJunction ? 'junction' : undefined);
    } catch (error) {
      if (isFull(error)) throw error;
      this.unmadeLinks.push({ path, to, isInDrive });
    }
  }
}

const isFolder = (path: fs.PathLike) => fs.statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
