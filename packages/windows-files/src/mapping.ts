import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, sep, win32 } from 'node:path';
import { onceFreeSync } from './once-free';

/**
 * The client thinks in Windows paths. On Windows they are the system's own; elsewhere "C:" is the machine's
 * file system. Every other letter can be a folder, entered in a table of small files that the main process and
 * the card host process both read.
 */
const onWindows = process.platform === 'win32';

/**
 * Whether the table of letters counts. With a real card driver it doesn't on Windows: there the driver mounts volumes
 * of the system's. The simulated card's mounts none; it serves where no driver is named, or its own module.
 */
export function hasLetterTable({
  platform,
  env,
}: Pick<NodeJS.Process, 'platform' | 'env'> = process): boolean {
  const driver = env.CVL_QORUSER_DLL;
  return platform !== 'win32' || !driver || win32.basename(driver) === 'card-driver.js';
}

/** How folders are made: with those above them, and for this user alone. */
export const OWN_FOLDERS = { recursive: true, mode: 0o700 } as const;

interface DriveEntry {
  /** Native folder behind the letter. */
  folder: string;
  /** Size of the volume; without it the folder's own volume answers. */
  totalBytes?: number;
}

function tableFolder(): string {
  const data = process.env.LOCALAPPDATA ?? join(homedir(), '.local', 'share');
  return process.env.CVL_DRIVES || join(data, 'corvel', 'drives');
}

function entryFile(letter: string): string {
  return join(tableFolder(), `${letter}.json`);
}

/** The folder that the table puts behind a letter. */
export function mappedEntry(letter: string): DriveEntry | null {
  if (!/^[ABD-Z]$/.test(letter) || !hasLetterTable()) return null;
  try {
    return JSON.parse(onceFreeSync(() => readFileSync(entryFile(letter), 'utf8'))) as DriveEntry;
  } catch {
    return null;
  }
}

/** What stands behind a letter, in the table or by itself. */
export function driveEntry(letter: string): DriveEntry | null {
  const mapped = mappedEntry(letter);
  if (mapped) return mapped;
  if (!onWindows) return letter === 'C' ? { folder: '/' } : null;
  const root = `${letter}:\\`;
  return existsSync(root) ? { folder: root } : null;
}

function mappedLetters(): string[] {
  if (!hasLetterTable()) return [];
  try {
    return readdirSync(tableFolder())
      .filter((name) => /^[A-Z]\.json$/.test(name))
      .map((name) => name.charAt(0));
  } catch {
    return [];
  }
}

/** Puts a folder behind a drive letter. */
export function mapDrive(letter: string, folder: string, totalBytes?: number): void {
  if (!/^[ABD-Z]$/.test(letter) || !hasLetterTable()) throw new Error(`drive ${letter} cannot be mapped`);
  mkdirSync(tableFolder(), OWN_FOLDERS);
  const entry: DriveEntry = totalBytes === undefined ? { folder } : { folder, totalBytes };
  const temporary = `${entryFile(letter)}.${process.pid}.tmp`;
  writeFileSync(temporary, JSON.stringify(entry));
  onceFreeSync(() => renameSync(temporary, entryFile(letter)));
}

export function unmapDrive(letter: string): void {
  if (/^[ABD-Z]$/.test(letter)) rmSync(entryFile(letter), { force: true });
}

/** Roots of the drives that exist now, as "M:\". */
export function driveRoots(): string[] {
  const letters = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ'.split('').filter(driveExists);
  return letters.map((letter) => `${letter}:\\`);
}

/** Takes the letter with or without ":" and "\". */
export function driveExists(drive: string): boolean {
  const folder = driveEntry(driveOf(drive))?.folder;
  if (!folder) return false;
  try {
    readdirSync(folder);
    return true;
  } catch {
    return false;
  }
}

function pathError(code: string, path: string): NodeJS.ErrnoException {
  return Object.assign(new Error(`${code}: no such path`), { code, path });
}

// Native names may hold characters that Windows forbids. They travel as private-use characters, and back.
const FORBIDDEN = /[<>:"|?*\\]/g;
const CARRIED = /[\uF03C\uF03E\uF03A\uF022\uF07C\uF03F\uF02A\uF05C]/g;
const carry = (char: string) => String.fromCharCode(0xf000 + char.charCodeAt(0));
const restore = (char: string) => String.fromCharCode(char.charCodeAt(0) - 0xf000);

export function driveOf(path: string): string {
  return path.charAt(0).toUpperCase();
}

/** The path by which this machine reaches a Windows path. */
export function toNative(path: string): string {
  if (onWindows) {
    const mapped = /^.:([\\/]|$)/.test(path) && mappedEntry(driveOf(path));
    return mapped ? join(mapped.folder, win32.join('\\', path.slice(2))) : path;
  }
  const whole = /^([A-Za-z]):([\\/].*)?$/s.exec(path);
  if (!whole) throw pathError('ENOENT', path);
  const entry = driveEntry(driveOf(path));
  const inner = win32.normalize(whole[2] ?? '\\');
  if (!entry || /[<>:"|?*\0]/.test(inner)) throw pathError('ENOENT', path);
  const names = inner.split('\\').filter(Boolean);
  return join(entry.folder, ...names.map((name) => name.replace(CARRIED, restore)));
}

/** Windows doesn't tell capital letters from small ones. */
const comparable = (path: string) => (onWindows ? path.toLowerCase() : path) + sep;

/** The Windows path of a native one; the drive whose folder holds it most closely. */
export function toWindows(path: string): string {
  let best = { letter: 'C', folder: '/' };
  for (const letter of mappedLetters()) {
    const folder = driveEntry(letter)?.folder;
    if (!folder || folder.length <= best.folder.length) continue;
    if (comparable(path).startsWith(comparable(folder))) best = { letter, folder };
  }
  if (onWindows && best.letter === 'C') return path;
  const names = path.slice(best.folder.length).split(sep).filter(Boolean);
  return `${best.letter}:\\${names.map((name) => name.replace(FORBIDDEN, carry)).join('\\')}`;
}
