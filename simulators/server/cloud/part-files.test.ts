import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { PART_SIZE, PartFiles } from './part-files';

const SIZE = PART_SIZE + 5000;

const disk = vi.hoisted(() => ({ freeBytes: Infinity }));
vi.mock('node:fs/promises', async (original) => ({
  ...(await original<typeof import('node:fs/promises')>()),
  statfs: async () => ({ bavail: disk.freeBytes, bsize: 1 }),
}));

let folder: string;
let parts: PartFiles;
beforeEach(() => {
  disk.freeBytes = Infinity;
  folder = mkdtempSync(join(tmpdir(), 'parts-'));
  parts = new PartFiles({ folder, flushed: async () => undefined });
});
afterEach(() => rmSync(folder, { recursive: true }));

it.each([
  ['is short', (part: Buffer) => part.subarray(0, 4096)],
  ['is empty', () => Buffer.alloc(0)],
  ['ends in zeros', (part: Buffer) => part.fill(0, 4096)],
])('takes a part again that a power cut has spoiled: it %s', async (_case, spoiled) => {
  const object = randomBytes(SIZE);
  const [first, second] = [object.subarray(0, PART_SIZE), object.subarray(PART_SIZE)];
  await parts.keep('upload', 1, first);
  await parts.keep('upload', 2, second);
  expect(parts.received('upload', SIZE)).toEqual([1, 2]);
  for (const [n, part] of [first, second].entries()) {
    writeFileSync(parts.pathOf('upload', n + 1), spoiled(Buffer.from(part)));
  }
  expect(parts.received('upload', SIZE)).toEqual([]);
  await Promise.all([parts.keep('upload', 1, first), parts.keep('upload', 1, first)]);
  await parts.keep('upload', 2, second);
  expect(parts.received('upload', SIZE)).toEqual([1, 2]);
  expect(object.equals(parts.read('upload', 0, SIZE))).toBe(true);
});

it('leaves room on the disk for the records, without which no file could be deleted', async () => {
  disk.freeBytes = 2 * PART_SIZE;
  await expect(parts.keep('upload', 1, randomBytes(PART_SIZE))).rejects.toMatchObject({ code: 'ENOSPC' });
  expect(parts.received('upload', PART_SIZE)).toEqual([]);
});
