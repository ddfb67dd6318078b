/*
 * Builds a small tree of real files and checks that both ways of counting agree on its size, and
 * that the asynchronous one lets the event loop run in between.
 */
import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { usedBytes, usedBytesSync } from './used-bytes';

it('counts what lies below a folder, and gives others their turn meanwhile', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'used-'));
  // Each file seems to take 1 ms.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => clock.mock.calls.length);
  onTestFinished(() => {
    clock.mockRestore();
    rmSync(folder, { recursive: true });
  });
  const at = (path: string) => join(folder, path);
  writeFileSync(at('sparse'), '');
  // Windows would keep room for it all.
  if (process.platform !== 'win32') truncateSync(at('sparse'), 1024 ** 3);
  mkdirSync(at('a/b'), { recursive: true });
  for (let file = 0; file < 100; file++) writeFileSync(at(`a/b/${file}`), '123');

  // Counts rounds of the event loop; `next` holds the latest one, so that it can be cancelled.
  let turns = 0;
  const count = () => {
    turns += 1;
    next = setImmediate(count);
  };
  let next = setImmediate(count);
  expect(await usedBytes(folder)).toBe(300);
  clearImmediate(next);
  expect(turns).toBeGreaterThan(100);

  expect(usedBytesSync(folder)).toBe(300);
  // Only a failure to list the top folder gets out; below it, errors count as files that have
  // gone.
  await expect(usedBytes(at('sparse'))).rejects.toThrow('ENOTDIR');
});
