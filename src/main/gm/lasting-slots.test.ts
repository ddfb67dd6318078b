/*
 * Tests the lasting slots under fake timers against a fake card, a map from three slots to
 * one-byte keys. Clearing the map plays a card that was out and back unnoticed; a held-back answer
 * plays a load whose key is on the card before anybody hears of it. Encryption is an XOR with the
 * key, so encrypting zeros shows which key was really used.
 */
import { CardAdapterError, type CardAdapterErrorCode } from '@corvel/card-adapter';
import type { GmCardPort } from '@corvel/card-host';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type LastingSlots, withLastingSlots } from './lasting-slots';

/** A card with three slots, whose keys are one byte each. */
let onCard: Map<number, number>;
/** The next load takes effect at once, and is answered when this has settled. */
let nextAnswer: Promise<unknown> | null;
/** A load of this key reaches the card so much later. */
let delays: Map<number, number>;
let xtsCalls: number;
let card: LastingSlots;

beforeEach(() => {
  vi.useFakeTimers();
  onCard = new Map();
  nextAnswer = null;
  delays = new Map();
  xtsCalls = 0;
  const port: Partial<GmCardPort> = {
    batch: (work) => work(),
    importSessionKey: async ([key]) => {
      const delay = delays.get(key!);
      delays.delete(key!);
      if (delay) await after(delay);
      // The lowest free slot, so after the map is cleared the next key lands where an old one was.
      const slot = [1, 2, 3].find((free) => !onCard.has(free));
      if (!slot) throw new CardAdapterError('NO_SK_SPACE');
      onCard.set(slot, key!);
      // Taken and cleared before the wait, so that loads arriving meanwhile are answered at once.
      const answer = nextAnswer;
      nextAnswer = null;
      await answer;
      return { slot };
    },
    destroySessionKey: async (slot) => void onCard.delete(slot),
    xtsUnits: async (slot, _firstUnit, data) => {
      xtsCalls += 1;
      const key = onCard.get(slot);
      if (key === undefined) throw new CardAdapterError('KEY_NOT_EXIST');
      return data.map((byte) => byte ^ key);
    },
  };
  card = withLastingSlots(port as GmCardPort);
});
afterEach(() => vi.useRealTimers());

const load = async (key: number) => (await card.importSessionKey(new Uint8Array([key]))).slot;
/** The key under which the card encrypts for this slot, or the reason why it doesn't. */
const keyUsedBy = (slot: number) =>
  card.xtsUnits(slot, 0, new Uint8Array(4096), true).then(
    ([key]) => key,
    ({ reason }) => reason,
  );
const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
async function within<T>(ms: number, work: Promise<T>): Promise<T | 'still waiting'> {
  const outcome = Promise.race([work, after(ms).then(() => 'still waiting' as const)]);
  await vi.advanceTimersByTimeAsync(ms);
  return outcome;
}

it.each([
  ['used', 'a moment later', 100],
  ['used', 'half a minute later', 30_000],
  ['unused', 'half a minute later', 30_000],
])(
  'gives out nothing encrypted under the key that took a %s one’s place, answered %s',
  async (use, _when, ms) => {
    const first = await load(11);
    if (use === 'used') await keyUsedBy(first);
    // Out and in again, unnoticed.
    onCard.clear();
    nextAnswer = after(ms);
    const second = load(22);
    // Lets the load reach the card without time passing, so that 22 sits in slot 1 when the first
    // slot is used.
    await vi.advanceTimersByTimeAsync(0);
    expect(await within(1000, keyUsedBy(first))).toBe('card');
    expect(await within(1000, load(11).then(keyUsedBy))).toBe(11);
    // Either is right, but no other key. With a used first key, an answer after 100 ms still gets
    // 22 entered; after 30 s that key's failed proof has made the table forget all keys, and the
    // load fails with "card".
    const late = second.then(keyUsedBy, ({ reason }) => reason);
    expect([22, 'card']).toContain(await within(ms, late));
  },
);

// After the first three, 22 may be in any slot, so all keys are forgotten; the last is a clear
// refusal and changes nothing.
it.each<[CardAdapterErrorCode, number | string]>([
  ['ADAPTER_TIMEOUT', 'card'],
  ['ADAPTER_NATIVE_CRASH', 'card'],
  ['COMM_FAIL', 'card'],
  ['SM2_DEC_FAIL', 11],
])('after a key load that ends in %s, an earlier slot gives %s', async (code, outcome) => {
  const first = await load(11);
  await keyUsedBy(first);
  nextAnswer = after(10).then(() => Promise.reject(new CardAdapterError(code)));
  expect(
    await within(
      100,
      load(22).catch((error) => error.code),
    ),
  ).toBe(code);
  expect(await keyUsedBy(first)).toBe(outcome);
});

it('goes on with the other keys, and loads more, while one load is not answered', async () => {
  const [used, unused] = [await load(11), await load(22)];
  await keyUsedBy(used);
  nextAnswer = new Promise(() => undefined);
  void load(33);
  expect(await within(1000, Promise.all([used, unused].map(keyUsedBy)))).toEqual([11, 22]);
  // The 500 ms of patience are used up by now, so this use checks the proof without waiting again.
  expect(await within(1, keyUsedBy(unused))).toBe(22);
  await card.destroySessionKey(used);
  expect(await within(1000, load(44).then(keyUsedBy))).toBe(44);
});

it('trusts neither of two overlapping loads that got the same slot', async () => {
  nextAnswer = after(5000);
  const slow = load(11).then(keyUsedBy, ({ reason }) => reason);
  await vi.advanceTimersByTimeAsync(1000);
  onCard.clear();
  const quick = await load(22);
  // 22 got slot 1 as well. It is tried only after the late answer for 11 has shown the clash.
  expect([await within(5000, slow), await keyUsedBy(quick)]).toEqual(['card', 'card']);
});

it('costs no call of its own while keys are used as they are loaded', async () => {
  for (const key of [11, 22, 33]) await keyUsedBy(await load(key));
  // One for each use: a key that has its proof is not tried again before the next load.
  expect(xtsCalls).toBe(3);
});

it('makes room on a card that only seemed to be taken out, and keeps the keys in use', async () => {
  await load(11);
  await load(22);
  card.forgetSlots();
  const used = await load(33);
  // 11 and 22 still fill slots 1 and 2, so both loads are refused until these leftovers are freed.
  const others = await Promise.all([load(44), load(55)]);
  expect(await Promise.all([used, ...others].map(keyUsedBy))).toEqual([33, 44, 55]);
  await expect(load(66)).rejects.toMatchObject({ code: 'NO_SK_SPACE' });
});

it('loads a key again whose first load reached the card only while room was made', async () => {
  for (const key of [11, 22, 33]) await load(key);
  card.forgetSlots();
  // Longer than the 500 ms, so room is made while 55 is on its way; its first answer is dropped,
  // and the second load has no delay.
  delays.set(55, 2000);
  const loads = [44, 55].map((key) => load(key).then(keyUsedBy));
  expect(await within(5000, Promise.all(loads))).toEqual([44, 55]);
});
