import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, sep, win32 } from 'node:path';

/**
 * The client thinks in Windows paths. On Windows they are the system's own; elsewhere "C:" is the machine's
 * file system and every other letter is a folder, entered in a table of small files that the main process and
 * the card host process both read.
 */
const onWindows = process.platform === 'win32';

/** How folders are made: with those above them, and for this user alone. */
export const OWN_FOLDERS = { recursive: true, mode: 0o700 } as const;

interface DriveEntry {
  /** Native folder behind the letter. */
  folder: string;
  /** Size of the volume; without it the folder's own volume answers. */
  totalBytes?: number;
}

function tableFolder(): string {
  return process.env.CVL_DRIVES || join(homedir(), '.local', 'share', 'corvel', 'drives');
}

function entryFile(letter: string): string {
  return join(tableFolder(), `${letter}.json`);
}

export function driveEntry(letter: string): DriveEntry | null {
  if (letter === 'C') return { folder: '/' };
  try {
    return JSON.parse(readFileSync(entryFile(letter), 'utf8')) as DriveEntry;
  } catch {
    return null;
  }
}

function mappedLetters(): string[] {
  try {
    return readdirSync(tableFolder())
      .filter((name) => /^[A-Z]\.json$/.test(name))
      .map((name) => name.charAt(0));
  } catch {
    return [];
  }
}

/** Puts a folder behind a drive letter. Not on Windows, where volumes are mounted by their drivers. */
export function mapDrive(letter: string, folder: string, totalBytes?: number): void {
  if (onWindows || !/^[A-BD-Z]$/.test(letter)) throw new Error(`drive ${letter} cannot be mapped`);
  mkdirSync(tableFolder(), OWN_FOLDERS);
  const entry: DriveEntry = totalBytes === undefined ? { folder } : { folder, totalBytes };
  const temporary = `${entryFile(letter)}.${process.pid}.tmp`;
  writeFileSync(temporary, JSON.stringify(entry));
  renameSync(temporary, entryFile(letter));
}

export function unmapDrive(letter: string): void {
  if (!onWindows && /^[A-BD-Z]$/.test(letter)) rmSync(entryFile(letter), { force: true });
}

/** Roots of the drives that exist now, as "M:\". */
export function driveRoots(): string[] {
  const letters = onWindows
    ? 'ABCDEFGHIJKLMNOPQRSTUVWXYZ'.split('').filter(driveExists)
    : ['C', ...mappedLetters().filter(driveExists)].sort();
  return letters.map((letter) => `${letter}:\\`);
}

/** Takes the letter with or without ":" and "\". */
export function driveExists(drive: string): boolean {
  const letter = drive.charAt(0).toUpperCase();
  const folder = onWindows ? `${letter}:\\` : driveEntry(letter)?.folder;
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
  if (onWindows) return path;
  const whole = /^([A-Za-z]):([\\/].*)?$/s.exec(path);
  if (!whole) throw pathError('ENOENT', path);
  const entry = driveEntry(driveOf(path));
  const inner = win32.normalize(whole[2] ?? '\\');
  if (!entry || /[<>:"|?*\0]/.test(inner)) throw pathError('ENOENT', path);
  const names = inner.split('\\').filter(Boolean);
  return join(entry.folder, ...names.map((name) => name.replace(CARRIED, restore)));
}

/** The Windows path of a native one; the drive whose folder holds it most closely. */
export function toWindows(path: string): string {
  if (onWindows) return path;
  let best = { letter: 'C', folder: '/' };
  for (const letter of mappedLetters()) {
    const folder = driveEntry(letter)?.folder;
    if (!folder || folder.length <= best.folder.length) continue;
    if (path === folder || path.startsWith(folder + sep)) best = { letter, folder };
  }
  const names = path.slice(best.folder.length).split(sep).filter(Boolean);
  return `${best.letter}:\\${names.map((name) => name.replace(FORBIDDEN, carry)).join('\\')}`;
}
