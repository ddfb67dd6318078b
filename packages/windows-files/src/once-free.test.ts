/*
 * Runs a task that fails a set number of times through both retry functions and checks on which
 * try it ends. Success gives the count of tries and failure a message holding it.
 */
import { expect, it } from 'vitest';
import { onceFree, onceFreeSync } from './once-free';

/** Something that fails so many times, and then gives how often it was tried. */
function failing(code: string, times: number) {
  let tries = 0;
  return () => {
    tries += 1;
    if (tries <= times) throw Object.assign(new Error(`${code} at ${tries}`), { code });
    return tries;
  };
}

it.each([
  ['win32', 'EBUSY', 2, 3],
  ['win32', 'EPERM', 99, 'EPERM at 6'],
  ['win32', 'ENOENT', 1, 'ENOENT at 1'],
  ['linux', 'EPERM', 1, 'EPERM at 1'],
] as const)('on %s, %s for %i times ends as %s', async (platform, code, times, outcome) => {
  // Each variant gets its own counter. Five pauses allow six tries, hence "EPERM at 6".
  const now = failing(code, times);
  const later = failing(code, times);
  for (const work of [
    async () => onceFreeSync(now, platform),
    () => onceFree(async () => later(), 0, platform),
  ])
    expect(await work().catch((error) => error.message)).toBe(outcome);
});

it('gives a scanner as long as the size of the file asks for', async () => {
  // 10,000,000 bytes add one pause of a second to the five, so the seventh try succeeds.
  const work = failing('EBUSY', 6);
  expect(await onceFree(async () => work(), 10_000_000, 'win32')).toBe(7);
});
