import { setTimeout as pause } from 'node:timers/promises';

/** On Windows a scanner or a backup that reads a file keeps it from being renamed or replaced, for a moment. */
const PAUSES_MS = [10, 30, 100, 300, 600];

function isHeld(error: unknown, platform: NodeJS.Platform): boolean {
  const { code } = error as NodeJS.ErrnoException;
  return platform === 'win32' && (code === 'EPERM' || code === 'EBUSY');
}

/** Tries again while another program holds the file. */
export async function onceFree<T>(work: () => Promise<T>, platform = process.platform): Promise<T> {
  for (const ms of PAUSES_MS) {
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
