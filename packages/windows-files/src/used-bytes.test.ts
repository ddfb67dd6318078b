import { mkdirSync, mkdtempSync, renameSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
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

it('counts a drive the more seldom, the longer that takes', () => {
  const folder = mkdtempSync(join(tmpdir(), 'used-'));
  const { platform } = process;
  // Where each count looks at every file.
  Object.defineProperty(process, 'platform', { value: 'win32' });
  const clock = vi.spyOn(performance, 'now');
  onTestFinished(() => {
    clock.mockRestore();
    Object.defineProperty(process, 'platform', { value: platform });
    rmSync(folder, { recursive: true });
  });
  writeFileSync(join(folder, 'a'), '1');
  clock.mockReturnValueOnce(0).mockReturnValueOnce(1000);
  const counts = [usedBytesOf('M', folder)];
  writeFileSync(join(folder, 'b'), '23');
  for (const ms of [1001, 20_999, 21_001]) {
    clock.mockReturnValue(ms);
    counts.push(usedBytesOf('M', folder));
  }
  expect(counts).toEqual([1, 1, 1, 3]);
});
