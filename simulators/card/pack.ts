import * as fs from 'node:fs';
import { dirname, sep } from 'node:path';
import { flushFolderSync, onceFreeSync, unmapDrive } from '@corvel/windows-files';
import { DISK_BLOCK, filesBelow, flushAll, freeBytes, markOf, nativePath, writeList } from './plain-files';
import {
  type BytePath,
  bytePath,
  type Link,
  PIECE_BYTES,
  putHead,
  RecordWriter,
  readFully,
  type SpaceHead,
  withFile,
  withNewFile,
} from './space-file';

const ZEROS = Buffer.alloc(PIECE_BYTES);
const HEAD_ROOM = 4096;
/** What the records of a file take beside its bytes and its name, at most. */
const ENTRY_ROOM = 400;
/** Within so long a second change may leave a file with the same times. */
const CLOCK_STEP_MS = 20;
/** A program that writes without end keeps no drive open. */
const MOST_LOOKS = 4;
const SHORT_MS = 5000;
/** A file that was changed within so long is probably still being written. */
const LATELY_MS = 5000;
const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = fs.constants;

export interface Closing {
  folder: string;
  file: string;
  /** The file's length; more only while its records need it. */
  fileBytes: number;
  head: Omit<SpaceHead, 'contents'>;
  /** Serves this once. */
  key: Uint8Array;
  wrappedKey: string;
  /** Whether the old contents stay until the new ones are whole, if there is room for both. */
  keepsOld: boolean;
  /** Goes once nearly everything is packed; null if none stands. */
  letter: string | null;
  /** Of the folder, but this system lets nobody make them. */
  unmadeLinks: Link[];
}

const failure = (code: string) => Object.assign(new Error(`the volume can't be closed: ${code}`), { code });

/** The next contents, until they are whole. */
export const draftOf = (file: string) => `${file}.new`;

/**
 * Puts the folder into the space file, and notes beside the folder what of it rests there. Without room ("ENOSPC") it
 * writes nothing. "EHELD" says that a program keeps a file to itself.
 */
export async function pack(closing: Closing): Promise<void> {
  const { folder, file, fileBytes, keepsOld } = closing;
  const draft = draftOf(file);
  fs.rmSync(draft, { force: true });
  if (process.platform === 'win32') expectNoneHeld(folder);
  const free = freeBytes(dirname(file));
  if (keepsOld && fits(folder, free)) {
    withNewFile(draft, fileBytes, (target) => packInto(target, closing));
    onceFreeSync(() => fs.renameSync(draft, file));
    flushFolderSync(dirname(file));
    return;
  }
  const taken = (fs.statSync(file, { throwIfNoEntry: false })?.blocks ?? 0) * 512;
  if (taken === 0 || !fits(folder, free, taken)) throw failure('ENOSPC');
  // From here on they alone hold the contents.
  await flushAll(folder);
  withFile(file, 'r+', (target) => {
    try {
      packInto(target, closing);
    } catch (error) {
      // Half of it is worth nothing, and would only fill the disk.
      shorten(target, HEAD_ROOM, fileBytes);
      throw error;
    }
  });
}

/** Each try would else write the whole drive up to the file that a program keeps to itself. Elsewhere none can. */
function expectNoneHeld(folder: string): void {
  const byte = Buffer.alloc(1);
  for (const { path, stats } of filesBelow(folder)) {
    if (!stats.isFile()) continue;
    try {
      onceFreeSync(() => withFile(nativePath(folder, path), 'r', (file) => readFully(file, byte, 0)));
    } catch (error) {
      expectNotHeld(error);
    }
  }
}

/** Nothing else keeps a file that can be read, and its program won't for good. */
function expectNotHeld(error: unknown): void {
  if ((error as NodeJS.ErrnoException).code === 'EBUSY') throw failure('EHELD');
}

/** Gives the room behind `end` back to the disk. */
function shorten(file: number, end: number, fileBytes: number): void {
  fs.ftruncateSync(file, end);
  fs.ftruncateSync(file, Math.max(end, fileBytes));
}

/** Whether there is room for the folder's records; for the bytes of its files also where the old ones lie. */
function fits(folder: string, free: number, taken = 0): boolean {
  // What the disk keeps for a file is soon told, but a program may only have reserved it.
  return [bytesKept, bytesWritten].some((bytesOf) => {
    let [names, bytes] = [HEAD_ROOM, 0];
    for (const { path, stats } of filesBelow(folder)) {
      names += ENTRY_ROOM + 4 * path.length;
      if (names > free) return false;
      if (!stats.isFile()) continue;
      for (const more of bytesOf(stats, nativePath(folder, path))) {
        bytes += more;
        if (names + bytes > free + taken) return false;
      }
    }
    return true;
  });
}

/** At most, but for a file with many holes. */
function bytesKept({ size, blocks }: fs.Stats): number[] {
  return [Math.min(size, Math.ceil((blocks * 512) / PIECE_BYTES) * PIECE_BYTES)];
}

function* bytesWritten({ size }: fs.Stats, path: string | Buffer): Generator<number> {
  const room = Buffer.allocUnsafe(Math.min(size, PIECE_BYTES));
  let file: number | null = null;
  try {
    file = openPlain(path);
    for (let at = 0; at < size; at += PIECE_BYTES) {
      const piece = pieceOf(file, at, size, room);
      if (!isEmpty(piece)) yield piece.length;
    }
  } catch {
    // What nobody can read isn't written.
  } finally {
    if (file !== null) fs.closeSync(file);
  }
}

function packInto(target: number, closing: Closing): void {
  const { folder, fileBytes, head, key, wrappedKey, letter, unmadeLinks } = closing;
  const writer = new RecordWriter(target, key);
  const packer = new Packer(folder, writer);
  if (letter) {
    // Without its letter the drive counts as closed: little may be left to do by then.
    packer.lookUntilSame(true);
    unmapDrive(letter);
  }
  packer.lookUntilSame();
  const { records } = writer;
  packer.addLate(unmadeLinks);
  const more = writer.records - records;
  shorten(target, writer.finish(), fileBytes);
  writeList(folder, packer.packed());
  putHead(target, { ...head, contents: { wrappedKey, records, more, room: packer.room() } });
}

interface Added {
  kind: 'folder' | 'file';
  /** What it takes of a disk once it is put back. */
  room: number;
}

/** Puts a folder into records that others may still change. */
class Packer {
  private readonly piece = Buffer.allocUnsafe(PIECE_BYTES);
  /** All that was ever added, each folder before what is in it. */
  private readonly added = new Map<BytePath, Added>();
  /** What the last look found, by the marks with which it was added. */
  private found = new Map<BytePath, string>();
  /** Files that the looks under way have added, by the same marks. */
  private lately = new Map<BytePath, string>();
  private folders: { path: BytePath; stats: fs.Stats }[] = [];
  private links: Link[] = [];
  private readonly unreadable = new Set<BytePath>();

  constructor(
    private readonly folder: string,
    private readonly writer: RecordWriter,
  ) {}

  /**
   * What one look misses because somebody moves it just then, the next one finds. Each file is added once at most: one
   * that is written to without end would fill the disk. Early looks leave long ones of that kind to the later ones, and
   * a short look is enough.
   */
  lookUntilSame(isEarly = false): void {
    this.lately = new Map();
    for (let looks = 1; looks <= MOST_LOOKS; looks++) {
      const begun = performance.now();
      if (this.look(isEarly) || (isEarly && performance.now() - begun < SHORT_MS)) return;
    }
  }

  /** What rests in the records, as it was then. */
  *packed(): Generator<[BytePath, string]> {
    for (const entry of this.found) if (!this.unreadable.has(entry[0])) yield entry;
  }

  room(): number {
    let room = 0;
    for (const [path, added] of this.added) if (this.found.has(path)) room += added.room;
    return room;
  }

  /** What can be told only once everything else was. */
  addLate(unmadeLinks: Link[]): void {
    for (const path of [...this.added.keys()].reverse()) {
      if (!this.found.has(path) || this.unreadable.has(path)) this.writer.add({ kind: 'gone', path });
    }
    const isWanted = ({ path }: Link) =>
      !this.found.has(path) && (dirname(path) === '.' || this.found.has(dirname(path)));
    for (const link of [...this.links, ...unmadeLinks.filter(isWanted)])
      this.writer.add({ kind: 'link', ...link });
    for (const { path, stats } of this.folders.reverse())
      this.writer.add({ kind: 'marks', path, mtimeMs: stats.mtimeMs, mode: stats.mode & 0o777 });
  }

  /** Returns whether all was as the last look had found it. */
  private look(isEarly: boolean): boolean {
    const before = this.found;
    this.found = new Map();
    this.folders = [];
    this.links = [];
    let isSame = true;
    for (const { path, stats } of filesBelow(this.folder)) {
      if (isEarly && isBeingWritten(stats)) continue;
      const lately = stats.isFile() ? this.lately.get(path) : undefined;
      const mark = lately ?? markOf(stats);
      this.found.set(path, mark);
      if (stats.isDirectory()) this.folders.push({ path, stats });
      else if (stats.isSymbolicLink()) this.addLink(path);
      if (before.get(path) === mark) continue;
      isSame = false;
      if (lately !== undefined) continue;
      const kind = kindOf(stats);
      // One can't be put back beside the other.
      if ((this.added.get(path)?.kind ?? kind) !== kind) this.withdraw(path);
      if (kind === 'folder') this.addFolder(path);
      else if (kind === 'file') this.addFile(path);
    }
    return isSame && this.found.size === before.size;
  }

  /** With all that was in it, if it was a folder. */
  private withdraw(path: BytePath): void {
    const isFolder = this.added.get(path)?.kind === 'folder';
    const within = isFolder ? [...this.added.keys()].filter((other) => other.startsWith(path + sep)) : [];
    for (const gone of [path, ...within].reverse()) {
      this.writer.add({ kind: 'gone', path: gone });
      this.added.delete(gone);
      this.lately.delete(gone);
    }
  }

  private addLink(path: BytePath): void {
    this.unreadable.delete(path);
    const link = this.tryTo(path, () => linkAt(this.folder, path));
    if (link) this.links.push(link);
  }

  private addFolder(path: BytePath): void {
    this.unreadable.delete(path);
    if (!this.added.has(path)) this.writer.add({ kind: 'folder', path });
    this.added.set(path, { kind: 'folder', room: DISK_BLOCK });
  }

  private addFile(path: BytePath): void {
    this.unreadable.delete(path);
    const file = this.tryTo(path, () => onceFreeSync(() => openPlain(nativePath(this.folder, path))));
    if (file === null) return;
    try {
      this.addOpenFile(path, file);
    } finally {
      fs.closeSync(file);
    }
  }

  private addOpenFile(path: BytePath, file: number): void {
    const stats = fs.fstatSync(file);
    if (!stats.isFile()) return void this.unreadable.add(path);
    // What is written after this has other times.
    if (Math.abs(Date.now() - stats.ctimeMs) < CLOCK_STEP_MS) pause(CLOCK_STEP_MS);
    const mark = markOf(stats);
    for (const marks of [this.found, this.lately]) marks.set(path, mark);
    const { size, mtimeMs, mode } = stats;
    const end = { kind: 'file', path, size, mtimeMs, mode: mode & 0o777 } as const;
    if (this.added.has(path)) this.writer.add({ ...end, size: 0 });
    const added: Added = { kind: 'file', room: 0 };
    this.added.set(path, added);
    for (let at = 0; at < size; at += PIECE_BYTES) {
      const piece = this.tryTo(path, () => pieceOf(file, at, size, this.piece));
      if (piece === null) break;
      if (isEmpty(piece)) continue;
      this.writer.add({ kind: 'piece', path, at }, piece);
      added.room += Math.ceil(piece.length / DISK_BLOCK) * DISK_BLOCK;
    }
    this.writer.add(end);
  }

  private tryTo<Result>(path: BytePath, read: () => Result): Result | null {
    try {
      return read();
    } catch (error) {
      expectNotHeld(error);
      this.unreadable.add(path);
      return null;
    }
  }
}

const isBeingWritten = (stats: fs.Stats) =>
  stats.isFile() && stats.size > PIECE_BYTES && Math.abs(Date.now() - stats.mtimeMs) < LATELY_MS;

const kindOf = (stats: fs.Stats) => (stats.isDirectory() ? 'folder' : stats.isFile() ? 'file' : 'other');

/** A file may have become a link or a pipe by now, which nobody may follow or wait for. */
const openPlain = (path: string | Buffer) => fs.openSync(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);

function pieceOf(file: number, at: number, size: number, room: Buffer): Buffer {
  const piece = room.subarray(0, Math.min(PIECE_BYTES, size - at));
  return piece.subarray(0, readFully(file, piece, at));
}

const isEmpty = (piece: Buffer) => piece.equals(ZEROS.subarray(0, piece.length));

/** A link that names the folder by its whole path follows it to the next one. */
function linkAt(folder: string, path: BytePath): Link {
  const to = fs.readlinkSync(nativePath(folder, path), 'latin1');
  const root = bytePath(folder);
  const isInDrive = to === root || to.startsWith(root + sep);
  return { path, to: isInDrive ? to.slice(root.length) : to, isInDrive };
}

const pause = (ms: number) => void Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
