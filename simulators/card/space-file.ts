/**
 * The file in which a volume's contents rest: a head in the clear, then records sealed under a key that only the
 * card can unwrap. The rest of the file, up to the volume's length, is never written.
 */
import { execFile } from 'node:child_process';
import { createCipheriv, createDecipheriv } from 'node:crypto';
import * as fs from 'node:fs/promises';
import { join } from 'node:path';
import { readExactly, windowsTool, writeFully } from '@corvel/windows-files';

const MAGIC = 'corvel simulated volume 1';
const HEAD_BYTES = 4096;
const PIECE_BYTES = 1024 * 1024;
const TAG_BYTES = 16;
const ZEROS = Buffer.alloc(PIECE_BYTES);

export interface SpaceHead {
  /** The key that it was formatted for, in hex: a card's own, or one that a card shares with its replacement. */
  publicKey: string;
  /** What its file system covers; less than the file's length until a grown volume is extended. */
  volumeBytes: number;
  /** Null while it is empty. The key is wrapped to the card, in hex. */
  contents: { wrappedKey: string; records: number } | null;
}

/** A file's pieces come before the record that ends it. Paths are relative to the drive's root. */
type Entry =
  | { kind: 'folder'; path: string }
  | { kind: 'piece'; path: string; at: number }
  | { kind: 'file'; path: string; size: number; mtimeMs: number };

async function withFile<T>(
  path: string,
  flags: string,
  work: (file: fs.FileHandle) => Promise<T>,
): Promise<T> {
  const file = await fs.open(path, flags);
  try {
    return await work(file);
  } finally {
    await file.close();
  }
}

async function putHead(file: fs.FileHandle, head: SpaceHead): Promise<void> {
  await writeFully(file, Buffer.from(JSON.stringify({ magic: MAGIC, ...head }).padEnd(HEAD_BYTES)), 0);
  await file.sync();
}

/** On Windows a file takes its whole length of the disk, unless it is marked before it gets that. */
function markSparse(path: string): Promise<unknown> | undefined {
  if (process.platform !== 'win32') return;
  return new Promise((done) =>
    execFile(windowsTool('fsutil.exe'), ['sparse', 'setflag', path], { windowsHide: true }, done),
  );
}

/** Fails over an existing file; after any other failure none is left. */
export function createSpaceFile(path: string, head: SpaceHead): Promise<void> {
  return withFile(path, 'wx', async (file) => {
    try {
      await markSparse(path);
      await file.truncate(head.volumeBytes);
      const { size, blocks } = await file.stat();
      if (blocks * 512 >= size)
        console.warn(
          `[card] the drive's file takes ${size / 2 ** 30} GiB of the disk, even while it is empty`,
        );
      await putHead(file, head);
    } catch (error) {
      await fs.rm(path, { force: true });
      throw error;
    }
  });
}

/** Null for a file that is no volume. */
export async function readHead(path: string): Promise<SpaceHead | null> {
  try {
    const { magic, ...head } = JSON.parse(
      String(await withFile(path, 'r', (file) => bytesAt(file, 0, HEAD_BYTES))),
    );
    return magic === MAGIC ? head : null;
  } catch {
    return null;
  }
}

async function bytesAt(file: fs.FileHandle, at: number, length: number): Promise<Buffer> {
  const bytes = await readExactly(file, at, length);
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
}

function nonceOf(record: number): Buffer {
  const nonce = Buffer.alloc(12);
  nonce.writeUInt32BE(record);
  return nonce;
}

async function* entriesOf(folder: string): AsyncGenerator<[Entry, Buffer?]> {
  const given = new Map<string, 'folder' | 'file'>();
  // A file that has gone since it was listed may only have another name, or lie in another folder.
  while (!(yield* entriesWithin(folder, '', given)));
}

/** Of what isn't among those that were given before. Returns whether every file was still there. */
async function* entriesWithin(
  folder: string,
  within: string,
  given: Map<string, 'folder' | 'file'>,
): AsyncGenerator<[Entry, Buffer?], boolean> {
  let isWhole = true;
  for (const found of await fs.readdir(join(folder, within), { withFileTypes: true })) {
    const path = join(within, found.name);
    const before = given.get(path);
    // One can't be put back beside the other: the driver is asked to close again.
    if (before && (before === 'folder') !== found.isDirectory()) throw new Error('a file became a folder');
    if (found.isDirectory()) {
      if (!before) yield [{ kind: 'folder', path }];
      given.set(path, 'folder');
      if (!(yield* entriesWithin(folder, path, given))) isWhole = false;
    } else if (found.isFile() && !before) {
      if (yield* entriesOfFile(folder, path)) given.set(path, 'file');
      else isWhole = false;
    }
  }
  return isWhole;
}

/** Returns whether the file is there. */
async function* entriesOfFile(folder: string, path: string): AsyncGenerator<[Entry, Buffer?], boolean> {
  const file = await fs.open(join(folder, path), 'r').catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT') throw error;
  });
  if (!file) return false;
  try {
    const { size, blocks, mtimeMs } = await file.stat();
    const isAllHole = blocks === 0 && size > PIECE_BYTES;
    for (let at = 0; at < size && !isAllHole; at += PIECE_BYTES) {
      const piece = await bytesAt(file, at, Math.min(PIECE_BYTES, size - at));
      if (!piece.equals(ZEROS.subarray(0, piece.length))) yield [{ kind: 'piece', path, at }, piece];
    }
    yield [{ kind: 'file', path, size, mtimeMs }];
    return true;
  } finally {
    await file.close();
  }
}

/** Overwrites what the file held: the folder must stay until this has ended. The key serves this once. */
export function pack(
  folder: string,
  path: string,
  head: Omit<SpaceHead, 'contents'>,
  { key, wrappedKey }: { key: Uint8Array; wrappedKey: string },
): Promise<void> {
  return withFile(path, 'r+', async (file) => {
    let at = HEAD_BYTES;
    let records = 0;
    for await (const [entry, piece = Buffer.alloc(0)] of entriesOf(folder)) {
      const cipher = createCipheriv('aes-256-gcm', key, nonceOf(records++));
      const parts = [cipher.update(`${JSON.stringify(entry)}\n`), cipher.update(piece), cipher.final()];
      const record = Buffer.concat([Buffer.alloc(4), ...parts, cipher.getAuthTag()]);
      record.writeUInt32BE(record.length - 4);
      await writeFully(file, record, at);
      at += record.length;
    }
    await putHead(file, { ...head, contents: { wrappedKey, records } });
  });
}

/** Fails for contents that were damaged, or sealed under another key. */
export function unpack(path: string, records: number, key: Uint8Array, folder: string): Promise<void> {
  return withFile(path, 'r', async (file) => {
    let at = HEAD_BYTES;
    for (let record = 0; record < records; record++) {
      const length = (await bytesAt(file, at, 4)).readUInt32BE();
      if (length > 2 * PIECE_BYTES) throw new Error('a record of the volume is damaged');
      const sealed = await bytesAt(file, at + 4, length);
      at += 4 + length;
      const cipher = createDecipheriv('aes-256-gcm', key, nonceOf(record)).setAuthTag(
        sealed.subarray(-TAG_BYTES),
      );
      const plain = Buffer.concat([cipher.update(sealed.subarray(0, -TAG_BYTES)), cipher.final()]);
      const lineEnd = plain.indexOf('\n');
      await restore(folder, JSON.parse(String(plain.subarray(0, lineEnd))), plain.subarray(lineEnd + 1));
    }
  });
}

async function restore(folder: string, entry: Entry, piece: Buffer): Promise<void> {
  const path = join(folder, entry.path);
  if (entry.kind === 'folder') return void (await fs.mkdir(path));
  const file = await fs.open(path, fs.constants.O_WRONLY | fs.constants.O_CREAT);
  try {
    if (entry.kind === 'piece') return await writeFully(file, piece, entry.at);
    await file.truncate(entry.size);
    await file.utimes(entry.mtimeMs / 1000, entry.mtimeMs / 1000);
  } finally {
    await file.close();
  }
}
