/** The folder of plain files that an open volume is, and how it goes away again. */
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import * as fs from 'node:fs';
import { chmod, open, rmdir, unlink } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { flushFolderSync, flushSync, onceFreeSync } from '@corvel/windows-files';
import { type BytePath, bytePath, withFile } from './space-file';

const onWindows = process.platform === 'win32';
export const DISK_BLOCK = 4096;
/** So many files are flushed or deleted at a time: a busy disk lets each wait. */
const AT_ONCE = 16;
const MOST_TRIES = 20;

/** As the system's functions take it. Long paths work on Windows only as text. */
export function native(path: BytePath): string | Buffer {
  const bytes = Buffer.from(path, 'latin1');
  return onWindows ? String(bytes) : bytes;
}

export const nativePath = (folder: string, path: BytePath) => native(join(bytePath(folder), path));

/** For anybody, in the disk that holds the folder. */
export function freeBytes(folder: string): number {
  const { bavail, bsize } = fs.statfsSync(folder);
  return bavail * bsize;
}

export interface Found {
  path: BytePath;
  stats: fs.Stats;
}

/**
 * All that lies below a folder, each folder before what is in it. Without what has gone since it was listed, and what
 * can't be looked at.
 */
export function* filesBelow(folder: string): Generator<Found> {
  // Fails without the folder itself. Another disk that somebody has mounted below it is none of its files.
  const { dev } = fs.statSync(folder);
  const folders: BytePath[] = [''];
  for (let within = folders.pop(); within !== undefined; within = folders.pop()) {
    for (const name of namesIn(folder, within)) {
      const path = join(within, name);
      const stats = statsOf(folder, path);
      if (!stats || (stats.isDirectory() && stats.dev !== dev)) continue;
      yield { path, stats };
      if (stats.isDirectory()) folders.push(path);
    }
  }
}

function namesIn(folder: string, within: BytePath): BytePath[] {
  try {
    return fs.readdirSync(nativePath(folder, within), 'latin1');
  } catch {
    return [];
  }
}

function statsOf(folder: string, path: BytePath): fs.Stats | undefined {
  try {
    return fs.lstatSync(nativePath(folder, path), { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

const FOLDER = 'folder';

/**
 * Differs as soon as somebody has changed the file. Each name that goes changes what the others tell of the file: one of
 * several has 0 for that time.
 */
export function markOf(stats: fs.Stats, isOneOfSeveral = stats.nlink > 1): string {
  if (stats.isDirectory()) return FOLDER;
  return [stats.mode, stats.mtimeMs, isOneOfSeveral ? 0 : stats.ctimeMs, stats.size].join(' ');
}

/** Windows refuses to rename a file that a program has open, even to its own name: then this fails. */
export function expectNoneOpen(folder: string): void {
  for (const { path, stats } of filesBelow(folder)) {
    if (!stats.isFile()) continue;
    const file = nativePath(folder, path);
    try {
      onceFreeSync(() => fs.renameSync(file, file));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    }
  }
}

/** Everything in the folder outlasts a power cut from now on. */
export async function flushAll(folder: string): Promise<void> {
  let batch: Promise<void>[] = [];
  let canFlushDisk = process.platform === 'linux';
  for (const { path, stats } of filesBelow(folder)) {
    if (stats.isFile() || (stats.isDirectory() && !onWindows))
      batch.push(flushFile(nativePath(folder, path), stats));
    if (batch.length < AT_ONCE) continue;
    await Promise.all(batch);
    // For many files, all that the disk holds back takes a fraction of the time.
    if (canFlushDisk && (await flushDisk(folder))) return;
    canFlushDisk = false;
    batch = [];
  }
  await Promise.all(batch);
  flushFolderSync(folder);
}

function flushDisk(folder: string): Promise<boolean> {
  return new Promise((done) => execFile('sync', ['-f', folder], (error) => done(!error)));
}

async function flushFile(path: string | Buffer, { mode }: fs.Stats): Promise<void> {
  // Windows flushes only what may be written.
  const isMarked = onWindows && !(mode & 0o200);
  try {
    if (isMarked) await chmod(path, 0o666);
    const file = await open(path, onWindows ? 'r+' : 'r');
    await file.sync().finally(() => file.close());
    if (isMarked) await chmod(path, mode);
  } catch (error) {
    // What nobody may open wasn't written by us, and what is gone needs nothing.
    const { code = '' } = error as NodeJS.ErrnoException;
    if (!['ENOENT', 'EACCES', 'EPERM', 'EBUSY', 'EINVAL'].includes(code)) throw error;
  }
}

export const isForbidden = (error: unknown) =>
  ['EACCES', 'EPERM', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '');

/** Removes also from a folder that its owner made read-only. What nobody lets us remove stays. */
async function remove(folder: string, path: BytePath, how: typeof unlink): Promise<void> {
  const removed = () => how(nativePath(folder, path));
  await removed().catch(async (error) => {
    if (!isForbidden(error)) return;
    await chmod(nativePath(folder, dirname(path)), 0o700)
      .then(removed)
      .catch(() => undefined);
  });
}

/** With all that is in it: for what nobody but us has seen. */
export async function discard(folder: string): Promise<void> {
  try {
    fs.rmSync(folder, { recursive: true, force: true });
  } catch {
    for (const { path, stats } of [...filesBelow(folder)].reverse())
      await remove(folder, path, stats.isDirectory() ? rmdir : unlink);
    fs.rmdirSync(folder);
  }
}

const listOf = (folder: string) => `${folder}.packed`;

/** Notes what of the folder rests in a space file. Once the folder belongs to no volume, that can go. */
export function writeList(folder: string, packed: Iterable<[BytePath, string]>): void {
  withFile(listOf(folder), 'w', (file) => {
    let lines = '';
    for (const entry of packed) {
      lines += `${JSON.stringify(entry)}\n`;
      if (lines.length < 2 ** 20) continue;
      fs.writeFileSync(file, lines);
      lines = '';
    }
    fs.writeFileSync(file, lines);
    flushSync(file);
  });
  flushFolderSync(dirname(folder));
}

/** Whether it is known what of the folder rests in a space file. */
export const hasList = (folder: string) => fs.existsSync(listOf(folder));

/**
 * Clears away what rests in a space file. What else there is stays whole, in a folder that is given back. Cut off, it
 * can be done again.
 */
export async function clearAway(folder: string): Promise<string | null> {
  const list = listOf(folder);
  const folders: BytePath[] = [''];
  let batch: Promise<void>[] = [];
  for await (const line of createInterface({ input: fs.createReadStream(list) })) {
    const [path, mark]: [BytePath, string] = JSON.parse(line);
    if (mark === FOLDER) folders.push(path);
    else if (isUnchanged(folder, path, mark)) batch.push(remove(folder, path, unlink));
    if (batch.length < AT_ONCE) continue;
    await Promise.all(batch);
    batch = [];
  }
  await Promise.all(batch);
  for (const path of folders.reverse()) await remove(folder, path, rmdir);
  const isLeft = fs.existsSync(folder);
  const place = isLeft ? setAside(folder) : null;
  // On Windows a program may still hold a file there: then the next time will do.
  if (isLeft && !place) return onWindows ? null : folder;
  fs.rmSync(list, { force: true });
  return place;
}

function isUnchanged(folder: string, path: BytePath, mark: string): boolean {
  const stats = statsOf(folder, path);
  if (!stats) return false;
  const [, , changedMs, size = 0] = mark.split(' ').map(Number);
  // After a power cut a file can come back that hadn't all its bytes on the disk yet.
  stats.size = Math.max(stats.size, size);
  // The others may have gone already.
  return markOf(stats, changedMs === 0) === mark;
}

/** Moves the folder, whole, to where nothing clears it away. Null if it couldn't be moved. */
export function setAside(folder: string): string | null {
  const target = moveAside(folder);
  try {
    if (target) for (const changed of [target, folder]) flushFolderSync(dirname(changed));
  } catch {
    // It lies there all the same.
  }
  return target;
}

/** On the same disk, also where the user has moved the volumes. */
const asideOf = (volumes: string) => join(dirname(volumes), 'aside');

/** Where something lies that was set aside from these volumes; null once somebody has fetched all of it. */
export function whatLiesAside(volumes: string): string | null {
  const aside = asideOf(volumes);
  return fs.existsSync(aside) && holdsMoreThanFolders(aside) ? aside : null;
}

/** Looks no further than the first file: there may be any number. */
function holdsMoreThanFolders(folder: string): boolean {
  let entries: fs.Dir | undefined;
  try {
    entries = fs.opendirSync(folder);
    for (let entry = entries.readSync(); entry; entry = entries.readSync())
      if (!entry.isDirectory() || holdsMoreThanFolders(join(folder, entry.name))) return true;
    return false;
  } catch {
    // Nobody may look into it.
    return true;
  } finally {
    entries?.closeSync();
  }
}

function moveAside(folder: string): string | null {
  const aside = asideOf(dirname(folder));
  // The next one may come from the same place in the same moment.
  const now = new Date().toISOString().slice(0, 19).replaceAll(':', '-');
  const target = join(aside, `${basename(folder)}-${now}-${randomBytes(3).toString('hex')}`);
  try {
    fs.mkdirSync(aside, { recursive: true, mode: 0o700 });
  } catch {
    return null;
  }
  return move(folder, target) ? target : null;
}

/** Sets aside what others have put into a place, whole. `isFree` is false where that can't be moved. */
export function makeFree(place: string): { isFree: boolean; aside: string[] } {
  try {
    fs.rmdirSync(place);
  } catch {
    // There is none, or something is in it.
  }
  if (!exists(place)) return { isFree: true, aside: [] };
  const target = moveAside(place);
  return { isFree: target !== null, aside: target === null ? [] : [target] };
}

/** Puts a folder into a place beside it, made free for it, where it outlasts a power cut. */
export function putInPlace(folder: string, place: string): { isDone: boolean; aside: string[] } {
  const aside: string[] = [];
  let isDone = false;
  // A program that saves there over and over may make the place anew between two steps.
  for (let tries = 0; tries < MOST_TRIES && !isDone; tries++) {
    const made = makeFree(place);
    aside.push(...made.aside);
    if (!made.isFree) break;
    isDone = move(folder, place);
    if (!isDone && !exists(place)) break;
  }
  for (const changed of new Set([place, ...aside].map(dirname))) flushFolderSync(changed);
  return { isDone, aside };
}

const exists = (path: string) => fs.lstatSync(path, { throwIfNoEntry: false }) !== undefined;

function move(folder: string, target: string): boolean {
  const rename = () => onceFreeSync(() => fs.renameSync(folder, target));
  try {
    rename();
  } catch {
    try {
      // Its owner may have made it read-only.
      fs.chmodSync(folder, 0o700);
      rename();
    } catch {
      return false;
    }
  }
  return true;
}
