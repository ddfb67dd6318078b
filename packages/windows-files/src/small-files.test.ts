import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it, vi } from 'vitest';
import { smallFiles, toWindows } from '.';

const drive = vi.hoisted(() => ({ answer: '' }));
vi.mock('node:fs', async (original) => ({
  ...(await original<typeof import('node:fs')>()),
  fsyncSync: () => {
    if (drive.answer) throw Object.assign(new Error(drive.answer), { code: drive.answer });
  },
}));

const folder = mkdtempSync(join(tmpdir(), 'small-files-'));
const path = toWindows(join(folder, 'state'));
afterAll(() => rmSync(folder, { recursive: true }));

it.each([
  ['loses nothing when the drive could not keep the new state', 'EIO', 'old'],
  ['does without flushing on a drive that cannot', 'EINVAL', 'new'],
])('%s', (_case, answer, left) => {
  drive.answer = '';
  smallFiles.replace(path, 'old');
  drive.answer = answer;
  const replace = () => smallFiles.replace(path, 'new');
  if (left === 'old') expect(replace).toThrow(answer);
  else replace();
  expect(smallFiles.read(path)?.toString()).toBe(left);
});
