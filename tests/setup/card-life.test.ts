/*
 * Follows one card by requests to the client, from activation through sleep, PIN changes,
 * unbinding and loss to its replacement and retirement. The tests share one client and have to run
 * in order. A letter written to the drive in the first test is read again after most of the later
 * turns, to prove that it is still the same drive. Each test leaves behind the PIN and the card
 * state that the next one counts on.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { deriveCardScopeId } from '../../src/main/card-scope';
import {
  ask,
  openDrive,
  PASSWORD,
  PHONE,
  PIN,
  proposeSpace,
  signUp,
  spaceStatusIs,
  verifyPin,
} from '../client/in-service';
import { type Client, startClient } from '../client/start-client';
import { exportedBytes, importBytes, vaultIsReady } from '../vault/client-vault';

const OTHER_PIN = '97531864';
/**
 * Given to the faults below as the result of a failing card call.
 */
const DEVICE_ERROR = 18;
/**
 * With toEqual the answer must be exactly this; with toMatchObject it may carry more, such as
 * localData or a workspace.
 */
const OK = { ok: true };

// One card from its first day to its last, by requests: each test goes on where the one before has ended.
let client: Client;

beforeAll(async () => {
  client = await startClient({ server: true, diskBytes: 100 * 1024 ** 3 });
  await signUp(client);
});
afterAll(() => client.kill());

/**
 * A function, because every request for a code may replace the last one: call it after the request
 * has resolved.
 */
const smsCode = () => client.server.smsCode(PHONE);
/**
 * Throws when M: is closed, so reading it also shows that the drive is open.
 */
const letter = () => readFileSync(join(client.drives.folder('M')!, 'letter.txt'), 'utf8');

/**
 * Goes in two stages. The code and the password prove the owner, after which the card waits with
 * newPinDue; the new PIN is set in the last step. It does not log in, so callers still have to
 * verify the PIN.
 */
async function resetPin(pin: string): Promise<void> {
  expect(await ask(client, 'settings.resetPinSms')).toMatchObject(OK);
  expect(await ask(client, 'settings.resetPin', { smsCode: smsCode(), password: PASSWORD })).toEqual(OK);
  expect(await ask(client, 'space.recheckStatus')).toEqual({ kind: 'pin-required', newPinDue: true });
  expect(await ask(client, 'settings.completeResetPin', { pin })).toEqual(OK);
}

async function reinsert(): Promise<void> {
  client.card.pull();
  await spaceStatusIs(client, { kind: 'no-card' });
  // The status alone is not enough: the card goes back in after the drive has gone too.
  await expect.poll(() => client.drives.folder('M')).toBeNull();
  client.card.insert();
}

it('puts a new card into service, up to the open drive', async () => {
  await spaceStatusIs(client, { kind: 'needs-setup', reason: 'activation' });
  expect(await ask(client, 'activation.detect')).toMatchObject({ outcome: 'not-activated', partial: false });
  expect(await ask(client, 'activation.preparePin')).toEqual({ ok: true, mode: 'set' });
  expect(await ask(client, 'activation.setPin', { pin: PIN })).toEqual(OK);
  // Refused although the PIN is set. The readiness names consent as the one thing lacking, and the
  // same request succeeds once it is given.
  expect(await ask(client, 'activation.activate')).toEqual({ ok: false, reason: 'consent-required' });
  expect(await ask(client, 'activation.recoveryReadiness')).toEqual({
    state: 'not-ready',
    missing: ['consent'],
  });
  expect(await ask(client, 'activation.confirmRecoveryDisclosure')).toEqual(OK);
  expect(await ask(client, 'activation.activate')).toEqual(OK);

  const workspace = { capacityGb: 50, drive: 'M:' };
  expect(await ask(client, 'activation.precheckSpace')).toEqual({ kind: 'ok', ...workspace });
  expect(await ask(client, 'activation.buildSpace', workspace)).toEqual({ ok: true, workspace });
  await spaceStatusIs(client, { kind: 'open', drive: 'M:' });
  // The witness for the tests to come.
  writeFileSync(join(client.drives.folder('M')!, 'letter.txt'), 'dear reader');
  expect(await ask(client, 'settings.authorizedPcs')).toMatchObject({ computers: [{ current: true }] });
});

it('opens no drive after sleep on the strength of that setup', async () => {
  client.power.suspend();
  await spaceStatusIs(client, { kind: 'pin-required', afterSleep: true });
  client.power.resume();
  // The same values that built the drive before the sleep. They no longer count, since the card
  // asks for its PIN again.
  expect(await ask(client, 'activation.buildSpace', { capacityGb: 50, drive: 'M:' })).toEqual({
    ok: false,
    reason: 'card-changed',
  });
});

it('asks for the new PIN after a change, and after a reset', async () => {
  await openDrive(client);
  // The drive still closes when the card is back.
  for (const call of [1, 2]) client.card.fault({ fn: 'QCRDDismountVolume', call, how: DEVICE_ERROR });
  // Both dismount faults are set by now, so they meet the closing that the pull brings about.
  client.card.pull();
  await spaceStatusIs(client, { kind: 'no-card' });
  client.card.insert();
  await verifyPin(client);
  expect(await ask(client, 'settings.changePin', { currentPin: PIN, newPin: OTHER_PIN })).toEqual(OK);
  // The change also ends the login, and the new PIN has to be entered. The old one is wrong from
  // here on.
  await spaceStatusIs(client, { kind: 'pin-required' });
  expect(await ask(client, 'space.verifyPin', { pin: PIN })).toEqual({ ok: false, reason: 'wrong' });

  // Back to PIN, which the following tests use.
  await resetPin(PIN);
  await openDrive(client);
  expect(letter()).toBe('dear reader');
});

it('opens no drive on a computer that was unbound, until setup has bound it again', async () => {
  expect(await ask(client, 'settings.unbindThisPc', { pin: PIN })).toMatchObject(OK);
  expect(await ask(client, 'space.open', { explorer: false })).toMatchObject({ needsPin: true });
  await verifyPin(client);
  // The PIN is accepted, but the computer is no longer bound, so setup is due and M: stays closed.
  await spaceStatusIs(client, { kind: 'needs-setup', reason: 'computer' });
  expect(client.drives.folder('M')).toBeNull();

  expect(await ask(client, 'activation.buildSpace', await proposeSpace(client))).toMatchObject(OK);
  // Building the space again has found the old drive and not made an empty one.
  expect(letter()).toBe('dear reader');
});

it('asks for the PIN again once setup has logged the card out in vain', async () => {
  await reinsert();
  await verifyPin(client);
  // The card is logged in at this point. A wrong PIN given to the setup must cost that login, so
  // the status may not go on claiming it.
  await ask(client, 'activation.detect');
  expect(await ask(client, 'activation.verifyPin', { pin: OTHER_PIN })).toMatchObject({ reason: 'wrong' });
  await spaceStatusIs(client, { kind: 'pin-required' });

  await verifyPin(client);
  await ask(client, 'activation.verifyPin', { pin: PIN });
  // Set after both PIN checks, so that it strikes the one made during activation. The card ends up
  // logged out although the PIN was right.
  client.card.fault({ fn: 'QCRDVerifyPinCode', call: 1, how: DEVICE_ERROR });
  expect(await ask(client, 'activation.activate')).toEqual({ ok: false, reason: 'unknown' });
  await spaceStatusIs(client, { kind: 'pin-required' });
  await openDrive(client);
  expect(letter()).toBe('dear reader');
});

it('takes a card back that was reported lost, while it is in the reader', async () => {
  client.card.pull();
  await spaceStatusIs(client, { kind: 'no-card' });
  expect(await ask(client, 'settings.lossReport')).toEqual(OK);
  client.card.insert();
  // The card is refused as soon as it is back, and stays in the reader while the owner takes the
  // report back.
  await spaceStatusIs(client, { kind: 'card-lost' });
  await ask(client, 'settings.lossRecoverSms');
  expect(await ask(client, 'settings.lossRecover', { smsCode: smsCode(), password: PASSWORD })).toEqual(OK);
  await spaceStatusIs(client, { kind: 'pin-required' });
});

it('moves to a replacement card, and refuses the old one as retired', async () => {
  // The folder's name is derived from the serial, so old and new card have different ones. The old
  // listing is taken before the swap, as identity() tells of the card that is in now.
  const spaceOf = (serial: string) => join(client.drives.folder('D')!, 'space', deriveCardScopeId(serial));
  const oldFiles = readdirSync(spaceOf(client.card.identity().serial));
  await verifyPin(client);
  await vaultIsReady(client);
  const asset = await importBytes(client, 'will.txt', 'all to the cat');
  client.card.swap();
  const { serial } = client.card.identity();
  expect(await ask(client, 'activation.detect')).toMatchObject({ outcome: 'account-has-other-card' });

  expect(await ask(client, 'recovery.entry')).toEqual({ state: 'apply' });
  expect(await ask(client, 'recovery.sendSms')).toEqual(OK);
  const application = { clientRequestId: 'application-1', smsCode: smsCode(), problemType: 'damaged' };
  // The server carries out the request but its answer is lost. The client can't know and says
  // 'unknown', while the case can be found. Sending the same clientRequestId again gives
  // 'replayed' and no second case.
  client.server.fault({ path: '/data-recovery/cases', how: 'cut-after' });
  expect(await ask(client, 'recovery.submit', application)).toEqual({ state: 'unknown' });
  expect(await ask(client, 'recovery.current')).toMatchObject({ state: 'found' });
  expect(await ask(client, 'recovery.submit', application)).toMatchObject({ state: 'replayed' });
  // The application exists but is not approved for this card yet.
  expect(await ask(client, 'activation.detect')).toMatchObject({ notReplacement: true });

  client.server.approveRecovery(PHONE, serial);
  expect(await ask(client, 'activation.detect')).toMatchObject({ replacementStage: 'delivery-verification' });
  // No PIN can be prepared before the delivery is verified.
  expect(await ask(client, 'activation.preparePin')).toEqual({ ok: false, reason: 'card-changed' });
  expect(await ask(client, 'activation.recoverySendSms')).toEqual(OK);
  const deliver = (code: unknown) => ask(client, 'activation.recoveryVerifyDelivery', { smsCode: code });
  // A number where a string belongs, which is why deliver takes unknown. The refusal does not use
  // up the real code, which works right after.
  expect(await deliver(1234)).toEqual({ ok: false, reason: 'invalid' });
  expect(await deliver(smsCode())).toEqual(OK);
  expect(await ask(client, 'activation.detect')).toMatchObject({ replacementStage: 'ready' });
  await ask(client, 'activation.preparePin');
  // Differs from the old card's PIN; the data is adopted nonetheless.
  expect(await ask(client, 'activation.setPin', { pin: OTHER_PIN })).toEqual(OK);
  expect(await ask(client, 'activation.activate')).toEqual({ ok: true, localData: 'adopted' });
  // The old card's files now lie in the new card's folder, with the same names.
  expect(readdirSync(spaceOf(serial))).toEqual(oldFiles);
  await spaceStatusIs(client, { kind: 'open', drive: 'M:' });
  expect(letter()).toBe('dear reader');

  client.card.pull();
  await spaceStatusIs(client, { kind: 'no-card' });
  client.card.insert();
  await spaceStatusIs(client, { kind: 'pin-required' });
  await resetPin(PIN);
  expect(await ask(client, 'recovery.entry')).toEqual({
    state: 'verify',
    access: 'pin-required',
    materials: 'pending',
  });
  // The verification needs the card's login. Once the PIN is entered, the same request completes
  // for both space and vault.
  expect(await ask(client, 'recovery.verify')).toEqual({ state: 'not-ready' });
  await verifyPin(client);
  expect(await ask(client, 'recovery.verify')).toMatchObject({
    state: 'completed',
    areas: { space: 'ok', vault: 'ok' },
    materials: 'ready',
  });
  expect(letter()).toBe('dear reader');
  await vaultIsReady(client);
  expect(String(await exportedBytes(client, asset.id))).toBe('all to the cat');
  expect(await ask(client, 'recovery.current')).toMatchObject({ state: 'found' });
  // The counterpart of 'cut-after': the request is lost before the server acts on it. The answer
  // is 'unknown' again, but no case is found, and sending the same id once more creates one.
  client.server.fault({ path: '/data-recovery/cases', how: 'cut-before' });
  const another = { ...application, clientRequestId: 'application-2' };
  expect(await ask(client, 'recovery.submit', another)).toEqual({ state: 'unknown' });
  expect(await ask(client, 'recovery.current')).toEqual({ state: 'none' });
  await ask(client, 'recovery.sendSms');
  // Takes a fresh code in place of the one copied from the first application.
  expect(await ask(client, 'recovery.submit', { ...another, smsCode: smsCode() })).toMatchObject({
    state: 'created',
  });

  // Puts the first card back into the reader.
  client.card.swap();
  expect(await ask(client, 'activation.detect')).toMatchObject({ blockedReason: 'retired' });
  await spaceStatusIs(client, { kind: 'card-lost' });
});

it('has let no PIN, password or code into the log', () => {
  // Has to be the last test, so that the log holds all that went before.
  const log = client.log.join('\n');
  for (const secret of [PIN, OTHER_PIN, PASSWORD, PHONE, smsCode()!]) expect(log).not.toContain(secret);
});
