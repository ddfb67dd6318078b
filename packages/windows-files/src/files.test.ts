/*
 * Exercises file operations on Windows paths whose drive letter stands for an ordinary folder.
 * Each test in the main group gets a fresh temporary folder with its own drive table, and drive M:
 * mapped to a subfolder of it. Paths made with `toWindows` from the outer folder therefore lie on
 * another drive than M:, which the tests on links and renames rely on.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import {
  driveExists,
  driveRoots,
  windowsFiles as files,
  hasLetterTable,
  mapDrive,
  toNative,
  toWindows,
  unmapDrive,
} from '.';

// On `win32` the driver setting decides: unset or a script gives true, a DLL gives false. On
// `linux` even the DLL path gives true.
it.each([
  ['linux', 'C:\\native\\QorUser.dll', true],
  ['win32', undefined, true],
  ['win32', 'C:\\corvel\\dist\\main\\card-driver.js', true],
  ['win32', 'C:\\native\\QorUser.dll', false],
] as const)('on %s with the driver %s, letters can stand for folders: %s', (platform, driver, can) =>
  expect(hasLetterTable({ platform, env: { CVL_QORUSER_DLL: driver } })).toBe(can),
);

/** What only other systems have: rights as a mode, links for everybody, names that Windows forbids. */
const itElsewhere = it.skipIf(process.platform === 'win32');

describe('Windows paths over mapped folders', () => {
  let base: string;
  const tableBefore = process.env.CVL_DRIVES;

  beforeEach(() => {
    base = mkdtempSync(join(tmpdir(), 'drives-'));
    // Set before `mapDrive`, so that the mapping goes into this test's own table.
    process.env.CVL_DRIVES = join(base, 'table');
    mkdirSync(join(base, 'volume'));
    mapDrive('M', join(base, 'volume'), 1000);
  });
  afterEach(() => {
    // Assigning undefined to an environment variable would store the text "undefined", so one that
    // was unset has to be deleted.
    if (tableBefore === undefined) delete process.env.CVL_DRIVES;
    else process.env.CVL_DRIVES = tableBefore;
    rmSync(base, { recursive: true });
  });

  itElsewhere('makes folders that no other user can enter', async () => {
    await files.mkdir('M:\\made\\below');
    await files.writeFileAtomic('M:\\written\\file', 'one');
    for (const folder of ['M:\\made', 'M:\\made\\below', 'M:\\written']) {
      // The mask strips the file type bits and leaves the rights: 0o700 is everything for the
      // owner, nothing for others.
      expect((await files.stat(folder)).mode & 0o777).toBe(0o700);
    }
  });

  it('opens, links, renames and resolves files on a drive of their own', async () => {
    await files.writeFileAtomic('M:\\report.pdf', 'one');
    // Lower-case letter and forward slash name the same drive as `M:\`.
    await files.link('M:\\report.pdf', 'm:/copy.pdf');
    await files.rename('M:\\report.pdf', 'M:\\final.pdf');
    expect(await files.readText('M:\\copy.pdf')).toBe('one');
    expect(await files.readdir('M:\\')).toEqual(['copy.pdf', 'final.pdf']);
    expect(await files.realpath('M:\\final.pdf')).toBe('M:\\final.pdf');
    // Three bytes under two linked names count twice: 1000 - 2 * 3 = 994.
    expect(await files.volumeStats('M:\\final.pdf')).toEqual({ totalBytes: 1000, freeBytes: 994 });
  });

  itElsewhere('tells the free room while files and folders come and go', async () => {
    // Repeated because the overlap of measuring with writing and removing differs from run to run.
    for (let round = 0; round < 20; round++) {
      let isWriting = true;
      const written = files
        .writeFileAtomic('M:\\a\\b\\meta', new Uint8Array(1))
        .then(() => files.remove('M:\\a'))
        .finally(() => {
          // Cleared on failure too, or the loop below would never end.
          isWriting = false;
        });
      while (isWriting) expect((await files.volumeStats('M:\\')).freeBytes).toBeGreaterThan(990);
      await written;
    }
  });

  it('removes what a kill left of atomic writes, but nothing else and none under way', async () => {
    await files.mkdir('M:\\card');
    // Only the first name, with twelve hexadecimal digits, is taken for a leftover; the second
    // merely resembles one and must survive.
    for (const name of ['.w-0123456789ab.tmp', '.w-notes.tmp'])
      await files.writeFile(`M:\\card\\${name}`, '');
    let isWriting = true;
    // 4,194,304 bytes keep the write going while the sweeps run. The 1000 bytes given to
    // `mapDrive` do not stop it.
    const written = files.writeFileAtomic('M:\\card\\meta', new Uint8Array(2 ** 22)).finally(() => {
      isWriting = false;
    });
    while (isWriting) await files.removeAtomicLeftovers('M:\\', 1);
    await written;
    // No drive Q: is mapped, and the sweep must still resolve rather than reject.
    await files.removeAtomicLeftovers('Q:\\gone', 1);
    expect(await files.readdir('M:\\card')).toEqual(['.w-notes.tmp', 'meta']);
  });

  itElsewhere('names the drive where a linked file really lies', async () => {
    writeFileSync(join(base, 'volume', 'inner.txt'), '');
    // The link lies outside the mapped folder and its target inside, so the resolved path must
    // change to drive M:.
    symlinkSync(join(base, 'volume', 'inner.txt'), join(base, 'outer.txt'));
    expect(await files.realpath(toWindows(join(base, 'outer.txt')))).toBe('M:\\inner.txt');
  });

  it('refuses what Windows refuses', async () => {
    await files.writeFile('M:\\a.txt', 'a');
    const outside = toWindows(join(base, 'b.txt'));
    await expect(files.writeFile('M:\\a.txt', '', { flag: 'wx' })).rejects.toMatchObject({ code: 'EEXIST' });
    await expect(files.copyNew('M:\\a.txt', 'M:\\a.txt')).rejects.toMatchObject({ code: 'EEXIST' });
    // Both folders share one temporary folder, yet the rename must fail as one between different
    // drives does.
    await expect(files.rename('M:\\a.txt', outside)).rejects.toMatchObject({ code: 'EXDEV' });
    await expect(files.stat('M:\\what?.txt')).rejects.toMatchObject({ code: 'ENOENT' });
    await expect(files.stat('relative.txt')).rejects.toMatchObject({ code: 'ENOENT' });
    // The error names the path as the caller wrote it, and its message must not reveal the native
    // folder.
    await expect(files.stat('M:\\none.txt')).rejects.toMatchObject({
      code: 'ENOENT',
      path: 'M:\\none.txt',
      message: expect.not.stringContaining(base),
    });
  });

  it('cannot be led out of its folder', () => {
    // Going up stops at the drive's root, so both `..` steps have no effect.
    expect(toNative('M:\\..\\..\\secret')).toBe(join(base, 'volume', 'secret'));
  });

  itElsewhere('carries native names that Windows could not hold', () => {
    const odd = join(base, 'a:b\\c?.txt');
    // After the drive, neither a colon nor a question mark may remain; the next check needs the
    // exact native name back.
    expect(toWindows(odd)).toMatch(/^C:\\[^:?]+$/);
    expect(toNative(toWindows(odd))).toBe(odd);
  });

  it('lists drives as they come and go', async () => {
    // Asks only that these two be among the roots, as the machine may have more.
    expect(driveRoots()).toEqual(expect.arrayContaining(['C:\\', 'M:\\']));
    unmapDrive('M');
    // A drive can be asked for with or without its colon.
    expect([driveExists('M:'), driveExists('C')]).toEqual([false, true]);
    await expect(files.stat('M:\\report.pdf')).rejects.toMatchObject({ code: 'ENOENT' });
  });
});
