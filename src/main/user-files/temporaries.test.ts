/*
 * Runs `Temporaries` against a real folder, with single file operations swapped for ones that fail
 * or wait. Each test first makes a deletion fail, so that the path has to wait, then changes the
 * disk as other programs, jobs or pulled drives would, and at last checks which files are left.
 * The class keeps the very `files` object it is given, so two tests mend it midway by assigning to
 * its members.
 */
import { existsSync, linkSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { mapDrive, smallFiles, toNative, toWindows, unmapDrive, windowsFiles } from '@corvel/windows-files';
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
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

const unlink = (_path: string): Promise<void> =>
  Promise.reject(Object.assign(new Error('held'), { code: 'EBUSY' }));

it('deletes at the next start what a program held until the client was killed, and nothing else', async () => {
  const killed = new Temporaries({ ...windowsFiles, unlink });
  const list = { filePath: path('list'), codec };
  killed.keepListIn(list);
  for (const name of ['copy', 'saved to', 'saved to and deleted', 'reused']) {
    writeFileSync(join(folder, `.${name}`), 'plain');
    // A second name makes `nlink` 2 when `drop` notes it. `.reused` keeps 1, the only count at
    // which a changed size or time spares the file.
    if (name !== 'reused') linkSync(join(folder, `.${name}`), join(folder, name));
    await killed.drop(path(`.${name}`));
  }
  rmSync(join(folder, 'copy'));
  writeFileSync(join(folder, 'saved to'), 'more than before');
  writeFileSync(join(folder, 'saved to and deleted'), 'more than before');
  rmSync(join(folder, 'saved to and deleted'));
  // 14 bytes instead of the 5 noted, with `nlink` 1: the next look settles this entry without
  // deleting the file.
  writeFileSync(join(folder, '.reused'), 'of a later job');

  // A start that couldn't read the list leaves it to the next.
  vi.spyOn(smallFiles, 'read').mockImplementationOnce(() => {
    throw new Error('held');
  });
  const blind = new Temporaries({ ...windowsFiles, unlink });
  blind.keepListIn(list);
  // If the failed read didn't leave `list` null, this drop would save a list of one path over that
  // of four.
  await blind.drop(path('.copy'));

  new Temporaries().keepListIn(list);
  await vi.waitFor(() => expect(existsSync(join(folder, 'list'))).toBe(false));
  expect(readdirSync(folder).sort()).toEqual(['.reused', 'saved to']);
});

it('deletes from a drive that was pulled once it is back, though another had its letter meanwhile', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  vi.stubEnv('CVL_DRIVES', join(folder, 'letters'));
  const [own, other] = [join(folder, 'own'), join(folder, 'other')];
  const plug = (stick: string) => mapDrive('E', stick);
  const files = {
    ...windowsFiles,
    unlink,
    /** Each stick is a device of its own. */
    lstat: async (of: string) =>
      Object.assign(await windowsFiles.lstat(of), { dev: Number(toNative(of).startsWith(own)) }),
  };
  const temporaries = new Temporaries(files);
  for (const stick of [own, other]) mkdirSync(stick);
  const look = async () => {
    // 60 seconds is the longest gap, so each step reaches the timer however far the gap has grown.
    // `pause` isn't faked and gives real file operations time to end.
    for (let times = 0; times < 3; times++) {
      await vi.advanceTimersByTimeAsync(60_000);
      await pause(20);
    }
    return readdirSync(own);
  };

  plug(own);
  writeFileSync(join(own, 'held'), 'plain');
  await temporaries.drop('E:\\held');
  files.unlink = windowsFiles.unlink;
  // As each job does before it writes.
  await temporaries.drop('E:\\cut off');
  writeFileSync(join(own, 'cut off'), 'plain');
  plug(other);
  expect(await look()).toEqual(['cut off', 'held']);
  unmapDrive('E');
  // No size or time can be had now, so the entry holds just the `dev` 1 remembered from the drop
  // before the write. `other` answers with 0 and is left alone.
  await temporaries.drop('E:\\cut off');
  expect(await look()).toEqual(['cut off', 'held']);
  plug(other);
  expect(await look()).toEqual(['cut off', 'held']);
  plug(own);
  expect(await look()).toEqual([]);
});

it('leaves a name alone that a job has taken up again while it was being looked at', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  let looked = () => {};
  const files = { ...windowsFiles, unlink };
  const temporaries = new Temporaries(files);
  await temporaries.drop(path('part'));
  files.unlink = windowsFiles.unlink;
  files.lstat = async (of) => {
    // Only the look at the file itself waits. The drive's root still answers, which the second
    // `drop` needs to finish.
    if (of === path('part')) await new Promise<void>((resolve) => (looked = resolve));
    return windowsFiles.lstat(of);
  };
  await vi.advanceTimersByTimeAsync(1000);
  await pause(20);
  await temporaries.drop(path('part'));
  writeFileSync(join(folder, 'part'), 'of a running job');
  // The entry is gone by now, so the look gives up. It had noted no size or link count, as no file
  // was there, and so the stamp wouldn't have spared the new file.
  looked();
  await pause(20);
  expect(readdirSync(folder)).toEqual(['part']);
});
