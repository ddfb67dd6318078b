import * as fs from 'node:fs';
import { dirname, isAbsolute } from 'node:path';
import { unlessLost } from '@corvel/windows-files';
import { discard, flushAll, freeBytes, native, nativePath } from './plain-files';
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
  /** Where it will lie: links within it lead there. */
  place: string;
}

export interface Unpacked {
  /** That this system lets nobody make. */
  unmadeLinks: Link[];
  /** Where the records end in the space file. */
  recordsEnd: number;
}

const onWindows = process.platform === 'win32';

/** For what isn't worth the rest of the drive: not every disk keeps each mark and each time. */
function ifPossible(set: () => void): void {
  try {
    set();
  } catch (error) {
    unlessLost(error);
  }
}

function setMarks(mode: number, set: () => void): void {
  // Windows has but one, "read-only".
  if (!onWindows || !(mode & 0o200)) ifPossible(set);
}

/**
 * A file's time to the microsecond, which some versions of Node.js cut off behind that and others don't: it is never a
 * trace too small, or each opening would take a microsecond from it, nor so much too large that one gets added. As a
 * text, since they take a negative number for no time.
 */
function secondsOf(ms: number): string {
  const micros = Math.floor(Math.abs(ms) * 1000 + 0.25);
  let seconds = micros / 1e6;
  // The next larger number there is.
  if ((seconds % 1) * 1e6 < micros % 1e6) seconds += 2 ** (Math.floor(Math.log2(seconds)) - 52);
  return `${ms < 0 ? '-' : ''}${seconds}`;
}

const failure = (code: string) => Object.assign(new Error(`the volume can't be opened: ${code}`), { code });

/**
 * Puts the files of a space file into a new folder, where they outlast a power cut. After a failure there is no folder:
 * "EDAMAGED" for wrong bytes, "ENOSPC" without room, "ECANCELED" when nobody wants it any more.
 */
export async function unpack(
  { file, contents, key, folder, place }: Opening,
  isWanted: () => boolean,
): Promise<Unpacked> {
  if ((contents.room ?? recordBytes(file, contents)) > freeBytes(dirname(folder))) throw failure('ENOSPC');
  const expectWanted = () => {
    if (!isWanted()) throw failure('ECANCELED');
  };
  const unpacker = new Unpacker(folder, place);
  let recordsEnd = 0;
  try {
    fs.mkdirSync(folder, { mode: 0o700 });
    let nextLook = 0;
    for (const [entry, piece, end] of recordsOf(file, contents, key)) {
      unpacker.restore(entry, piece);
      recordsEnd = end;
      if (performance.now() < nextLook) continue;
      expectWanted();
      nextLook = performance.now() + LOOK_EVERY_MS;
    }
    await during(flushAll(folder), expectWanted);
    return { unmadeLinks: unpacker.unmadeLinks, recordsEnd };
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

  constructor(
    private readonly folder: string,
    private readonly place: string,
  ) {}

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
        ifPossible(() => (fs.lstatSync(path).isDirectory() ? fs.rmdirSync(path) : fs.unlinkSync(path)));
        break;
      case 'link':
        this.link(entry);
        break;
      case 'marks':
        ifPossible(() => {
          // An earlier version called folders gone that had taken the place of a file.
          fs.mkdirSync(path, { recursive: true });
          fs.utimesSync(path, secondsOf(entry.mtimeMs), secondsOf(entry.mtimeMs));
        });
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
    ifPossible(() => fs.futimesSync(file, secondsOf(mtimeMs), secondsOf(mtimeMs)));
    if (mode !== undefined) setMarks(mode, () => fs.fchmodSync(file, mode));
    this.close();
  }

  private link({ path, to, isInDrive }: Link): void {
    const target = native(isInDrive ? bytePath(this.place) + to : to);
    // On Windows everybody may make this kind.
    const isJunction =
      onWindows &&
      isAbsolute(String(target)) &&
      isFolder(isInDrive ? native(bytePath(this.folder) + to) : target);
    try {
      fs.symlinkSync(target, nativePath(this.folder, path), isJunction ? 'junction' : undefined);
    } catch (error) {
      if (isFull(error)) throw error;
      this.unmadeLinks.push({ path, to, isInDrive });
    }
  }
}

const isFolder = (path: fs.PathLike) => fs.statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
