import { lstatSync, readdirSync, type Stats } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as othersTurn, setTimeout as pause } from 'node:timers/promises';

/** So long it counts, and then as long it leaves to others. */
const STEP_MS = 10;

/** What a file takes of its disk: a sparse one less than its length. A tiny one may need no block of its own. */
const bytesOnDisk = ({ size, blocks }: Stats): number => (size < 1024 ? size : Math.min(size, blocks * 512));

/** Of each file below the folder. What has gone since it was listed, as a temporary file does, takes no room. */
function* sizesBelow(folder: string): Generator<number> {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    try {
      if (entry.isDirectory()) yield* sizesBelow(path);
      else yield bytesOnDisk(lstatSync(path));
    } catch {
      // Gone.
    }
  }
}

export function usedBytesSync(folder: string): number {
  let sum = 0;
  for (const bytes of sizesBelow(folder)) sum += bytes;
  return sum;
}

/** Takes seconds below a folder with many files, but nobody has to stand still for it. */
export async function usedBytes(folder: string): Promise<number> {
  await othersTurn();
  let sum = 0;
  let begun = performance.now();
  for (const bytes of sizesBelow(folder)) {
    sum += bytes;
    if (performance.now() - begun < STEP_MS) continue;
    await pause(STEP_MS);
    begun = performance.now();
  }
  return sum;
}
