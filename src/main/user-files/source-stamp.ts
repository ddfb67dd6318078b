import { windowsFiles } from '@corvel/windows-files';

/** By which a file is known to be the same as before. */
export interface SourceStamp {
  size: number;
  mtimeMs: number;
}

/** null unless it is a regular file that can be looked at. */
export async function stampOf(path: string): Promise<SourceStamp | null> {
  const stats = await windowsFiles.stat(path).catch(() => null);
  return stats?.isFile() ? { size: stats.size, mtimeMs: stats.mtimeMs } : null;
}

/** A volume that was closed and opened again may give its times back less exactly. */
export function isSameStamp(a: SourceStamp, b: SourceStamp): boolean {
  return a.size === b.size && Math.abs(a.mtimeMs - b.mtimeMs) < 1;
}
