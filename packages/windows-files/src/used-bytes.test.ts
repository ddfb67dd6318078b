import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { usedBytes, usedBytesSync } from './used-bytes';

it('counts what lies below a folder, and lets others work meanwhile', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'used-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const at = (path: string) => join(folder, path);
  writeFileSync(at('sparse'), '');
  // Windows would keep room for it all.
  if (process.platform !== 'win32') truncateSync(at('sparse'), 1024 ** 3);
  for (let file = 0; file < 5000; file++) {
    if (file % 100 === 0) mkdirSync(at(`a/${file / 100}`), { recursive: true });
    writeFileSync(at(`a/${Math.floor(file / 100)}/${file}`), '123');
  }
  let turns = 0;
  const timer = setInterval(() => (turns += 1));
  expect(await usedBytes(folder)).toBe(15_000);
  clearInterval(timer);
  expect(turns).toBeGreaterThan(1);
  expect(usedBytesSync(folder)).toBe(15_000);
  await expect(usedBytes(at('sparse'))).rejects.toThrow('ENOTDIR');
});
