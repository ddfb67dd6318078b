/** The file operations on which nothing may be lost or overwritten. Only "not found" is ever absorbed. */
import { createHash, randomBytes } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { longestScanMs, windowsFiles, windowsPath } from '@corvel/windows-files';
import { errorCode, ifExists, isHeldBack } from './file-errors';
import { dropTemporary } from './temporaries';

/** Beside the time that the scan itself takes. */
const LONGEST_HOLD_MS = 60_000;

/** Fails where the disk can't tell, unlike `windowsFiles.exists`. A link that leads nowhere is there. */
export async function exists(path: string): Promise<boolean> {
  return (await ifExists(windowsFiles.lstat(path), null)) !== null;
}

export function unlinkIfExists(path: string): Promise<void> {
  return ifExists(windowsFiles.unlink(path), undefined);
}

export function listDir(dir: string): Promise<string[]> {
  return ifExists(windowsFiles.readdir(dir), []);
}

/**
 * A temporary name beside `path`; creates nothing. With an `owner`, such as a job's id, it is the same each time, so
 * that what an interrupted run has left can be found again.
 */
export function siblingTemp(path: string, tag: string, owner?: string): string {
  const bytes =
    owner === undefined ? randomBytes(6) : createHash('sha256').update(`${owner}|${path}`).digest();
  return windowsPath.join(windowsPath.dirname(path), `.${tag}-${bytes.toString('hex', 0, 6)}.tmp`);
}

type PlacingFiles = Pick<
  typeof windowsFiles,
  'link' | 'copyNew' | 'writeFile' | 'rename' | 'stat' | 'flushFolder'
>;

/**
 * Gives a finished file its final name for good, unless that is taken: then the answer is false, and `tmp` stays. Once the
 * target stands this has succeeded, though another program may keep the old name from going at once. It can wait for such a
 * program first, so nothing may wait for it; it fails as soon as `shouldStop` then says yes.
 */
export async function placeExclusive(
  tmp: string,
  target: string,
  shouldStop: () => boolean = () => false,
  files: PlacingFiles = windowsFiles,
): Promise<boolean> {
  try {
    await files.link(tmp, target).catch((error) => {
      if (errorCode(error) === 'EEXIST') throw error;
      return errorCode(error) === 'EXDEV'
        ? files.copyNew(tmp, target)
        : claimAndRename(tmp, target, shouldStop, files);
    });
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false;
    throw error;
  }
  await dropTemporary(tmp);
  // Not every volume can; the file is whole all the same.
  await files.flushFolder(windowsPath.dirname(target)).catch(() => undefined);
  return true;
}

/** For volumes without hard links, such as most USB sticks. */
async function claimAndRename(
  tmp: string,
  target: string,
  shouldStop: () => boolean,
  files: PlacingFiles,
): Promise<void> {
  await onceReleased(tmp, shouldStop, files);
  await files.writeFile(target, '', { flag: 'wx' });
  try {
    await files.rename(tmp, target);
  } catch (error) {
    await unlinkIfExists(target).catch(() => undefined);
    throw error;
  }
}

/**
 * Waits for a scanner that reads a fresh file: Windows refuses to rename one that is open, even to its own name. That can
 * take minutes, so nothing may wait for it. It fails as soon as `shouldStop` then says yes, and leaves the file alone. One
 * that isn't there is free.
 */
export async function onceReleased(
  path: string,
  shouldStop: () => boolean,
  { rename, stat }: Pick<PlacingFiles, 'rename' | 'stat'> = windowsFiles,
): Promise<void> {
  const stats = await ifExists(stat(path), null);
  if (!stats) return;
  const longestMs = LONGEST_HOLD_MS + longestScanMs(stats.size);
  for (const deadlineMs = Date.now() + longestMs; ; await pause(100)) {
    try {
      return await rename(path, path);
    } catch (error) {
      if (!isHeldBack(error, path) || Date.now() > deadlineMs || shouldStop()) throw error;
    }
  }
}
