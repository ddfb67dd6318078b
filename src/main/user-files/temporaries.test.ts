import { existsSync, linkSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { toWindows, windowsFiles } from '@corvel/windows-files';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { Temporaries } from './temporaries';

let folder: string;
const path = (name: string) => toWindows(join(folder, name));
const codec = {
  isAvailable: () => true,
  encrypt: (text: string) => Buffer.from(text).reverse(),
  decrypt: (bytes: Uint8Array) => Buffer.from(bytes).reverse().toString(),
};

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvel-temporaries-'));
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
});
afterEach(() => rmSync(folder, { recursive: true }));

it('deletes at the next start what a program held until the client was killed, and nothing else', async () => {
  const unlink = () => Promise.reject(Object.assign(new Error('held'), { code: 'EBUSY' }));
  const killed = new Temporaries({ ...windowsFiles, unlink });
  const list = { filePath: path('list'), codec };
  killed.keepListIn(list);
  for (const name of ['copy', 'saved to', 'reused']) {
    writeFileSync(join(folder, `.${name}`), 'plain');
    if (name !== 'reused') linkSync(join(folder, `.${name}`), join(folder, name));
    await killed.drop(path(`.${name}`));
  }
  rmSync(join(folder, 'copy'));
  writeFileSync(join(folder, 'saved to'), 'more than before');
  writeFileSync(join(folder, '.reused'), 'of a later job');

  new Temporaries().keepListIn(list);
  await vi.waitFor(() => expect(existsSync(join(folder, 'list'))).toBe(false));
  expect(readdirSync(folder).sort()).toEqual(['.reused', 'saved to']);
});
