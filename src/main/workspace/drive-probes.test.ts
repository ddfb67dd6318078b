/*
 * Runs the drive probes against a made-up drive that answers from a list of codes and merely adds
 * up the pauses, so no test really waits. Checking the total wait along with the answer also pins
 * how often a probe looks.
 */
import { expect, it } from 'vitest';
import {
  classifyMountedVolume,
  type ProbeDeps,
  probeDriveReadable,
  readTotalBytes,
  verifyDriveInaccessible,
} from './drive-probes';

/** A drive that answers each look with the next code, the last one for good; "ok" for none. */
function driveAnswering(codes: readonly string[], rootExists: boolean) {
  const drive = { looks: 0, waitedMs: 0 };
  const look = () => {
    // With ['EIO', 'ok'] the first look fails and every later one succeeds.
    const code = codes[Math.min(drive.looks++, codes.length - 1)];
    if (code !== 'ok') throw Object.assign(new Error(), { code });
    return [] as never;
  };
  const deps: ProbeDeps = {
    files: { existsSync: () => rootExists, readdirSync: look, statfsSync: look },
    log: () => undefined,
    pause: async (ms) => {
      drive.waitedMs += ms;
    },
  };
  return { drive, deps };
}

it('tells the size of a drive without a look at its files', () => {
  const volume = {
    type: 0,
    bsize: 2,
    blocks: 9,
    // Asking for free space fails the test; the size must come from 9 blocks of 2 bytes, which is
    // 18.
    get bavail(): number {
      throw new Error('counted');
    },
  };
  expect(readTotalBytes('M:', { statfsSync: () => volume })).toBe(18);
});

const probes = { probeDriveReadable, classifyMountedVolume, verifyDriveInaccessible };

// The last column is the time waited. A drive that never appears costs ten pauses of 300 ms, and
// one that stays readable costs two of 200 ms between three looks.
it.each([
  ['probeDriveReadable', ['ENOENT', 'ENOENT', 'ok'], false, true, 600],
  ['probeDriveReadable', ['ENOENT'], true, true, 0],
  ['probeDriveReadable', ['EACCES'], true, false, 0],
  ['probeDriveReadable', ['ENOENT'], false, false, 3000],
  ['classifyMountedVolume', ['EIO', 'ok'], true, 'readable', 300],
  ['classifyMountedVolume', ['EIO', 'ENOENT'], false, 'raw', 600],
  ['classifyMountedVolume', ['ENOENT'], true, 'raw', 600],
  ['classifyMountedVolume', ['ENOENT'], false, 'not-surfaced', 600],
  ['verifyDriveInaccessible', ['ok', 'ENOENT'], false, true, 200],
  ['verifyDriveInaccessible', ['ok'], true, false, 400],
] as const)('%s of %j, root there %s: %s after %i ms', async (probe, codes, rootExists, answer, waitedMs) => {
  const { drive, deps } = driveAnswering(codes, rootExists);
  expect([await probes[probe]('M', deps), drive.waitedMs]).toEqual([answer, waitedMs]);
});
