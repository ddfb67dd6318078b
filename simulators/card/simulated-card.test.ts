/*
 * Exercises the simulated card driver through its public calls, over a fresh temporary folder for
 * every test. The driver, the desk and the levers are each opened from that folder alone, so what
 * a lever or a desk change does reaches the driver only through it. A test that calls startDriver
 * again gets a second driver over the same state, which shows what outlives a card host. Answers
 * are mostly compared whole, with small builders for success, refusal and a counted wrong PIN.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { FACTORY_PIN } from '@corvel/card-defaults';
import { sm2Encrypt, sm2Sign, sm2Verify } from '@corvel/gm-crypto';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { SERVICE_PRIVATE_KEY } from '../service-key/private';
import { CallLog } from './call-log';
import { type Job, runJob } from './card-processor';
import { type Desk, openDesk } from './desk';
import type { DriverLibrary } from './driver-library';
import { withFaults } from './fault-driver';
import { type CardLevers, cardLevers } from './levers';
import type { Revisions } from './revisions';
import { simulatedDriver } from './simulated-driver';

/**
 * All four are set anew before each test, so no count, binding or slot carries over into the next
 * one.
 */
let folder: string;
let desk: Revisions<Desk>;
let driver: Required<DriverLibrary>;
let card: CardLevers;

/** What another card host finds that is started over the same folder. */
function startDriver(): Required<DriverLibrary> {
  // Opens the desk again instead of taking the shared one, so that the new driver knows only what
  // the folder holds.
  const files = openDesk(folder);
  // Being async, this turns a throw from runJob into a rejected promise, which the driver's catch
  // around sm2Encrypt depends on.
  const compute = async (name: string, ...args: unknown[]) => runJob({ name, args } as unknown as Job);
  const library = simulatedDriver(files, compute as never);
  return withFaults(library, files, new CallLog(folder)) as Required<DriverLibrary>;
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'card-'));
  desk = openDesk(folder);
  driver = startDriver();
  card = cardLevers(folder);
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * toEqual overlooks undefined properties, so this also matches an answer that has no value at all.
 */
const ok = { ok: true, value: undefined };
const refused = (qcrdCode: number) => ({ ok: false, qcrdCode });
/**
 * Only answers that concern the count of tries carry `out`. Since toEqual compares the whole
 * answer, `refused` wouldn't match one that reports tries left.
 */
const wrongPin = (qcrdCode: number, leftRetryCnt: number) => ({ ok: false, qcrdCode, out: { leftRetryCnt } });

/**
 * Unwraps a successful answer. A refusal fails the test here, with its code in view, and not later
 * on an undefined value.
 */
async function value<Value>(answer: unknown): Promise<Value> {
  const result = (await answer) as { ok: boolean; value: Value };
  expect(result).toMatchObject({ ok: true });
  return result.value;
}

/**
 * The status is a sum of bits: 2 logged in, 4 activated, 8 locked, 16 bound. Expected values are
 * written as such sums, so 16 + 4 is a bound and activated card without a login.
 */
async function statusByte(): Promise<number> {
  return (await value<{ cardStatus: number }>(driver.QCRDQueryCardInfo())).cardStatus;
}

/** Binds this computer and imports an activation key: the card as it is in daily use, logged out. */
async function activate(): Promise<void> {
  // The answer isn't checked because it is a refusal by form: the login succeeds, but on a
  // computer that isn't bound yet it is answered with 15.
  await driver.QCRDVerifyPinCode(FACTORY_PIN);
  expect(await driver.QCRDBindCurMac()).toEqual(ok);
  // The driver compares the second argument with the length of the sealed key, so the 32-byte key
  // must come out at exactly 128 bytes.
  const key = sm2Encrypt(card.identity().enc, new Uint8Array(32).fill(1));
  expect(await driver.QCRDImportKey(key, 128)).toEqual(ok);
  await driver.QCRDCardLoginOut();
}

/**
 * Wraps the new key to the card's own encryption key, so that the same card can import the wrap
 * again.
 */
async function sessionKey(): Promise<{ slot: number; wrap: Uint8Array }> {
  return value(driver.QCRDGmGenSessionKey(card.identity().enc));
}

it('counts wrong PINs over restarts, locks at the last one, and starts anew after a right one', async () => {
  expect(await driver.QCRDVerifyPinCode('11111111')).toEqual(wrongPin(20, 5));
  driver = startDriver();
  expect(await driver.QCRDVerifyPinCode('11111111')).toEqual(wrongPin(20, 4));
  // The right PIN restores all tries although its answer is 15. The logout after it matters: while
  // a login lasts, a wrong PIN is neither compared nor counted.
  expect(await driver.QCRDVerifyPinCode(FACTORY_PIN)).toEqual(refused(15));
  await driver.QCRDCardLoginOut();
  // Six tries in a row, with the count told after each. The one that locks the card still answers
  // 20, as a wrong PIN; 8 comes from the next call on, even for the right PIN.
  for (const left of [5, 4, 3, 2, 1, 0]) {
    expect(await driver.QCRDVerifyPinCode('11111111')).toEqual(wrongPin(20, left));
  }
  expect(await driver.QCRDVerifyPinCode(FACTORY_PIN)).toEqual(wrongPin(8, 0));
  expect(await statusByte()).toBe(8);
});

it('tells by the status of a PIN check whether it was logged in and whether this computer is bound', async () => {
  expect(await driver.QCRDVerifyPinCode(FACTORY_PIN)).toEqual(refused(15));
  // While logged in the PIN isn't looked at, so right and wrong ones get the same answer: 15
  // before the computer is bound, 14 after.
  expect(await driver.QCRDVerifyPinCode('11111111')).toEqual(refused(15));
  await driver.QCRDBindCurMac();
  expect(await driver.QCRDVerifyPinCode('11111111')).toEqual(refused(14));
  await driver.QCRDCardLoginOut();
  expect(await driver.QCRDVerifyPinCode(FACTORY_PIN)).toEqual(ok);
});

it('changes the PIN only for who is logged in and knows the old one', async () => {
  expect(await driver.QCRDSetPinCode(FACTORY_PIN, '24682468')).toEqual(refused(6));
  await driver.QCRDVerifyPinCode(FACTORY_PIN);
  // A wrong old PIN costs a try even during a login: 6 becomes 5.
  expect(await driver.QCRDSetPinCode('11111111', '24682468')).toEqual(wrongPin(20, 5));
  expect(await driver.QCRDSetPinCode(FACTORY_PIN, '2468246824')).toEqual(refused(3));
  // A successful change also restores the tries. That is why the old PIN, tried below, leaves 5
  // and not 4.
  expect(await driver.QCRDSetPinCode(FACTORY_PIN, '24682468')).toEqual(ok);
  await driver.QCRDCardLoginOut();
  expect(await driver.QCRDVerifyPinCode(FACTORY_PIN)).toEqual(wrongPin(20, 5));
  card.lock();
  // There is no login at this point, yet the answer is 8 and not 6, because the lock is checked
  // first.
  expect(await driver.QCRDSetPinCode('24682468', FACTORY_PIN)).toEqual(wrongPin(8, 0));
});

it('has room for five computers', async () => {
  const bound = async () =>
    value<{
      curMacIndexOneBased: number;
      hasBindedCnt: number;
      leftBindedCnt: number;
      bindedMac: Uint8Array;
    }>(driver.QCRDQueryBindedMac());
  // Changes which computer the desk says it stands on, as if the card were used elsewhere. The
  // login stays, so the loop needs only one.
  const moveTo = (computer: string) =>
    desk.change((state) => {
      state.computer = computer;
    });

  expect(await driver.QCRDBindCurMac()).toEqual(refused(6));
  await driver.QCRDVerifyPinCode(FACTORY_PIN);
  // The second bind must give 10 even for the fifth computer, when the card is full: being bound
  // already is checked before the room.
  for (const number of [1, 2, 3, 4, 5]) {
    moveTo(`02000000000${number}`);
    expect(await driver.QCRDBindCurMac()).toEqual(ok);
    expect(await driver.QCRDBindCurMac()).toEqual(refused(10));
  }
  moveTo('020000000006');
  expect(await driver.QCRDBindCurMac()).toEqual(refused(12));
  // Index 0 means that the current computer isn't among the bound ones.
  expect(await bound()).toMatchObject({ curMacIndexOneBased: 0, hasBindedCnt: 5, leftBindedCnt: 0 });

  const second = new Uint8Array([2, 0, 0, 0, 0, 2]);
  expect(await driver.QCRDUnbindMac(second)).toEqual(ok);
  expect(await driver.QCRDUnbindMac(second)).toEqual(refused(13));
  expect(await driver.QCRDBindCurMac()).toEqual(ok);
  const now = await bound();
  expect(now).toMatchObject({ curMacIndexOneBased: 5, hasBindedCnt: 5, leftBindedCnt: 0 });
  // The addresses come joined, six bytes each, so i % 6 === 5 picks the last byte of each.
  // Unbinding the second closes its gap and the sixth computer goes to the end, hence index 5.
  expect([...now.bindedMac].filter((_byte, i) => i % 6 === 5)).toEqual([1, 3, 4, 5, 6]);
});

it('is activated only on a bound computer, and only by a key sealed to it', async () => {
  const key = new Uint8Array(32).fill(7);
  const { enc } = card.identity();
  expect(await driver.QCRDImportKey(sm2Encrypt(enc, key), 128)).toEqual(refused(9));
  await driver.QCRDVerifyPinCode(FACTORY_PIN);
  await driver.QCRDBindCurMac();
  // Seals the key to another card: with the first one pulled, the second moves up and identity()
  // speaks of it. Then the first card returns alone, without its login but still bound.
  card.addSecond();
  card.pull();
  const foreign = sm2Encrypt(card.identity().enc, key);
  card.pullSecond();
  card.insert();
  expect(await driver.QCRDImportKey(foreign, 128)).toEqual(refused(22));
  // A 31-byte key seals to 127 bytes, so the length given is right and the refusal must come from
  // the length of the opened key.
  expect(await driver.QCRDImportKey(sm2Encrypt(enc, key.subarray(1)), 127)).toEqual(refused(22));
  expect(await statusByte()).toBe(16);
  expect(await driver.QCRDImportKey(sm2Encrypt(enc, key), 128)).toEqual(ok);
  // The key was imported without a login; a bound computer is enough.
  expect(await statusByte()).toBe(16 + 4);
});

it('has a decryption session only after a login on a computer that was bound before it', async () => {
  const session = async () =>
    (await value<{ hasActiveDecryptSession: boolean }>(driver.QCRDQuerySessionState()))
      .hasActiveDecryptSession;
  await driver.QCRDVerifyPinCode(FACTORY_PIN);
  await driver.QCRDBindCurMac();
  await driver.QCRDImportKey(sm2Encrypt(card.identity().enc, new Uint8Array(32).fill(1)), 128);
  // The login was made before the binding and remembers that, so activation alone opens no
  // session.
  expect(await session()).toBe(false);
  await driver.QCRDCardLoginOut();
  await driver.QCRDVerifyPinCode(FACTORY_PIN);
  expect(await session()).toBe(true);
  driver = startDriver();
  // A new driver finds the login still there, as it belongs to the card's stay in the reader and
  // not to the driver.
  expect([await session(), await statusByte()]).toEqual([true, 2 + 4 + 16]);
  card.forgetLogin();
  expect([await session(), await statusByte()]).toEqual([false, 4 + 16]);
});

it('keeps session keys over a logout and another card host, until it is pulled', async () => {
  const data = new Uint8Array(4096).fill(5);
  const { slot } = await sessionKey();
  expect(slot).toBe(1);
  const { data: sealed } = await value<{ data: Uint8Array }>(driver.QCRDGmXtsUnits(slot, 7, data, true));
  // A login and a logout between sealing and opening must leave the slots alone.
  await driver.QCRDVerifyPinCode(FACTORY_PIN);
  await driver.QCRDCardLoginOut();
  driver = startDriver();
  expect(await driver.QCRDGmXtsUnits(slot, 7, sealed, false)).toEqual({ ok: true, value: { data } });

  expect(await driver.QCRDGmDestroySessionKey(slot)).toEqual(ok);
  // A stale holder of slot 1 must not meet another key.
  expect((await sessionKey()).slot).toBe(2);
  expect(await driver.QCRDGmXtsUnits(slot, 7, sealed, false)).toEqual(refused(28));

  // Pulling the card drops its session keys. After it is back, slot 2 is unknown and the numbers
  // start at 1 again.
  card.pull();
  expect(await driver.QCRDGmXtsUnits(2, 7, sealed, false)).toEqual(refused(2));
  card.insert();
  expect(await driver.QCRDGmXtsUnits(2, 7, sealed, false)).toEqual(refused(28));
  expect((await sessionKey()).slot).toBe(1);
});

it('takes 128 session keys, then gives back only what was freed', async () => {
  // This call takes slot 1 itself, so the loop begins at 2 and 128 is the last one free.
  const { wrap } = await sessionKey();
  for (let slot = 2; slot <= 128; slot++) {
    expect(await driver.QCRDGmImportSessionKey(wrap)).toEqual({ ok: true, value: { slot } });
  }
  expect(await driver.QCRDGmImportSessionKey(wrap)).toEqual(refused(27));
  expect(await driver.QCRDGmGenSessionKey(card.identity().enc)).toEqual(refused(27));
  // The search goes on after 128, wraps around to 1 and passes 39 taken slots before it finds 40.
  await driver.QCRDGmDestroySessionKey(40);
  expect(await driver.QCRDGmImportSessionKey(wrap)).toEqual({ ok: true, value: { slot: 40 } });
});

it('opens a session key wrapped to it, and refuses one wrapped to another card', async () => {
  const { slot, wrap } = await sessionKey();
  const data = new Uint8Array(8192).fill(9);
  const { data: sealed } = await value<{ data: Uint8Array }>(driver.QCRDGmXtsUnits(slot, 0, data, true));
  // The same key now lies in a second slot, so what was sealed through the first can be opened
  // through it.
  const again = await value<{ slot: number }>(driver.QCRDGmImportSessionKey(wrap));
  expect(await driver.QCRDGmXtsUnits(again.slot, 0, sealed, false)).toEqual({ ok: true, value: { data } });

  const own = card.identity();
  card.swap();
  expect(card.identity().serial).not.toBe(own.serial);
  expect(await driver.QCRDGmImportSessionKey(wrap)).toEqual(refused(22));
  card.swap();
  expect(card.identity()).toEqual(own);
  // Back in the reader the card can open its old wrap, but its slots are empty and numbered from
  // 1.
  expect(await driver.QCRDGmImportSessionKey(wrap)).toEqual({ ok: true, value: { slot: 1 } });
});

it('comes back as the one that was pulled last, and at first as the own', () => {
  const own = card.identity().serial;
  card.swap();
  const other = card.identity().serial;
  // Reads the desk and not identity(), so that an empty reader shows as an empty list. The levers
  // are handed over as bare functions and must work without `this`.
  const serialAfter = (move: () => void) => {
    move();
    return desk.read().inserted.map((each) => desk.read().cards[each.card]!.serial);
  };
  expect([card.pull, card.insert, card.insert].map(serialAfter)).toEqual([[], [other], [other]]);
  expect([card.swap, card.pull, card.insert].map(serialAfter)).toEqual([[own], [], [own]]);
  // A swap with no card in the reader brings the counterpart of the one pulled last: the other was
  // pulled, so the own comes.
  expect([card.swap, card.pull, card.swap].map(serialAfter)).toEqual([[other], [], [own]]);
  // As it was stored by a version that didn't keep which.
  card.pull();
  desk.change((state) => {
    delete state.lastPulled;
  });
  expect(serialAfter(card.insert)).toEqual([own]);
});

it('signs with the key it names', async () => {
  const data = new TextEncoder().encode('to be signed');
  const { pubkeySign } = await value<{ pubkeySign: Uint8Array }>(driver.QCRDExportPubkeys());
  // Signing asks for a card but for no login.
  const { sign } = await value<{ sign: Uint8Array }>(driver.QCRDSm2SignIn(data));
  expect(sm2Verify(pubkeySign, data, sign)).toBe(true);
  expect(pubkeySign).toEqual(card.identity().sign);
});

it('goes back to the factory PIN for the service alone, once a challenge', async () => {
  await driver.QCRDVerifyPinCode(FACTORY_PIN);
  await driver.QCRDSetPinCode(FACTORY_PIN, '24682468');
  const ra = new Uint8Array(16).fill(3);
  const pin17 = new Uint8Array(17);
  const challenge = async () => (await value<{ clgCode: Uint8Array }>(driver.QCRDGetChallengeCode())).clgCode;
  // The signed bytes are the card's challenge followed by the caller's number. The driver joins
  // them in the same order, or no answer would verify.
  const answer = (rb: Uint8Array) => sm2Sign(SERVICE_PRIVATE_KEY, Buffer.concat([rb, ra]));

  let rb = await challenge();
  expect(await driver.QCRDResetPin(rb, ra, pin17, new Uint8Array(64).fill(1))).toEqual(refused(26));
  // The signature is right this time, but the failed attempt above has used up the challenge.
  expect(await driver.QCRDResetPin(rb, ra, pin17, answer(rb))).toEqual(refused(26));
  rb = await challenge();
  expect(await driver.QCRDResetPin(rb, ra, pin17, answer(rb))).toEqual(ok);
  expect(await driver.QCRDVerifyPinCode(FACTORY_PIN)).toEqual(refused(15));

  rb = await challenge();
  // Refused because the card isn't locked, before the challenge is touched. The same holds for the
  // reset of the locked card below, so this one rb still serves for the final unlock.
  expect(await driver.QCRDUnlockCard(rb, ra, answer(rb))).toEqual(refused(25));
  card.lock();
  expect(await driver.QCRDResetPin(rb, ra, pin17, answer(rb))).toEqual(refused(8));
  expect(await driver.QCRDUnlockCard(rb, ra, answer(rb))).toEqual(ok);
  expect(await statusByte()).toBe(0);
});

it('returns to its first state on a factory reset, as the same card', async () => {
  await activate();
  const own = card.identity();
  const ra = new Uint8Array(16);
  const { clgCode: rb } = await value<{ clgCode: Uint8Array }>(driver.QCRDGetChallengeCode());
  const sab = sm2Sign(SERVICE_PRIVATE_KEY, Buffer.concat([rb, ra]));
  expect(await driver.QCRDZeroSetCard(rb, ra, sab)).toEqual(ok);
  // Zero means that login, activation and binding are all gone, while the serial and the keys
  // below stay.
  expect(await statusByte()).toBe(0);
  expect(card.identity()).toEqual(own);
});

it('shows pulled, swapped and second cards in count and serial', async () => {
  const seen = async () => {
    const { cnt } = await value<{ cnt: number }>(driver.QCRDGetCardCnt());
    const info = await driver.QCRDQueryCardInfo();
    return [cnt, info.ok ? new TextDecoder().decode(info.value.sSN) : info.qcrdCode];
  };
  const { serial } = card.identity();
  expect(serial).toMatch(/^[!-~]{11,}$/);
  expect(await seen()).toEqual([1, serial]);
  card.addSecond();
  expect(await seen()).toEqual([2, serial]);
  // With the first card gone the second takes its place, so the count falls to 1 and another
  // serial shows.
  card.pull();
  expect(await seen()).toEqual([1, card.identity().serial]);
  expect(card.identity().serial).not.toBe(serial);
  card.pullSecond();
  expect(await seen()).toEqual([0, 2]);
  card.insert();
  expect(await seen()).toEqual([1, serial]);
});

it('wakes who waits for a card change', async () => {
  const unchanged = { ok: true, value: { changed: false, supported: true } };
  // The first call only notes the present count of moves, so it can't report a change that came
  // earlier.
  expect(await driver.QCRDWaitCardChange(0)).toEqual(unchanged);
  expect(await driver.QCRDWaitCardChange(20)).toEqual(unchanged);
  // Not awaited yet, since the card has to be pulled while the call is waiting. The ten seconds
  // are only an upper limit.
  const waiting = driver.QCRDWaitCardChange(10_000);
  card.pull();
  expect(await waiting).toEqual({ ok: true, value: { changed: true, supported: true } });
  expect(await driver.QCRDWaitCardChange(20)).toEqual(unchanged);
});

it('fails at the ordered call, with or without the effect, and notes every call', async () => {
  card.fault({ fn: 'QCRDVerifyPinCode', call: 2, how: 17 });
  // Both faults are set before any check is made, so they fall on the second and the third call.
  card.fault({ fn: 'QCRDVerifyPinCode', call: 3, how: 20 });
  expect(await driver.QCRDVerifyPinCode('11111111')).toEqual(wrongPin(20, 5));
  expect(await driver.QCRDVerifyPinCode(FACTORY_PIN)).toEqual(refused(17));
  // The fault answers as for a wrong PIN, with the 5 tries that are really left. The right PIN has
  // neither logged in nor restored the count.
  expect(await driver.QCRDVerifyPinCode(FACTORY_PIN)).toEqual(wrongPin(20, 5));
  expect(await statusByte()).toBe(0);

  // A silent call gives no answer, and awaiting it would hang the test. After 50 ms without one
  // this gives false.
  const settled = (answer: unknown) =>
    Promise.race([
      Promise.resolve(answer).then(() => true),
      new Promise((end) => setTimeout(end, 50, false)),
    ]);
  await driver.QCRDVerifyPinCode(FACTORY_PIN);
  card.fault({ fn: 'QCRDBindCurMac', call: 1, how: 'silent-before' });
  expect([await settled(driver.QCRDBindCurMac()), await statusByte()]).toEqual([false, 2]);
  // Call 1 is meant from here on, although one bind was made before. This time the binding takes
  // effect, and only the answer stays away.
  card.fault({ fn: 'QCRDBindCurMac', call: 1, how: 'silent-after' });
  expect([await settled(driver.QCRDBindCurMac()), await statusByte()]).toEqual([false, 2 + 16]);

  const binds = card.log().filter(({ fn }) => fn === 'QCRDBindCurMac');
  // A call without an answer is logged with a beginning and no end.
  expect(binds.map(({ end }) => end)).toEqual([undefined, undefined]);
  const checks = card.log().filter(({ fn }) => fn === 'QCRDVerifyPinCode');
  expect(checks.map(({ begin, end }) => end! >= begin)).toEqual([true, true, true, true]);
});
