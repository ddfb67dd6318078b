/*
 * Drives the card adapter, with nobody watching presence, against a simulated card behind a real
 * card host process. Each test puts its own adapter and program into `started`, which the hook
 * stops again, folder and all. The tests order faults, pulls or locks through `card`, then check
 * either the adapter's own results and error codes or the plain answers that the workflow ports
 * make of them. Steps within a test build on each other, since the card keeps its PIN, bindings
 * and remaining tries between calls.
 */
import { FACTORY_PIN } from '@corvel/card-defaults';
import {
  CardAdapterF41Port,
  CardAdapterF42Port,
  CardAdapterF44MacPort,
  CardAdapterF45Port,
} from '@corvel/card-host';
import { sm2Encrypt, sm2Sign, sm2Verify } from '@corvel/gm-crypto';
import { afterEach, expect, it } from 'vitest';
import { SERVICE_PRIVATE_KEY } from '../../simulators/service-key/private';
import { type CardUnderTest, startAdapter } from './card-host-process';
import { soon } from './soon';

let started: CardUnderTest;
afterEach(() => started.stop());

const OWN_PIN = '24681357';

it('says of a silent card what may have happened', async () => {
  started = await startAdapter({ silenceMs: 2000 });
  const { adapter, card } = started;
  await adapter.session.verifyPin(FACTORY_PIN);

  // The fault's call number counts from the moment it is ordered, so 1 means the very next call of
  // that function.
  card.fault({ fn: 'QCRDGetCardCnt', call: 1, how: 'silent-before' });
  const read = await adapter.session.getCardCount().catch((error: unknown) => error);
  expect(read).toMatchObject({ code: 'ADAPTER_TIMEOUT' });
  // A read changes nothing on the card, so its timeout carries the kind and no warning about an
  // unknown state.
  expect(read).toHaveProperty('details', { operationKind: 'read' });

  // Here the card does the work and then keeps silent. The caller can't tell this from a change
  // that never happened, so the error must ask for reconciling.
  card.fault({ fn: 'QCRDSetPinCode', call: 1, how: 'silent-after' });
  const change = await adapter.pin.changePin(FACTORY_PIN, OWN_PIN).catch((error: unknown) => error);
  expect(change).toMatchObject({ code: 'ADAPTER_TIMEOUT' });
  expect(change).toHaveProperty('details', {
    stateUnknown: true,
    requiresReconcile: true,
    operationKind: 'cardMutating',
  });
  await adapter.session.logout();
  // That the new PIN opens the card proves that the change took effect although its call timed
  // out.
  await expect(adapter.session.verifyPin(OWN_PIN)).resolves.toMatchObject({ ok: true });
});

it('fails both outstanding calls when the card host is killed, and goes on with a new one', async () => {
  started = await startAdapter();
  const { adapter, card, hosts, link } = started;
  await adapter.session.getCardCount();
  for (const fn of ['QCRDGetCardCnt', 'QCRDQueryCardInfo']) card.fault({ fn, call: 1, how: 'silent-before' });
  // `allSettled` takes hold of both promises at once, so neither rejection goes unhandled while
  // the test waits for the log and kills the host.
  const outstanding = Promise.allSettled([adapter.session.getCardCount(), adapter.session.queryCardInfo()]);
  // A log entry without `end` has reached the card and not come back. Killing before there are two
  // of them could miss the case of several outstanding calls.
  await soon(() => expect(card.log().filter(({ end }) => end === undefined)).toHaveLength(2));
  hosts[0]?.kill();
  expect(await outstanding).toMatchObject([
    { status: 'rejected', reason: { code: 'ADAPTER_NATIVE_CRASH' } },
    { status: 'rejected', reason: { code: 'ADAPTER_NATIVE_CRASH' } },
  ]);
  expect(await adapter.session.getCardCount()).toBe(1);
  // The killed process stays in the list, so the one that answered is the second, and the link is
  // at generation 1.
  expect([hosts.length, link.generationId]).toEqual([2, 1]);
});

it('puts a new card into service through the workflows’ ports', async () => {
  started = await startAdapter();
  const { adapter, card } = started;
  const getCard = () => adapter;
  const binding = new CardAdapterF41Port(getCard);
  const activation = new CardAdapterF42Port(getCard);
  const computers = new CardAdapterF44MacPort(getCard);
  const pins = new CardAdapterF45Port(getCard);
  const { serial, sign, enc } = card.identity();

  expect(await binding.queryPresence()).toEqual({
    identity: { sSN: serial, presenceEpoch: 1 },
    cardCount: 1,
    cardSn: serial,
  });
  expect(await binding.exportPubkeys()).toEqual({ sign, enc });
  const data = new TextEncoder().encode('bind this card');
  expect(sm2Verify(sign, data, await binding.sm2SignIn(data))).toBe(true);

  // Binding a computer needs a verified PIN, so this has to run before the first successful
  // `verifyPinCode`.
  expect(await computers.bindCurrentMac()).toEqual({ ok: false, code: 'CARD_NOT_LOGIN' });
  // Tries are counted from 6: a wrong PIN leaves 5 and the right one restores 6. A PIN change with
  // a wrong old PIN costs a try in the same way, 6 to 5, and the successful change brings back 6.
  expect(await activation.verifyPinCode(OWN_PIN)).toEqual({ ok: false, leftRetryCnt: 5, locked: false });
  expect(await activation.verifyPinCode(FACTORY_PIN)).toEqual({ ok: true, leftRetryCnt: 6, locked: false });
  expect(await pins.changePin(OWN_PIN, OWN_PIN)).toEqual({ kind: 'old-pin-incorrect', leftRetryCnt: 5 });
  expect(await pins.changePin(FACTORY_PIN, OWN_PIN)).toEqual({ kind: 'ok', leftRetryCnt: 6 });

  expect(await computers.bindCurrentMac()).toEqual({ ok: true });
  expect(await computers.bindCurrentMac()).toEqual({ ok: false, code: 'MAC_HAS_BIND' });
  const bound = await computers.queryBindedMac();
  // One bound and four remaining make five places; the index of this computer counts from one.
  expect(bound).toMatchObject({ currentMacIndexOneBased: 1, boundCount: 1, remainingCount: 4 });

  // The 32 bytes are encrypted to the card's own `enc` key, so this card can open them.
  await activation.importKey(sm2Encrypt(enc, new Uint8Array(32).fill(9)));
  expect(await activation.queryCardInfo()).toEqual({ bit1: true, bit2: true, bit3: false, leftRetryCnt: 6 });
  expect(await binding.queryActivated()).toBe(true);

  expect(await computers.unbindMac(bound.macs[0]!)).toEqual({ ok: true });
  expect(await computers.unbindMac(bound.macs[0]!)).toEqual({ ok: false, code: 'MAC_NOT_BIND' });

  card.pull();
  // A missing card is a normal answer for these queries: null, not an error.
  expect(await binding.queryPresence()).toBeNull();
  expect(await activation.queryCardInfo()).toBeNull();
});

it('resets a PIN with the service’s signature, once for each challenge', async () => {
  started = await startAdapter({ silenceMs: 2000 });
  const { adapter, card } = started;
  const pins = new CardAdapterF45Port(() => adapter);
  const { serial } = card.identity();
  const ra = new Uint8Array(16).fill(3);
  // `signed` stands in for the challenge in the signed bytes. Left out, the signature fits `rb`;
  // given as `ra`, it covers `ra` twice and no longer matches the challenge being sent.
  const reset = (rb: Uint8Array, signed = rb) =>
    pins.resetPin(rb, ra, sm2Sign(SERVICE_PRIVATE_KEY, Buffer.concat([signed, ra])));

  // No challenge has been fetched from the card yet, so even a signature that fits the bytes sent
  // is refused.
  expect(await reset(new Uint8Array(16))).toEqual({ kind: 'failed', reason: 'challenge-failed' });
  const rb = await pins.getChallengeCode(serial);
  expect(await reset(rb, ra)).toEqual({ kind: 'failed', reason: 'challenge-failed' });
  expect(await reset(await pins.getChallengeCode(serial))).toEqual({ kind: 'success' });
  expect(await pins.verifyPin(FACTORY_PIN, serial)).toEqual({ ok: true, leftRetryCnt: 6, locked: false });

  card.fault({ fn: 'QCRDResetPin', call: 1, how: 'silent-before' });
  // The card was silent, so the reset may or may not have happened; the port says `unknown`
  // instead of claiming a failure.
  expect(await reset(await pins.getChallengeCode(serial))).toEqual({ kind: 'unknown' });

  card.lock();
  // A locked card refuses even a properly signed reset, and afterwards the right PIN is refused
  // too, with no tries left.
  expect(await reset(await pins.getChallengeCode(serial))).toEqual({
    kind: 'failed',
    reason: 'locked-reset-unsupported',
  });
  expect(await pins.verifyPin(FACTORY_PIN, serial)).toEqual({ ok: false, leftRetryCnt: 0, locked: true });
  expect(await pins.queryCardInfo()).toMatchObject({ locked: true, leftRetryCnt: 0 });
});
