/*
 * Exercises the cryptographic port of a watched card: session keys, numbered encryption units,
 * digests, batches and what a card event does to held keys. Before each test a program and a
 * client start, and the test begins once the pages were told of the inserted card. Presence reads
 * run between operations, so several tests count driver calls or wait for such a read. Afterwards
 * the client stops before the program's folder is removed, because its host still works on that
 * folder.
 */
import { randomBytes } from 'node:crypto';
import { GmCardUnavailableError, makeAdapterGmPort } from '@corvel/card-host';
import { sm3 } from '@corvel/gm-crypto';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  type CardHostProgram,
  cardHostProgram,
  startWatchedCard,
  type WatchedCard,
} from './card-host-process';
import { soon } from './soon';

/** Driver calls of one presence read after a card operation. */
const READ = 3;

let program: CardHostProgram;
let client: WatchedCard;

/**
 * Compares the whole list, which starts empty for each client, so this also serves a second client
 * started within a test.
 */
const ready = () =>
  soon(() => expect(client.events.map(({ type }) => type)).toEqual(['detecting', 'inserted']));

beforeEach(async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  program = cardHostProgram();
  client = startWatchedCard(program);
  await ready();
});
afterEach(async () => {
  await client.stop();
  program.remove();
  vi.restoreAllMocks();
});

it('encrypts under a key that only this card opens, each unit by its number', async () => {
  const { gm, card } = client;
  const { slot, wrap } = await gm.generateSessionKey(await gm.encPublicKey());
  const plain = new Uint8Array(randomBytes(3 * 4096));
  const sealed = await gm.xtsUnits(slot, 7, plain, true);
  expect(sealed).not.toEqual(plain);

  // The wrapped form brings the same key back under another slot, which is why the second slot can
  // decrypt what the first one encrypted.
  const again = (await gm.importSessionKey(wrap)).slot;
  // The three units of 4096 bytes carry the numbers 7, 8 and 9. Leaving out the first 4096 bytes
  // means starting at 8; any other start would not give the plain bytes back.
  expect(await gm.xtsUnits(again, 8, sealed.subarray(4096), false)).toEqual(plain.subarray(4096));
  await gm.destroySessionKey(again);
  await expect(gm.xtsUnits(again, 8, sealed, false)).rejects.toMatchObject({ reason: 'card' });
  // No number of this port means anything to the card itself.
  const adapter = client.clientCard.real!.supervisor.getAdapter()!;
  await expect(adapter.gm.xtsUnits({ slot }, 7, plain, true)).rejects.toMatchObject({
    code: 'INVALID_PARAM',
  });
  await expect(gm.xtsUnits(slot, 0, new Uint8Array(4097), true)).rejects.toMatchObject({
    code: 'INVALID_PARAM',
  });
  // The wrapped key was made for the public key of the card now gone, so the other card can't
  // decrypt it.
  card.swap();
  await expect(gm.importSessionKey(wrap)).rejects.toMatchObject({ code: 'SM2_DEC_FAIL' });
});

it('goes on with a digest begun before the card host was killed', async () => {
  const { gm, hosts } = client;
  const parts = [randomBytes(100_000), randomBytes(33)];
  // The running state of the digest comes back in `begun` and is held here, not in the host.
  // 100,000 bytes are 1562 blocks of 64 and 32 bytes over, so the state must carry a partial block
  // to the new process as well.
  const begun = await gm.sm3Update(await gm.sm3Init(), parts[0]!);
  hosts[0]?.kill();
  await soon(() => expect(hosts).toHaveLength(2));
  const digest = await gm.sm3Final(await gm.sm3Update(begun, parts[1]!));
  expect(digest).toEqual(sm3(Buffer.concat(parts)));
});

it('makes room for keys on a card that earlier runs left full, and keeps its own', async () => {
  const pke = await client.gm.encPublicKey();
  // As one batch the 128 keys pay for a single presence read instead of one each.
  await client.gm.batch(async () => {
    for (let key = 0; key < 128; key++) await client.gm.generateSessionKey(pke);
  });
  // All 128 keys belong to this running client, so none may be dropped to make room.
  await expect(client.gm.generateSessionKey(pke)).rejects.toMatchObject({ code: 'NO_SK_SPACE' });

  await client.stop();
  // The same program means the same card, still full, but the new client holds none of those keys
  // and may clear them away.
  client = startWatchedCard(program);
  await ready();
  // Asked for at once, the three must get different slots: making room for one must not take a key
  // just given to another.
  const [first, ...others] = await Promise.all([1, 2, 3].map(() => client.gm.generateSessionKey(pke)));
  expect(new Set([first, ...others].map((key) => key?.slot)).size).toBe(3);
  expect(await client.gm.xtsUnits(first!.slot, 0, new Uint8Array(4096), true)).toHaveLength(4096);
});

it('pays for one presence read a batch, and reports a card pulled meanwhile right after it', async () => {
  const { gm, card, events } = client;
  const callsOf = async (work: () => Promise<unknown>) => {
    // An operation waits for the presence read after the one before.
    const callsSoFar = () => gm.batch(async () => card.log().length);
    // The empty batch that takes the count is itself followed by a read. With L calls logged,
    // `before` is L + 3; after work of 20 calls and one read the log has L + 26, which gives 23.
    const before = (await callsSoFar()) + READ;
    await work();
    return (await callsSoFar()) - before;
  };
  // One init, 18 updates and one final make 20 driver calls.
  const digest = async () => {
    let ctx = await gm.sm3Init();
    for (let part = 0; part < 18; part++) ctx = await gm.sm3Update(ctx, new Uint8Array(64));
    return gm.sm3Final(ctx);
  };
  expect(await callsOf(() => gm.batch(digest))).toBe(20 + READ);
  // Outside a batch each of the 20 calls is followed by a read of its own: 20 + 60 = 80.
  expect(await callsOf(digest)).toBe(20 + 20 * READ);

  const cut = gm.batch(async () => {
    await gm.sm3Init();
    card.pull();
    await digest();
  });
  await expect(cut).rejects.toMatchObject({ code: 'CARD_NOT_EXIST' });
  // An empty batch needs no card. It waits for the read that follows the failed batch, and by then
  // the removal must have been told.
  await gm.batch(async () => undefined);
  expect(events.at(-1)).toMatchObject({ type: 'removed' });
});

it('tells the hosts of a card event after the pages, with its keys forgotten', async () => {
  const { gm, card, events, clientCard } = client;
  const { slot } = await gm.generateSessionKey(await gm.encPublicKey());
  const heard: unknown[] = [];
  // Notes three things at the moment of the call: the event, the last one the pages got, and
  // whether the port still holds the key.
  clientCard.onEvent(({ type }) => heard.push([type, events.at(-1)?.type, gm.holds(slot)]));
  card.pull();
  await soon(() => expect(heard).toEqual([['removed', 'removed', false]]));
});

it('says so when there is no card host', async () => {
  const gm = makeAdapterGmPort(
    () => null,
    (operation) => operation(),
  );
  await expect(gm.sm3Init()).rejects.toThrow(GmCardUnavailableError);
});
