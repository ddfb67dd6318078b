import { mkdirSync, mkdtempSync, renameSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { usedBytesOf } from './used-bytes';

it('follows what is written, moved and removed below a folder', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'used-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const at = (path: string) => join(folder, path);
  const comesTo = (bytes: number) =>
    expect.poll(() => usedBytesOf('M', folder), { timeout: 4000 }).toBe(bytes);

  mkdirSync(at('a/b'), { recursive: true });
  writeFileSync(at('a/b/one'), '123');
  writeFileSync(at('sparse'), '');
  // Windows would keep room for it all.
  if (process.platform !== 'win32') truncateSync(at('sparse'), 1024 ** 3);
  expect(usedBytesOf('M', folder)).toBe(3);

  writeFileSync(at('a/b/one'), '12345');
  await comesTo(5);
  renameSync(at('a'), at('c'));
  writeFileSync(at('c/b/two'), '12');
  await comesTo(7);
  writeFileSync(at('c/b/two'), '1');
  await comesTo(6);
  rmSync(at('c'), { recursive: true });
  await comesTo(0);
  expect(() => usedBytesOf('M', at('sparse'))).toThrow('ENOTDIR');
});

it('counts a drive that has no watch seldom, the longer that takes', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'used-'));
  const { platform } = process;
  Object.defineProperty(process, 'platform', { value: 'win32' });
  onTestFinished(() => {
    Object.defineProperty(process, 'platform', { value: platform });
    rmSync(folder, { recursive: true });
  });
  for (let file = 0; file < 2000; file++) writeFileSync(join(folder, `${file}`), '1');
  const msOf = (questions: number) => {
    const begun = performance.now();
    for (let question = 0; question < questions; question++) usedBytesOf('M', folder);
    return performance.now() - begun;
  };
  const once = msOf(1);
  expect(msOf(100)).toBeLessThan(10 * once);
  writeFileSync(join(folder, 'more'), '23');
  await expect.poll(() => usedBytesOf('M', folder), { timeout: 40 * once + 1000 }).toBe(2002);
});
