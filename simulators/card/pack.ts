import * as fs from 'node:fs';
import { dirname, sep } from 'node:path';
import { flushFolderSync, onceFreeSync, unmapDrive } from '@corvel/windows-files';
import { diskBytes, filesBelow, flushAll, freeBytes, markOf, nativePath, writeList } from './plain-files';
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
const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = fs.constants;

export interface Closing {
  folder: string;
  file: string;
  /** The file's length. */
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
 * writes nothing. "EAGAIN" says that a file became a folder meanwhile, say, or a folder a link.
 */
export async function pack(closing: Closing): Promise<void> {
  const { folder, file, fileBytes, keepsOld } = closing;
  const draft = draftOf(file);
  fs.rmSync(draft, { force: true });
  const needed = roomFor(folder);
  const free = freeBytes(dirname(file));
  if (keepsOld && needed.names + needed.bytes <= free) {
    withNewFile(draft, fileBytes, (target) => packInto(target, closing));
    onceFreeSync(() => fs.renameSync(draft, file));
    flushFolderSync(dirname(file));
    return;
  }
  const taken = (fs.statSync(file, { throwIfNoEntry: false })?.blocks ?? 0) * 512;
  if (taken === 0 || needed.names > free || needed.names + needed.bytes > free + taken)
    throw failure('ENOSPC');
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

/** Gives the room behind `end` back to the disk. */
function shorten(file: number, end: number, fileBytes: number): void {
  fs.ftruncateSync(file, end);
  fs.ftruncateSync(file, Math.max(end, fileBytes));
}

/** At most, but for a file with many holes. */
function roomFor(folder: string): { names: number; bytes: number } {
  const room = { names: HEAD_ROOM, bytes: 0 };
  for (const { path, stats } of filesBelow(folder)) {
    room.names += ENTRY_ROOM + 4 * path.length;
    if (!stats.isFile()) continue;
    const pieces = Math.ceil((stats.blocks * 512) / PIECE_BYTES);
    room.bytes += Math.min(stats.size, pieces * PIECE_BYTES);
  }
  return room;
}

function packInto(target: number, closing: Closing): void {
  const { folder, fileBytes, head, key, wrappedKey, letter, unmadeLinks } = closing;
  const writer = new RecordWriter(target, key);
  const packer = new Packer(folder, writer);
  if (letter) {
    // Without its letter the drive counts as closed: little may be left to do by then.
    packer.lookUntilSame(SHORT_MS);
    unmapDrive(letter);
  }
  packer.lookUntilSame();
  const { records } = writer;
  packer.addLate(unmadeLinks);
  const more = writer.records - records;
  shorten(target, writer.finish(), fileBytes);
  writeList(folder, packer.packed());
  putHead(target, { ...head, contents: { wrappedKey, records, more, room: packer.room } });
}

/** Puts a folder into records that others may still change. */
class Packer {
  /** What the folder takes of its disk. */
  room = 0;
  private readonly piece = Buffer.allocUnsafe(PIECE_BYTES);
  /** All that was ever added, each folder before what is in it. */
  private readonly added = new Map<BytePath, 'folder' | 'file'>();
  /** What the last look found, by the marks with which it was added. */
  private found = new Map<BytePath, string>();
  private folders: { path: BytePath; stats: fs.Stats }[] = [];
  private links: Link[] = [];
  private readonly unreadable = new Set<BytePath>();

  constructor(
    private readonly folder: string,
    private readonly writer: RecordWriter,
  ) {}

  /** What one look misses because somebody moves it just then, the next one finds. A short one may be enough. */
  lookUntilSame(enoughMs = 0): void {
    for (let looks = 1; looks <= MOST_LOOKS; looks++) {
      const begun = performance.now();
      if (this.look() || performance.now() - begun < enoughMs) return;
    }
  }

  /** What rests in the records, as it was then. */
  *packed(): Generator<[BytePath, string]> {
    for (const entry of this.found) if (!this.unreadable.has(entry[0])) yield entry;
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
  private look(): boolean {
    const before = this.found;
    this.found = new Map();
    this.folders = [];
    this.links = [];
    this.room = 0;
    let isSame = true;
    for (const { path, stats } of filesBelow(this.folder)) {
      const mark = markOf(stats);
      this.found.set(path, mark);
      this.room += diskBytes(stats);
      if (stats.isDirectory()) this.folders.push({ path, stats });
      else if (stats.isSymbolicLink()) this.addLink(path);
      if (before.get(path) === mark) continue;
      isSame = false;
      const kind = kindOf(stats);
      // One can't be put back beside the other.
      if ((this.added.get(path) ?? kind) !== kind) throw failure('EAGAIN');
      if (kind === 'folder') this.addFolder(path);
      else if (kind === 'file') this.addFile(path, stats);
    }
    return isSame && this.found.size === before.size;
  }

  private addLink(path: BytePath): void {
    this.unreadable.delete(path);
    const link = this.tryTo(path, () => linkAt(this.folder, path));
    if (link) this.links.push(link);
  }

  private addFolder(path: BytePath): void {
    if (!this.added.has(path)) this.writer.add({ kind: 'folder', path });
    this.added.set(path, 'folder');
  }

  private addFile(path: BytePath, { ctimeMs }: fs.Stats): void {
    // What is written after this has other times.
    if (Math.abs(Date.now() - ctimeMs) < CLOCK_STEP_MS) pause(CLOCK_STEP_MS);
    this.unreadable.delete(path);
    // It may have become a link or a pipe by now.
    const flags = O_RDONLY | O_NOFOLLOW | O_NONBLOCK;
    const open = () => fs.openSync(nativePath(this.folder, path), flags);
    const file = this.tryTo(path, () => onceFreeSync(open));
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
    const { size, mtimeMs, mode } = stats;
    const end = { kind: 'file', path, size, mtimeMs, mode: mode & 0o777 } as const;
    if (this.added.has(path)) this.writer.add({ ...end, size: 0 });
    this.added.set(path, 'file');
    for (let at = 0; at < size; at += PIECE_BYTES) {
      const room = this.piece.subarray(0, Math.min(PIECE_BYTES, size - at));
      const read = this.tryTo(path, () => readFully(file, room, at));
      if (read === null) break;
      const piece = room.subarray(0, read);
      if (!piece.equals(ZEROS.subarray(0, read))) this.writer.add({ kind: 'piece', path, at }, piece);
    }
    this.writer.add(end);
  }

  private tryTo<Result>(path: BytePath, read: () => Result): Result | null {
    try {
      return read();
    } catch {
      this.unreadable.add(path);
      return null;
    }
  }
}

const kindOf = (stats: fs.Stats) => (stats.isDirectory() ? 'folder' : stats.isFile() ? 'file' : 'other');

/** A link that names the folder by its whole path follows it to the next one. */
function linkAt(folder: string, path: BytePath): Link {
  const to = fs.readlinkSync(nativePath(folder, path), 'latin1');
  const root = bytePath(folder);
  const isInDrive = to === root || to.startsWith(root + sep);
  return { path, to: isInDrive ? to.slice(root.length) : to, isInDrive };
}

const pause = (ms: number) => void Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
