/*
 * Runs real `InstanceLock`s against a fresh temporary folder, several within one process, so that
 * they compete over real local sockets. `start` records each lock it makes, and the hook after
 * each test releases those before it deletes the folder.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { InstanceLock } from './instance-lock';

let folder: string;
const locks: InstanceLock[] = [];

beforeEach(() => {
  // Three times 52 characters make a name of 156. `mkdtempSync` makes only the parent.
  folder = join(
    mkdtempSync(join(tmpdir(), 'lock-')),
    'a folder of a length that no socket path could have '.repeat(3),
  );
});
afterEach(() => {
  for (const lock of locks.splice(0)) lock.release();
  rmSync(join(folder, '..'), { recursive: true });
});

function start(heard: string[]): InstanceLock {
  const lock = new InstanceLock((commandLine) => heard.push(commandLine.join(' ')));
  locks.push(lock);
  return lock;
}

it('gives the lock to one process, which hears from the others', async () => {
  const heard: string[] = [];
  expect(await start(heard).take(folder, ['first'])).toBe(true);
  expect(await start(heard).take(folder, ['--graceful-quit'])).toBe(false);
  await vi.waitFor(() => expect(heard).toEqual(['--graceful-quit']));
});

it('lets a second start wait for the end of one that is quitting, and run itself', async () => {
  const heard: string[] = [];
  const quitting = start(heard);
  await quitting.take(folder, []);
  const held: (readonly string[])[] = [];
  quitting.holdSecondStarts((commandLine) => held.push(commandLine));
  const second = start(heard).take(folder, ['second']);
  // Longer than the 50 ms pause in `tellHolder`, so a second start that merely retries would have
  // finished by then.
  const waits = new Promise((done) => setTimeout(done, 200, 'waits'));
  expect(await Promise.race([second, waits])).toBe('waits');
  // Destroys the waiting socket unanswered; the retry finds no listener, so the second start
  // listens itself.
  quitting.release();
  expect([await second, heard, held]).toEqual([true, [], [['second']]]);
});

it.skipIf(process.platform === 'win32')(
  'passes from a killed process to exactly one of those that start at once',
  async () => {
    expect(await start([]).take(folder, [])).toBe(true);
    // This lock was needed only to create the folder, the script's working directory.
    locks.pop()?.release();
    // A socket's file that nobody listens on, as a killed process leaves it.
    const script = `require('net').createServer().listen('lock.7', () => process.kill(process.pid, 'SIGKILL'))`;
    spawnSync(process.execPath, ['-e', script], { cwd: folder });
    expect(readdirSync(folder)).toContain('lock.7');

    const heard: string[] = [];
    const numbers = [...Array(12).keys()];
    // All find 7 as the highest number and get no answer, so they compete for `lock.8`; the losers
    // see it in use, look again and tell its holder.
    const taken = await Promise.all(numbers.map((number) => start(heard).take(folder, [`${number}`])));
    expect(taken.filter((granted) => granted)).toHaveLength(1);
    await vi.waitFor(() => expect(heard).toHaveLength(11));
    expect(readdirSync(folder)).toEqual(['lock.8']);
  },
);

it.skipIf(process.platform === 'win32')(
  'starts beside an old lock that cannot be deleted, in a folder that is then closed to others',
  async () => {
    // `rmSync` without `recursive` fails on a directory, so `lock.3` stays and the holder takes
    // `lock.4`.
    mkdirSync(join(folder, 'lock.3'), { recursive: true, mode: 0o755 });
    expect(await start([]).take(folder, [])).toBe(true);
    expect(await start([]).take(folder, [])).toBe(false);
    expect(statSync(folder).mode & 0o777).toBe(0o700);
  },
);
