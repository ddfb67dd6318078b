/*
 * Checks on a real folder that a finished file gets its name without another being overwritten.
 * Single operations of `windowsFiles` are replaced by failing ones, and the error code of `link`
 * decides which way `placeExclusive` goes: a copy for `EXDEV`, a claimed name and a rename for the
 * other codes used here. The last two tests look at `exists` and `siblingTemp` alone.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { toWindows, windowsFiles } from '@corvel/windows-files';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { exists, placeExclusive, siblingTemp } from './vault-fs';

let folder: string;
const path = (name: string) => toWindows(join(folder, name));
const held = () => readdirSync(folder).map((name) => `${name}: ${readFileSync(join(folder, name))}`);
const failing = (code: string) => () => Promise.reject(Object.assign(new Error(code), { code }));

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvel-fs-'));
  writeFileSync(join(folder, 'tmp'), 'new');
});
afterEach(() => rmSync(folder, { recursive: true }));

describe.each([
  ['with hard links', windowsFiles, true],
  ['without hard links', { ...windowsFiles, link: failing('EPERM') }, true],
  ['across volumes', { ...windowsFiles, link: failing('EXDEV') }, false],
])('placing a file %s', (_volume, files, isSameFile) => {
  it('gives it the name, and copies only where it must', async () => {
    const { ino } = statSync(join(folder, 'tmp'));
    expect(await placeExclusive(path('tmp'), path('target'), undefined, files)).toBe(true);
    expect(held()).toEqual(['target: new']);
    // Linking and renaming keep the inode, while a copy gets a new one. The temporary file still
    // exists while it is copied, so its number can't be given out again.
    expect(statSync(join(folder, 'target')).ino === ino).toBe(isSameFile);
  });

  it('leaves a file that has the name alone', async () => {
    writeFileSync(join(folder, 'target'), 'old');
    // Without hard links the exclusive write fails before the `try` whose cleanup removes the
    // target, so `old` isn't deleted like a placeholder.
    expect(await placeExclusive(path('tmp'), path('target'), undefined, files)).toBe(false);
    expect(held()).toEqual(['target: old', 'tmp: new']);
  });
});

it('waits without hard links for a program that reads the fresh file, and claims no name meanwhile', async () => {
  const seen: string[][] = [];
  const rename = async (from: string, to: string) => {
    seen.push(readdirSync(folder));
    // Calls one and two fail; the third, still from `tmp` to `tmp`, succeeds. Only then is the
    // empty target created, so the fourth call, the real rename, sees both names.
    if (seen.length < 3) await failing('EBUSY')();
    await windowsFiles.rename(from, to);
  };
  const files = { ...windowsFiles, link: failing('EISDIR'), rename };
  expect(await placeExclusive(path('tmp'), path('target'), undefined, files)).toBe(true);
  expect([held(), seen]).toEqual([['target: new'], [['tmp'], ['tmp'], ['tmp'], ['target', 'tmp']]]);
});

it('leaves no empty file under the name when renaming fails', async () => {
  // Renaming to the same name only tests whether the file is held. It must pass here, or the
  // target would never be claimed and there would be nothing to clean up.
  const rename = (from: string, to: string) => (from === to ? Promise.resolve() : failing('EIO')());
  const files = { ...windowsFiles, link: failing('EPERM'), rename };
  await expect(placeExclusive(path('tmp'), path('target'), undefined, files)).rejects.toThrow('EIO');
  expect(held()).toEqual(['tmp: new']);
});

// On Windows such a name can't be, and so there is no such file.
it.skipIf(process.platform === 'win32')('says that a file is absent only when it knows', async () => {
  expect([await exists(path('tmp')), await exists(path('none'))]).toEqual([true, false]);
  await expect(exists(path('n'.repeat(5000)))).rejects.toThrow();
});

it('finds the temporary name of a job again, and gives no two jobs the same', () => {
  const of = (job?: string) => siblingTemp('C:\\out\\a.pdf', 'cvl-copy', job);
  expect(of('1')).toMatch(/^C:\\out\\\.cvl-copy-[0-9a-f]{12}\.tmp$/);
  // Five calls give four names: one shared by both calls for job 1, one for job 2 and two random
  // ones.
  expect(new Set([of('1'), of('1'), of('2'), of(), of()]).size).toBe(4);
});
