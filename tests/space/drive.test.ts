/*
 * Tests the encrypted drive through a whole client: when it opens, what closes it, and what is
 * said of it meanwhile. All tests share one client and one file in the drive, and run in order;
 * those that close the drive open it again and compare the file. Faults set on the simulated card
 * make the driver refuse, dawdle or fall silent at a chosen call. Results are read from the status
 * events, the drive letters, the client's log and the log of card calls. The last test leaves the
 * client stopped.
 */
import { randomBytes } from 'node:crypto';
import { closeSync, mkdirSync, openSync, readdirSync, readFileSync, readSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { SpaceStatus } from '#shared/space';
import { ask, openDrive, PIN, signIn, spaceStatusIs, startInService, verifyPin } from '../client/in-service';
import { pressButton } from '../client/keyboard';
import type { Client } from '../client/start-client';

const COMM_FAIL = 17;
const DEVICE_ERROR = 18;
const SOON = { timeout: 20_000 };
const NAME = '报价单 secret-name.bin';
/**
 * The readable words at the start are what leaksIn searches for; the random rest makes a lost or
 * mixed up piece show in the comparison.
 */
const CONTENTS = Buffer.concat([Buffer.from('secret-words'), randomBytes(3 * 1024 * 1024 + 5)]);

/** One client for all; each test finds the drive open with the file in it, and leaves it so. */
let client: Client;
beforeAll(async () => {
  client = await startInService();
  mkdirSync(join(client.drives.folder('M')!, 'work'));
  writeFileSync(join(client.drives.folder('M')!, 'work', NAME), CONTENTS);
});
afterAll(() => client?.kill());

const driveIsGone = () => expect.poll(() => client.drives.folder('M'), SOON).toBeNull();
const holdsTheFile = (folder: string) =>
  expect(readFileSync(join(folder, 'work', NAME)).equals(CONTENTS)).toBe(true);
/** The next calls to close the drive. */
const refuseToClose = (calls: number) => {
  // The faults are numbered from the next call on: with 3, the next three closes are refused and
  // the fourth goes through.
  for (let call = 1; call <= calls; call++)
    client.card.fault({ fn: 'QCRDDismountVolume', call, how: COMM_FAIL });
};
/**
 * Take the count before the action and pass it here, so that the statuses of earlier tests stay
 * out of the comparison.
 */
const statusesSince = (from: number) =>
  client
    .events('host.space.status')
    .slice(from)
    .map(({ payload }) => (payload as SpaceStatus).kind);
const statusCount = () => client.events('host.space.status').length;

/** Opens the drive, and settles while the driver is slow to say that it is ready: its files can be read by then. */
async function beginOpening(): Promise<void> {
  await verifyPin(client);
  // Without an answer to this question the opening cannot finish, which holds it midway for the
  // test.
  client.card.fault({ fn: 'QCRDQueryVolumeState', call: 1, how: 'silent-before' });
  const asked = () => client.card.log().filter(({ fn }) => fn === 'QCRDQueryVolumeState').length;
  const before = asked();
  // Not awaited, since the answer is being held back. The tests cut this opening short, and a
  // rejection must not surface as an unhandled one.
  void client.invoke('space.open', { explorer: false }).catch(() => undefined);
  await expect.poll(asked, SOON).toBeGreaterThan(before);
  expect(client.drives.folder('M')).not.toBeNull();
}

async function sleepAndWake(): Promise<void> {
  client.power.suspend();
  await spaceStatusIs(client, { kind: 'pin-required', afterSleep: true });
  await driveIsGone();
  // Counted before the wake, so that the line of an earlier wake does not satisfy the wait.
  const closes = client.log.length;
  client.power.resume();
  await expect.poll(() => client.log.slice(closes).join(), SOON).toContain('[power] awake');
}

/** Files below the folder whose name or beginning gives anything away. */
function leaksIn(folder: string): string[] {
  // One buffer serves all files. The part that was read is cut out below, or the rest of a longer
  // file before it would count as a leak of a shorter one.
  const beginning = Buffer.alloc(8 * 1024 * 1024);
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((path) => {
      try {
        const file = openSync(path, 'r');
        const bytes = beginning.subarray(0, readSync(file, beginning));
        closeSync(file);
        // latin1 gives one character for each byte, so binary data around the words cannot hide
        // them.
        return path.includes('secret-') || /secret-(name|words)/.test(bytes.toString('latin1'));
      } catch {
        // The browser's, and gone already.
        return false;
      }
    });
}

it('tells how full the drive is, without a call to the card', async () => {
  // The 12 bytes of "secret-words" and 3 MiB + 5 random ones make 3145745 used bytes.
  const capacity = { usedBytes: CONTENTS.length, totalBytes: 50 * 1024 ** 3 };
  await spaceStatusIs(client, { kind: 'open', drive: 'M:', capacity });
  // If a question cost even one call to the card, 100 questions would add at least 100 to the log.
  const calls = client.card.log().length;
  for (let question = 0; question < 100; question++) await ask(client, 'space.status');
  // What there is comes from watching the card.
  expect(client.card.log().length - calls).toBeLessThan(100);

  expect(await ask(client, 'space.open')).toMatchObject({ needsPin: false, explorer: 'opened' });
  // The list is compared as a whole, so nothing before this request may have opened a window.
  // Other openings pass `explorer: false`.
  await expect.poll(() => client.opened, SOON).toEqual([client.drives.folder('M')]);
});

it('is gone with the card, and back after the PIN typed in the card drawer', async () => {
  const { page, card, folders } = client;
  const indicatorIs = (state: string) =>
    page.locator(`[data-testid="status-device"][data-state="${state}"]`).waitFor();
  await indicatorIs('READY');
  // While the drive is open its file can be found, which proves that the search works. Without
  // this, the empty lists after the pull would prove nothing.
  expect(leaksIn(folders.config)).toHaveLength(1);

  card.pull();
  await spaceStatusIs(client, { kind: 'no-card', notice: 'closed' });
  expect(client.drives.folder('M')).toBeNull();
  expect([...leaksIn(folders.config), ...leaksIn(folders.home)]).toEqual([]);

  card.insert();
  await indicatorIs('PIN-REQUIRED');
  expect(await ask(client, 'space.open')).toEqual({ needsPin: true, status: { kind: 'pin-required' } });
  await pressButton(page, 'status-device');
  await page.getByTestId('card-status-drawer').waitFor();
  await pressButton(page, 'status-card');
  await page.getByTestId('pin-verify-dialog').waitFor();
  await page.keyboard.type(PIN);
  await page.keyboard.press('Enter');
  await indicatorIs('READY');

  expect(await ask(client, 'space.open', { explorer: false })).toMatchObject({ status: { kind: 'open' } });
  holdsTheFile(client.drives.folder('M')!);
  // Neither the name of the file nor the PIN may get into the client's log.
  expect(client.log.join()).not.toMatch(new RegExp(`secret-|${PIN}`));
});

it('wants the PIN from a card that is back before the driver has closed the drive', async () => {
  // Waits for the capacity first: if it were announced after the count, it would add a status to
  // the exact list below.
  await spaceStatusIs(client, { capacity: expect.any(Object) });
  const from = statusCount();
  // The close is still under way when the card is put back, so the client meets a card whose drive
  // has not gone yet.
  client.card.fault({ fn: 'QCRDDismountVolume', call: 1, how: 'late' });
  client.card.pull();
  await spaceStatusIs(client, { kind: 'no-card' });
  client.card.insert();
  await spaceStatusIs(client, { kind: 'pin-required' });
  // No "open" in between: the drive that still stands must not pass for one that may be used.
  expect(statusesSince(from)).toEqual(['no-card', 'checking', 'pin-required']);
  holdsTheFile(await openDrive(client));
});

it('closes for sleep, also in the middle of an opening', async () => {
  await sleepAndWake();
  const from = statusCount();
  await beginOpening();
  await sleepAndWake();
  // "not-open" comes from the PIN, "opening" from the request and "pin-required" from the sleep.
  // An "open" would mean that the interrupted opening went on.
  expect(statusesSince(from)).toEqual(['not-open', 'opening', 'pin-required']);
  holdsTheFile(await openDrive(client));
});

it('closes a raw volume and says that it did not open', async () => {
  await sleepAndWake();
  await verifyPin(client);
  // The mount succeeds but gives a volume without a usable file system. The login outlasts this,
  // so the second request opens the drive without a PIN.
  client.card.fault({ fn: 'QCRDMountVolume', call: 1, how: 'raw' });
  expect(await ask(client, 'space.open')).toEqual({ needsPin: false, status: { kind: 'open-failed' } });
  expect(client.drives.folder('M')).toBeNull();
  expect(await ask(client, 'space.open', { explorer: false })).toMatchObject({ status: { kind: 'open' } });
  holdsTheFile(client.drives.folder('M')!);
});

it('takes no login from before a sleep for the PIN', async () => {
  await sleepAndWake();
  // The logout fails, so the card may still hold its old login while a wrong PIN is typed. That
  // login must not make the PIN count as verified.
  client.card.fault({ fn: 'QCRDCardLoginOut', call: 1, how: DEVICE_ERROR });
  expect(await ask(client, 'space.verifyPin', { pin: '00000000' })).toEqual({ ok: false, reason: 'unknown' });
  expect(await ask(client, 'space.checkSession')).toEqual({ verified: false });
  holdsTheFile(await openDrive(client));
});

it.each(['nothing', 'a stick'])('is open no longer once it was ejected and %s stands there', async (what) => {
  client.drives.unmap('M');
  if (what === 'a stick') client.drives.map('M', join(client.folders.home, 'stick'));
  expect(await ask(client, 'space.status')).toEqual({ kind: 'not-open' });
  // The answer above comes at once, while the clearing away of the drive's files may take a little
  // longer.
  await expect.poll(() => leaksIn(client.folders.config), SOON).toEqual([]);
  client.drives.unmap('M');
  // No PIN is typed before this: an ejected drive costs the user the drive but not the login.
  expect(await ask(client, 'space.open', { explorer: false })).toMatchObject({ status: { kind: 'open' } });
  holdsTheFile(client.drives.folder('M')!);
});

it('warns of unsaved changes also when it has gone before anybody misses the card', async () => {
  client.drives.unmap('M');
  expect(await ask(client, 'space.status')).toEqual({ kind: 'not-open' });
  // The drive was already known to be gone, yet the notice must still come, because it was open
  // when the user last worked with it.
  client.card.pull();
  await spaceStatusIs(client, { kind: 'no-card', notice: 'closed' });
  client.card.insert();
  holdsTheFile(await openDrive(client));
});

it('keeps the user signed in while the drive cannot be closed', async () => {
  refuseToClose(2);
  expect(await ask(client, 'settings.logout')).toEqual({ ok: false, reason: 'space-close-failed' });
  // After a failed close the client claims neither "open" nor "not-open".
  expect(await ask(client, 'space.status')).toEqual({ kind: 'open-unknown' });

  expect(await ask(client, 'settings.logout')).toMatchObject({ ok: true });
  expect(client.drives.folder('M')).toBeNull();
  await signIn(client);
  holdsTheFile(await openDrive(client));
});

it('is gone soon after the driver gives in, and what is said of it is true until then', async () => {
  // More refusals than the removal itself tries, so the drive outlasts the first notice, and a
  // later attempt has to close it.
  refuseToClose(3);
  client.card.pull();
  await spaceStatusIs(client, { kind: 'no-card', notice: 'unverified' });
  expect(client.drives.folder('M')).not.toBeNull();
  await driveIsGone();
  await spaceStatusIs(client, { kind: 'no-card', notice: 'closed' });
  client.card.insert();
  holdsTheFile(await openDrive(client));
});

it('closes at the next start what a killed client left open, with all that was written', async () => {
  writeFileSync(join(client.drives.folder('M')!, 'last words.txt'), 'before the kill');
  await client.kill();
  expect(client.drives.folder('M')).not.toBeNull();
  // The new client has to find the drive left behind and try again after a refusal.
  refuseToClose(1);
  await client.restart();
  await driveIsGone();
  const folder = await openDrive(client);
  expect(readFileSync(join(folder, 'last words.txt'), 'utf8')).toBe('before the kill');
  holdsTheFile(folder);
});

it('is closed before the client has quit, though the driver refuses at first', async () => {
  refuseToClose(3);
  await client.stop();
  expect(client.drives.folder('M')).toBeNull();
  await client.restart();
  holdsTheFile(await openDrive(client));
});

it('is closed before the client ends with the session of the user', async () => {
  await client.endSession();
  expect(client.drives.folder('M')).toBeNull();
  await client.restart();
  holdsTheFile(await openDrive(client));
});

it('is closed by Ctrl+C, which tells first what a second one would leave behind', async () => {
  const before = client.log.length;
  await client.interrupt();
  expect(client.drives.folder('M')).toBeNull();
  const lines = client.log.slice(before).filter((line) => /Ctrl\+C|QCRDDismountVolume/.test(line));
  // The first line that matches must be the hint. A close logged before it would mean that the
  // user was told too late.
  expect(lines[0]).toContain('Ctrl+C again');
  await client.restart();
  holdsTheFile(await openDrive(client));
});

it('is closed to the end by a client that quits just after the card went', async () => {
  client.card.fault({ fn: 'QCRDDismountVolume', call: 1, how: 'late' });
  client.card.pull();
  await driveIsGone();
  await client.stop();
  // The letter is gone before the driver has finished. An `end` on the last close shows that the
  // client waited for it before it quit.
  expect(client.card.log().findLast(({ fn }) => fn === 'QCRDDismountVolume')?.end).toBeDefined();
  client.card.insert();
  await client.restart();
  holdsTheFile(await openDrive(client));
});

it('learns by itself whose card it is, once a service answers that was away at the start', async () => {
  await client.stop();
  await client.server.stop();
  await client.restart();
  await spaceStatusIs(client, { kind: 'unknown' });
  await client.server.start();
  // The card is not touched here: the status has to move on by itself once the service is back.
  await expect.poll(() => statusesSince(0).at(-1), SOON).toBe('pin-required');
  holdsTheFile(await openDrive(client));
});

it('does not outlive a client that quits while it opens', async () => {
  await sleepAndWake();
  await beginOpening();
  await client.stop();
  // It does not start the client again, so it has to stay the last test.
  expect([client.drives.folder('M'), leaksIn(client.folders.config)]).toEqual([null, []]);
});
