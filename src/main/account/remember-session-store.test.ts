/*
 * Checks RememberSessionStore on top of a real PersistentSessionStore with files in a temporary
 * folder. A restart is played by building a second store on the same file, with the clock passed
 * in as a function. The last test works on the disk store alone, with a file removal that can be
 * made to fail. Each test gets its own folder, which is deleted afterwards.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type AccountSession, PersistentSessionStore, REMEMBER_MAX_AGE_MS } from '@corvel/account-host';
import { smallFiles, toWindows } from '@corvel/windows-files';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { RememberSessionStore } from './remember-session-store';

const DAY = 24 * 3600 * 1000;
/**
 * Leaves the text as it is, so a test can write a session file as plain JSON and have it read
 * back.
 */
const codec = {
  isAvailable: () => true,
  encrypt: (text: string) => Buffer.from(text),
  decrypt: (bytes: Uint8Array) => Buffer.from(bytes).toString(),
};

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'session-'));
  file = join(folder, 'session.enc');
});
afterEach(() => rmSync(folder, { recursive: true }));

/** What a program started at that time finds. */
const startedAt = (now: () => number, protects = true) =>
  new RememberSessionStore(
    new PersistentSessionStore({
      filePath: toWindows(file),
      codec: { ...codec, isAvailable: () => protects },
    }),
    now,
  );

/**
 * Only the fields that matter here are filled in, hence the cast. issuedAt is unknown so that it
 * can take other values than a number.
 */
const sessionOf = (issuedAt: unknown): AccountSession =>
  ({ authToken: 't', accountDeviceSession: { accountDeviceId: 'd', issuedAt } }) as AccountSession;

it.each<
  [string, { remember: boolean; age: number }, { restored: boolean; onDisk: boolean; expired: boolean }]
>([
  [
    'remembered, six days old',
    { remember: true, age: 6 * DAY },
    { restored: true, onDisk: true, expired: false },
  ],
  [
    'remembered, a moment left',
    { remember: true, age: 7 * DAY - 1 },
    { restored: true, onDisk: true, expired: false },
  ],
  [
    'remembered, seven days old',
    { remember: true, age: 7 * DAY },
    { restored: false, onDisk: false, expired: true },
  ],
  ['not remembered', { remember: false, age: 0 }, { restored: false, onDisk: false, expired: false }],
])('at the next start: %s', (_case, { remember, age }, { restored, onDisk, expired }) => {
  // An older remembered session lies there already.
  const before = startedAt(() => 0);
  // The first session is always written to disk. The second then either replaces it or, when not
  // remembered, must remove it.
  before.setRemember(true);
  before.persist(sessionOf(0));
  before.setRemember(remember);
  before.persist(sessionOf(1000));
  expect(existsSync(file)).toBe(remember);

  // The second session was issued at 1000, so this clock makes it exactly age old. At 7 * DAY - 1
  // it is restored, at 7 * DAY it is not.
  const after = startedAt(() => 1000 + age);
  expect(after.load() !== null).toBe(restored);
  expect(after.remembering()).toBe(restored);
  // Building the store is enough to remove an expired file, as the constructor reads and clears
  // it.
  expect(existsSync(file)).toBe(onDisk);
  expect(after.expired()).toBe(expired);
});

it.each([true, false])(
  'ends a session that passes its seven days while the program runs (remembered: %s)',
  (remember) => {
    let now = 0;
    const store = startedAt(() => now);
    let dropped = 0;
    store.onDropped(() => dropped++);
    store.setRemember(remember);
    store.persist(sessionOf(0));
    // One millisecond before the limit the session still loads; the increment below takes it to
    // the limit, where it ends.
    now = REMEMBER_MAX_AGE_MS - 1;
    expect(store.load()).not.toBeNull();
    now++;
    // Evaluated from left to right: the first load drops the session and calls the listener, the
    // second finds nothing and stays silent, so the count is 1.
    expect([store.load(), store.load(), dropped]).toEqual([null, null, 1]);
    // A session that was not remembered ends just the same, but is not reported as expired.
    expect(store.expired()).toBe(remember);
    expect(existsSync(file)).toBe(false);
  },
);

it('never reads half a file, and writes nothing where nothing can be protected', () => {
  // Stands for a write that was cut off before the file got its final name. It must be neither
  // restored nor left behind.
  writeFileSync(`${file}.tmp`, JSON.stringify(sessionOf(0)));
  expect(startedAt(() => 0).load()).toBeNull();
  expect(existsSync(`${file}.tmp`)).toBe(false);

  // Without protection the session lives in memory only, even though the user asked to be
  // remembered.
  const open = startedAt(() => 0, false);
  open.setRemember(true);
  open.persist(sessionOf(0));
  expect(open.load()).not.toBeNull();
  expect(existsSync(file)).toBe(false);
});

it.each<[string, (store: RememberSessionStore) => void]>([
  ['signing out', (store) => store.clear()],
  ['another sign-in', (store) => store.persist({ ...sessionOf(0), authToken: 'other' })],
])('leaves no earlier session after %s in a run without protected storage', (_case, act) => {
  // The file comes from an earlier run that could protect it. In the second case the new session
  // cannot be written, and the old file still has to go, or the next start would restore the wrong
  // account.
  writeFileSync(file, JSON.stringify(sessionOf(0)));
  const store = startedAt(() => 0, false);
  store.setRemember(true);
  act(store);
  expect(existsSync(file)).toBe(false);
});

it('empties a file that cannot be removed, and removes it at the end unless a new session is in it', () => {
  let isHeld = true;
  // Fails as the removal of a file held by another program does, until isHeld is false.
  const remove = (path: string) => {
    if (isHeld) throw new Error('EBUSY');
    smallFiles.remove(path);
  };
  const disk = new PersistentSessionStore({
    filePath: toWindows(file),
    codec,
    files: { ...smallFiles, remove },
  });
  // The removal fails only inside clear. Afterwards the file is free again, so that retryRemoval
  // can succeed.
  const signOutWhileHeld = () => {
    disk.persist(sessionOf(0));
    isHeld = true;
    disk.clear();
    isHeld = false;
  };
  signOutWhileHeld();
  // The file is still there, but a new start finds no session in it.
  expect([existsSync(file), startedAt(() => 0).load()]).toEqual([true, null]);
  disk.retryRemoval();
  expect(existsSync(file)).toBe(false);

  signOutWhileHeld();
  // A session saved after the failed removal cancels the pending one: the retry must leave this
  // file, or it would sign the user out.
  disk.persist(sessionOf(0));
  disk.retryRemoval();
  expect(startedAt(() => 0).load()).not.toBeNull();
});
