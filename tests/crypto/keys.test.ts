/*
 * Tests the keyring that loads wrapped keys into slots on a card, and the sealing and opening
 * built on it. Each test starts its own encryption setup, whose card can be swapped, pulled or
 * made to fail and whose service keeps a log. A key is made in one keyring and often used in
 * another, because a new keyring has nothing loaded and must go by the stored wrap. Call counts
 * and log entries show which way a key was loaded, and a text that opens again shows that it was
 * sealed under the right key.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { GmKeyRef, GmKeyring } from '../../src/main/gm/key-service';
import { openWithKey, sealWithKey } from '../../src/main/gm/message-seal';
import { encryptBytes } from '../../src/main/gm/object-core';
import { soon } from '../card/soon';
import { type Encryption, startEncryption } from './encryption';

let encryption: Encryption;

beforeEach(async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
  encryption = await startEncryption();
});
afterEach(async () => {
  await encryption.stop();
  vi.restoreAllMocks();
});

const TEXT = new TextEncoder().encode('hello');

async function newKey({ keys }: GmKeyring): Promise<GmKeyRef> {
  const { keyId, wrapSelf } = await keys.createKey({ purpose: 'asset', objectRef: 'test' });
  return { keyId, wrap: wrapSelf };
}

/**
 * The context 'test' is part of the digest, so only texts sealed with that same context open here.
 */
const opened = async (ring: GmKeyring, key: GmKeyRef, sealed: string) =>
  new TextDecoder().decode(await openWithKey(ring, key, sealed, 'test'));

it('ends on one slot when two load the same key at once', async () => {
  const { keyId, wrap } = await newKey(encryption.ring);
  // The ring that made the key has it loaded already, so a second ring is needed for both calls to
  // start without a slot.
  const ring = encryption.keyrings.create();
  const slots = await Promise.all([1, 2].map(() => ring.keys.withKey(keyId, wrap, async (slot) => slot)));
  expect(slots[0]).toBe(slots[1]);
  expect(ring.keys.openCount()).toBe(1);
  // Both calls reach the card before either has a slot to share, which makes two loads. One slot
  // is kept for both callers and the surplus one is destroyed, though not before the callers have
  // gone on, hence the waiting.
  expect(encryption.calls('QCRDGmImportSessionKey')).toBe(2);
  await soon(() => expect(encryption.calls('QCRDGmDestroySessionKey')).toBe(1));
});

it('keeps eight keys loaded, and more only while they are held', async () => {
  const { ring } = encryption;
  const refs: GmKeyRef[] = [];
  // A key stays loaded after it was made, so the ninth pushes an earlier one out and the count
  // ends at eight.
  for (let n = 0; n < 9; n++) refs.push(await newKey(ring));
  expect(ring.keys.openCount()).toBe(8);
  // Nobody may lose a slot that is held, so with nine holds the ring goes over its limit of eight.
  const holds = await Promise.all(refs.map(({ keyId, wrap }) => ring.keys.acquire(keyId, wrap)));
  expect(ring.keys.openCount()).toBe(9);
  const { slot, release } = holds[4]!;
  release();
  // A second release of the same hold changes nothing: the count goes from nine to eight once, not
  // to seven.
  release();
  expect(ring.keys.openCount()).toBe(8);
  // The slot is really gone, not just missing from the count: using it directly fails.
  await expect(ring.card.xtsUnits(slot, 0, new Uint8Array(4096), true)).rejects.toMatchObject({
    reason: 'card',
  });
  // The fourth key is still held through its own entry in `holds`, so releasing it by id leaves it
  // loaded. Only clear() empties the ring despite the holds.
  await ring.keys.release(refs[3]!.keyId);
  expect(ring.keys.openCount()).toBe(8);
  await ring.keys.clear();
  expect(ring.keys.openCount()).toBe(0);
});

it('opens on a replacement card what another card has sealed, once the service has wrapped its key again', async () => {
  const { ring, server, program, keyrings } = encryption;
  const key = await newKey(ring);
  const sealed = await sealWithKey(ring, key, 0, TEXT, 'test');
  program.card.swap();
  encryption.giveCard();
  // With nothing loaded, this ring depends on the wrap in `key`, which was made for the card
  // before the swap.
  const replaced = keyrings.create();
  await expect(opened(replaced, key, sealed)).rejects.toMatchObject({ reason: 'card' });

  const { userId } = server.world.accounts.byPhone('13800000001')!;
  server.world.keys.wrapAgain(key.keyId, userId);
  // The ref still carries the old wrap, so opening has to fetch the new one. The log from here on
  // must show that one request and no other.
  const before = server.log().length;
  expect(await opened(replaced, key, sealed)).toBe('hello');
  expect(server.log().slice(before)).toEqual([
    { method: 'GET', path: `/v1/keys/${key.keyId}/wrap`, status: 200 },
  ]);
});

it('makes the key anew when the service has another recovery key by now', async () => {
  const { ring, server } = encryption;
  // This first key leaves the ring with a recovery key that it goes on using, so the next creation
  // is the one to meet the change.
  await newKey(ring);
  server.world.keys.renewRecoveryKey();
  const before = server.log().length;
  const key = await newKey(ring);
  expect(
    server
      .log()
      .slice(before)
      .map(({ method, status }) => `${method} ${status}`),
  ).toEqual(['POST 409', 'GET 200', 'POST 200']);
  // The second creation made two session keys, one for the refused request and one for the
  // accepted one. The refused one is destroyed, which leaves one loaded key from each creation.
  expect(ring.keys.openCount()).toBe(2);
  expect(encryption.calls('QCRDGmDestroySessionKey')).toBe(1);
  expect(await opened(ring, key, await sealWithKey(ring, key, 0, TEXT, 'test'))).toBe('hello');
});

it.each([
  ['is seen to leave', true],
  ['is back before anybody has looked', false],
])('never seals under a foreign key after a card %s', async (_case, isNoticed) => {
  const { ring, keyrings, program } = encryption;
  const key = await newKey(ring);
  const { keyId } = key;
  const other = keyrings.create();
  const otherKey = await newKey(other);
  // Emptied here so that the other key must be loaded again after the card is back, into the place
  // that became free.
  await other.keys.clear();
  const { slot, release } = await ring.keys.acquire(keyId, key.wrap);

  program.card.pull();
  // In the first case the ring can learn of the removal from the presence events. In the second
  // the card is back at once, and the old slot must be refused without any such event.
  if (isNoticed) await soon(() => expect(encryption.watched.events.at(-1)?.type).toBe('removed'));
  program.card.insert();
  // It takes the place on the card that the first key had.
  const otherSealed = await sealWithKey(other, otherKey, 0, TEXT, 'test');

  // Goes straight to the slot taken before the card left, past the keyring's own loading. Were it
  // accepted, the text would be sealed under the other key while its header names this one.
  const late = encryptBytes({ card: ring.card, slot, keyId, tweakBase: 0, context: 'test' }, TEXT);
  await expect(late).rejects.toMatchObject({ reason: 'card' });
  release();
  const sealed = await sealWithKey(ring, key, 0, TEXT, 'test');
  expect(await opened(keyrings.create(), key, sealed)).toBe('hello');
  expect(await opened(other, otherKey, otherSealed)).toBe('hello');
});

it('loads a key again that the card no longer knows', async () => {
  const { ring, program } = encryption;
  const key = await newKey(ring);
  program.card.fault({ fn: 'QCRDGmXtsUnits', call: 1, how: 28 });
  await expect(sealWithKey(ring, key, 0, TEXT, 'test')).rejects.toMatchObject({ reason: 'card' });
  // The failure makes the ring forget the key, and the sealing isn't repeated by itself. The next
  // call finds nothing loaded, loads the wrap again and succeeds.
  expect(ring.keys.openCount()).toBe(0);
  expect(await opened(ring, key, await sealWithKey(ring, key, 1, TEXT, 'test'))).toBe('hello');
});

it('never seals under a foreign key whose load the card has carried out but not answered', async () => {
  const { ring, keyrings, program } = encryption;
  const other = keyrings.create();
  const otherKey = await newKey(other);
  await other.keys.clear();
  const key = await newKey(ring);
  // Leaves the key loaded, so that the ring still has a slot from before the card was pulled.
  await sealWithKey(ring, key, 0, TEXT, 'test');

  // Inside an operation, so that no presence read sees the card go.
  await encryption.watched.clientCard.real!.gate.run(async () => {
    program.card.pull();
    program.card.insert();
  });
  // The card carries out the load but its answer stays away, so the other key takes a place on the
  // card that no keyring knows of.
  program.card.fault({ fn: 'QCRDGmImportSessionKey', call: 1, how: 'silent-after' });
  // Not awaited, as no answer is coming. The wait below makes sure that the call has reached the
  // card before the sealing starts.
  other.keys.acquire(otherKey.keyId, otherKey.wrap).catch(() => undefined);
  await soon(() => expect(encryption.calls('QCRDGmImportSessionKey')).toBe(1));

  // The old slot is refused instead of sealing under the other key. The attempt after it loads the
  // key again.
  await expect(sealWithKey(ring, key, 1, TEXT, 'test')).rejects.toMatchObject({ reason: 'card' });
  const sealed = await sealWithKey(ring, key, 2, TEXT, 'test');
  expect(await opened(keyrings.create(), key, sealed)).toBe('hello');
});

it('makes keys for a card that was given back to its owner', async () => {
  const { program, keyrings } = encryption;
  // Two swaps bring the first card back.
  for (const _turn of ['away', 'back']) {
    program.card.swap();
    encryption.giveCard();
  }
  const key = await newKey(keyrings.create());
  // Another new ring, so that the wrap itself must load on the returned card, not just the slot
  // left from making the key.
  const ring = keyrings.create();
  expect(await opened(ring, key, await sealWithKey(ring, key, 0, TEXT, 'test'))).toBe('hello');
});
