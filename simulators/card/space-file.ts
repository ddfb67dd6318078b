/**
 * The file in which a volume's contents rest: a head in the clear, then records sealed under a key that only the
 * card can unwrap. The rest of the file, up to the volume's length, is never written.
 */
import { isUtf8 } from 'node:buffer';
import { execFileSync } from 'node:child_process';
import { createCipheriv, createDecipheriv, createHash } from 'node:crypto';
import * as fs from 'node:fs';
import { dirname, sep } from 'node:path';
import { flushFolderSync, flushSync, windowsTool } from '@corvel/windows-files';

const MAGIC = 'corvel simulated volume 1';
const HEAD_BYTES = 4096;
export const PIECE_BYTES = 1024 * 1024;
const TAG_BYTES = 16;
/** So much is read and written at a time. */
const BLOCK_BYTES = 4 * PIECE_BYTES;

export interface SpaceContents {
  /** The key of these contents alone, wrapped to the card, in hex. */
  wrappedKey: string;
  /** What every version can read: folders, and files with their bytes. */
  records: number;
  /** What follows those, and earlier versions overlook. */
  more?: number;
  /** What the plain files take of a disk; earlier versions didn't say. */
  room?: number;
}

export interface SpaceHead {
  /** The key that it was formatted for, in hex: a card's own, or one that a card shares with its replacement. */
  publicKey: string;
  /** What its file system covers; less than the file's length until a grown volume is extended. */
  volumeBytes: number;
  /** Null while it is empty. */
  contents: SpaceContents | null;
}

/**
 * A path relative to the drive's root. On most systems a name is bytes and needn't be text: here each character is
 * one of its bytes.
 */
export type BytePath = string;

export const bytePath = (path: string): BytePath => Buffer.from(path).toString('latin1');

/**
 * A file's pieces come before the record that ends it. Where a file comes twice, an end at length 0 stands between, and
 * the later one counts.
 */
export type Entry =
  | { kind: 'folder'; path: BytePath }
  | { kind: 'piece'; path: BytePath; at: number }
  | { kind: 'file'; path: BytePath; size: number; mtimeMs: number; mode?: number };

export interface Link {
  path: BytePath;
  /** Below the drive's root if `isInDrive`. */
  to: BytePath;
  isInDrive: boolean;
}

/** What comes last, in this order. */
export type LateEntry =
  /**
   * Was deleted or moved after it was written here. Comes at once where something of another kind has taken its place.
   */
  | { kind: 'gone'; path: BytePath }
  | ({ kind: 'link' } & Link)
  /** Of a folder, after those within it. */
  | { kind: 'marks'; path: BytePath; mtimeMs: number; mode: number };

/** The contents aren't what was written. Any other failure is none of theirs. */
export class DamagedSpace extends Error {
  readonly code = 'EDAMAGED';
}

export const isFull = (error: unknown) =>
  ['ENOSPC', 'EDQUOT', 'EFBIG'].includes((error as NodeJS.ErrnoException).code ?? '');

export function withFile<Result>(path: fs.PathLike, flags: string, work: (file: number) => Result): Result {
  const file = fs.openSync(path, flags);
  try {
    return work(file);
  } finally {
    fs.closeSync(file);
  }
}

export function writeFully(file: number, bytes: Uint8Array, at: number): void {
  for (let done = 0; done < bytes.length; )
    done += fs.writeSync(file, bytes, done, bytes.length - done, at + done);
}

/** Gives how many bytes it read: fewer than there is room for only at the file's end. */
export function readFully(file: number, room: Uint8Array, at: number): number {
  let done = 0;
  while (done < room.length) {
    const read = fs.readSync(file, room, done, room.length - done, at + done);
    if (read === 0) break;
    done += read;
  }
  return done;
}

/** On Windows a file takes its whole length of the disk, unless it is marked before it gets that. */
function markSparse(path: string): void {
  if (process.platform !== 'win32') return;
  try {
    execFileSync(windowsTool('fsutil.exe'), ['sparse', 'setflag', path], {
      windowsHide: true,
      stdio: 'ignore',
    });
  } catch {
    // It only takes more room.
  }
}

/** Gives a new file its length; after a failure there is none. */
export function withNewFile<Result>(path: string, bytes: number, work: (file: number) => Result): Result {
  const file = fs.openSync(path, 'wx', 0o600);
  let isWhole = false;
  try {
    markSparse(path);
    fs.ftruncateSync(file, bytes);
    const result = work(file);
    isWhole = true;
    return result;
  } finally {
    fs.closeSync(file);
    if (!isWhole) fs.rmSync(path, { force: true });
  }
}

/** With all that was written before it. */
export function putHead(file: number, head: SpaceHead): void {
  writeFully(file, Buffer.from(JSON.stringify({ magic: MAGIC, ...head }).padEnd(HEAD_BYTES)), 0);
  flushSync(file);
}

/** Fails over an existing file. Gives what it takes of the disk. */
export function createSpaceFile(path: string, head: SpaceHead): number {
  const blocks = withNewFile(path, head.volumeBytes, (file) => {
    putHead(file, head);
    return fs.fstatSync(file).blocks;
  });
  flushFolderSync(dirname(path));
  return blocks * 512;
}

/** Null for a file that is no volume. */
export function readHead(path: string): SpaceHead | null {
  const bytes = Buffer.alloc(HEAD_BYTES);
  withFile(path, 'r', (file) => readFully(file, bytes, 0));
  try {
    const { magic, ...head } = JSON.parse(String(bytes));
    return magic === MAGIC ? head : null;
  } catch {
    return null;
  }
}

function nonceOf(record: number): Buffer {
  const nonce = Buffer.alloc(12);
  nonce.writeUInt32BE(record);
  return nonce;
}

/** For a version that knows only text: a name that is none gets another, always the same. */
function readableName(name: string): string {
  const bytes = Buffer.from(name, 'latin1');
  if (isUtf8(bytes)) return String(bytes);
  const hash = createHash('sha256').update(bytes).digest('hex').slice(0, 8);
  // Most such names were written on a Chinese computer. Longer ones could be too long for a disk.
  return `${hash} ${new TextDecoder('gb18030').decode(bytes).slice(0, 60)}`;
}

function lineOf({ path, ...rest }: Entry | LateEntry): string {
  const bytes = Buffer.from(path, 'latin1');
  const named = isUtf8(bytes)
    ? { path: String(bytes) }
    : { path: path.split(sep).map(readableName).join(sep), bytes: path };
  return `${JSON.stringify({ ...rest, ...named })}\n`;
}

function entryIn(line: string): Entry | LateEntry {
  const { bytes, ...entry } = JSON.parse(line);
  return { ...entry, path: bytes ?? bytePath(entry.path) };
}

/** Seals records into a file, behind its head. A key serves one of these alone. */
export class RecordWriter {
  /** So many were added. */
  records = 0;
  private readonly block = Buffer.allocUnsafe(BLOCK_BYTES);
  private filled = 0;
  private at = HEAD_BYTES;

  constructor(
    private readonly file: number,
    private readonly key: Uint8Array,
  ) {}

  add(entry: Entry | LateEntry, piece: Uint8Array = Buffer.alloc(0)): void {
    const cipher = createCipheriv('aes-256-gcm', this.key, nonceOf(this.records++));
    const parts = [cipher.update(lineOf(entry)), cipher.update(piece), cipher.final(), cipher.getAuthTag()];
    const length = Buffer.alloc(4);
    length.writeUInt32BE(parts.reduce((sum, part) => sum + part.length, 0));
    for (const part of [length, ...parts]) this.put(part);
  }

  /** Writes what is still held back; gives where the records end. */
  finish(): number {
    writeFully(this.file, this.block.subarray(0, this.filled), this.at);
    this.at += this.filled;
    this.filled = 0;
    return this.at;
  }

  private put(part: Buffer): void {
    if (this.filled + part.length > this.block.length) this.finish();
    this.filled += part.copy(this.block, this.filled);
  }
}

/** Each record with its piece, and where it ends in the file. */
export function* recordsOf(
  path: string,
  { records, more = 0 }: SpaceContents,
  key: Uint8Array,
): Generator<[Entry | LateEntry, Buffer, number]> {
  const block = Buffer.allocUnsafe(BLOCK_BYTES);
  let [begin, end, at] = [0, 0, HEAD_BYTES];
  const file = fs.openSync(path, 'r');
  const take = (length: number): Buffer => {
    if (length > 2 * PIECE_BYTES) throw new DamagedSpace('a record is too long');
    if (end - begin < length) {
      end = block.copy(block, 0, begin, end);
      begin = 0;
      const read = readFully(file, block.subarray(end), at);
      at += read;
      end += read;
      if (end < length) throw new DamagedSpace('the file ends within a record');
    }
    begin += length;
    return block.subarray(begin - length, begin);
  };
  try {
    for (let record = 0; record < records + more; record++) {
      const plain = opened(take(take(4).readUInt32BE()), key, record);
      const lineEnd = plain.indexOf('\n');
      yield [entryIn(String(plain.subarray(0, lineEnd))), plain.subarray(lineEnd + 1), at - (end - begin)];
    }
  } finally {
    fs.closeSync(file);
  }
}

function opened(sealed: Buffer, key: Uint8Array, record: number): Buffer {
  const cipher = createDecipheriv('aes-256-gcm', key, nonceOf(record));
  try {
    cipher.setAuthTag(sealed.subarray(-TAG_BYTES));
    const plain = cipher.update(sealed.subarray(0, -TAG_BYTES));
    cipher.final();
    return plain;
  } catch {
    throw new DamagedSpace('a record was damaged, or sealed under another key');
  }
}

/** What the records take, for contents that don't say what their files need. */
export function recordBytes(path: string, { records }: SpaceContents): number {
  return withFile(path, 'r', (file) => {
    const length = Buffer.alloc(4);
    let at = HEAD_BYTES;
    for (let record = 0; record < records; record++) {
      if (readFully(file, length, at) < length.length) break;
      at += length.length + length.readUInt32BE();
    }
    return at - HEAD_BYTES;
  });
}
