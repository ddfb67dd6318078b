/*
 * Checks how putInPlace tells a finished build from a stale one when folders can't be moved. Three
 * stamped folders in a temporary place stand for the new build, the current one and a leftover.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
// @ts-expect-error A plain script, without types.
import { putInPlace } from './build.mjs';

it('never takes an old build that stays in the way for the new one', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'build-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [built, place] = [join(folder, 'new'), join(folder, 'dist')];
  // The last one keeps the old build from being moved away.
  for (const [path, sources] of [
    [built, 'changed'],
    [place, 'old'],
    [`${built}-former`, 'older'],
  ] as const) {
    mkdirSync(path);
    writeFileSync(join(path, '.built-from'), sources);
  }
  const stands = () => readFileSync(join(place, '.built-from'), 'utf8');

  // The leftover folder isn't empty, so moving "old" onto it fails ten times, and the stamp "old"
  // never matches "changed".
  await expect(putInPlace(built, place, 'changed')).rejects.toThrow();
  // The move fails again, but now the stamp matches, which counts as done; the leftover is
  // deleted, clearing the way for the last call.
  await putInPlace(built, place, 'old');
  expect(stands()).toBe('old');
  await putInPlace(built, place, 'changed');
  expect(stands()).toBe('changed');
});
