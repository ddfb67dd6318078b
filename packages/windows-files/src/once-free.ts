import { setTimeout as pause } from 'node:timers/promises';

/** On Windows a scanner or a backup that reads a file keeps it from being renamed or replaced, for a moment. */
const PAUSES_MS = [10, 30, 100, 300, 600];
const SLOWEST_SCAN_BYTES_PER_MS = 10_000;

/** How long such a program may take for so many bytes. */
export function longestScanMs(bytes: number): number {
  return bytes / SLOWEST_SCAN_BYTES_PER_MS;
}

function isHeld(error: unknown, platform: NodeJS.Platform): boolean {
  const { code } = error as NodeJS.ErrnoException;
  return platform === 'win32' && (code === 'EPERM' || code === 'EBUSY');
}

/** Tries again while another program holds the file: for a second, and longer where that has many `bytes` to read. */
export async function onceFree<T>(
  work: () => Promise<T>,
  bytes = 0,
  platform = process.platform,
): Promise<T> {
  const more = Array.from({ length: longestScanMs(bytes) / 1000 }, () => 1000);
  for (const ms of [...PAUSES_MS, ...more]) {
    try {
      return await work();
    } catch (error) {
      if (!isHeld(error, platform)) throw error;
      await pause(ms);
    }
  }
  return work();
}

/** The same while nothing else runs. */
export function onceFreeSync<T>(work: () => T, platform = process.platform): T {
  for (const ms of PAUSES_MS) {
    try {
      return work();
    } catch (error) {
      if (!isHeld(error, platform)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
    }
  }
  return work();
}
