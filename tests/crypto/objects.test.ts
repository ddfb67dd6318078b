/*
 * Fixes the byte layout of sealed objects and the error for each kind of damage. An object is a
 * header of 64 bytes followed by encrypted units of 4096 bytes, the last of which holds the length
 * and digest of the content. The tests share one key and one slot, loaded before the first of
 * them. Some seal and open with the slot directly, others go through the keyring and base64url
 * text.
 */
import { createHash, randomBytes, randomInt } from 'node:crypto';
import { sm3 } from '@corvel/gm-crypto';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { GmKeyRef } from '../../src/main/gm/key-service';
import { openWithKey, sealWithKey } from '../../src/main/gm/message-seal';
import { decryptBytes, encryptBytes, type GmCipherContext } from '../../src/main/gm/object-core';
import { GmIntegrityError, tweakBaseOf } from '../../src/main/gm/object-format';
import { type Encryption, startEncryption } from './encryption';
import { registerKey } from './stored-object';

let encryption: Encryption;
let key: GmKeyRef;
let cipher: GmCipherContext;

beforeAll(async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  encryption = await startEncryption();
  const { card, keys } = encryption.ring;
  const { keyId, wrapSelf } = await keys.createKey({ purpose: 'asset-lib', objectRef: 'test' });
  key = { keyId, wrap: wrapSelf };
  // The hold is never released, so the slot stays loaded for all the tests that use `cipher`.
  const { slot } = await keys.acquire(keyId, wrapSelf);
  // The header carries this id as given, whatever key is in the slot. Its ascending bytes would
  // show any change of order.
  const named = '000102030405060708090a0b0c0d0e0f';
  cipher = { card, slot, keyId: named, tweakBase: tweakBaseOf(1), context: 'demo' };
});
afterAll(() => encryption.stop());

const hexOf = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex');

it('writes each byte of an object where others look for it', async () => {
  const object = await encryptBytes(cipher, Buffer.from('hello'));
  // Five bytes still fill a whole unit, and the closing unit follows: 64 + 2 * 4096 = 8256.
  expect(object).toHaveLength(8256);
  // Numbers are stored in 8 bytes, lowest byte first: the tweak base of 2^20 reads
  // 0000100000000000 and the length of 5 reads 0500000000000000.
  expect(hexOf(object.subarray(0, 64))).toBe(
    [
      '43564c4701010000',
      '000102030405060708090a0b0c0d0e0f',
      '0000100000000000',
      '0500000000000000',
      '0100000000000000',
      '00'.repeat(16),
    ].join(''),
  );
  const { card, slot, tweakBase } = cipher;
  const body = await card.xtsUnits(slot, tweakBase, object.subarray(64), false);
  expect(hexOf(body.subarray(0, 4096))).toBe(hexOf(Buffer.from('hello')).padEnd(8192, '0'));
  // The closing unit starts with its mark and the length, then the SM3 digest of the context
  // followed directly by the content. That is why another context fails as 'digest'.
  const tail = `${hexOf(Buffer.from('CVLT'))}0500000000000000${hexOf(sm3(Buffer.from('demohello')))}`;
  expect(hexOf(body.subarray(4096))).toBe(tail.padEnd(8192, '0'));
});

it('seals to the very bytes that it always has', async () => {
  const { ring, server, session } = encryption;
  // A fixed key instead of a newly made one. With the same number, context and content, nothing in
  // the object varies, so one hash can stand for all its bytes.
  const { keyId, wrap } = registerKey(server, session.userId, 'a'.repeat(32));
  const stored = { keyId, wrap: Buffer.from(wrap, 'base64url') };
  const object = Buffer.from(await sealWithKey(ring, stored, 3, Buffer.from('hello'), 'demo'), 'base64url');
  expect(createHash('sha256').update(object).digest('hex')).toBe(
    '6a9511b423055795a6d97529e7d09dad36b657e75202fe897fbad3139a8f8917',
  );
});

it.each([0, 1, 4096, 4097, 2 ** 20, 2 ** 20 + 1])('gives %i bytes back', async (length) => {
  const plaintext = new Uint8Array(randomBytes(length));
  const object = await encryptBytes(cipher, plaintext);
  // An empty content still gets one unit: 0 bytes give 64 + 2 * 4096 = 8256, and 4097 bytes give
  // 64 + 3 * 4096 = 12352.
  expect(object).toHaveLength(64 + (Math.max(1, Math.ceil(length / 4096)) + 1) * 4096);
  expect(Buffer.compare(await decryptBytes(cipher, object), plaintext)).toBe(0);
});

it('says what is wrong with an object that is not the expected one', async () => {
  const object = await encryptBytes(cipher, Buffer.from('hello'));
  const digestsBefore = encryption.calls('QCRDGmSm3Init');
  // A tweak base that differs from the header's is refused under the same name as a wrong key id.
  const given: [string, Partial<GmCipherContext>, Uint8Array][] = [
    ['header', {}, object.subarray(0, 63)],
    ['length', {}, object.subarray(0, -1)],
    ['length', {}, Buffer.concat([object, Buffer.alloc(1)])],
    ['key-id', { keyId: 'f'.repeat(32) }, object],
    ['key-id', { tweakBase: tweakBaseOf(2) }, object],
    ['digest', { context: 'demo2' }, object],
  ];
  for (const [reason, other, bytes] of given) {
    await expect(decryptBytes({ ...cipher, ...other }, bytes)).rejects.toMatchObject({ reason });
  }
  // The header alone tells the others.
  expect(encryption.calls('QCRDGmSm3Init')).toBe(digestsBefore + 1);
});

it('gives the same content or a named refusal, whichever byte was changed', async () => {
  const content = new Uint8Array(randomBytes(9000));
  const sealed = Buffer.from(await sealWithKey(encryption.ring, key, 3, content, 'demo'), 'base64url');
  // Every header byte is tried, but only a sample of the body: 9000 bytes make three units and the
  // closing one, 16448 bytes in all.
  const places = [...Array(64).keys(), ...Array.from({ length: 100 }, () => randomInt(64, sealed.length))];
  const outcomes = new Map<string, number[]>();
  for (const place of places) {
    const changed = Buffer.from(sealed);
    // XOR with 1 to 255 never gives the old value back, so the byte really changes.
    changed[place]! ^= randomInt(1, 256);
    const outcome = await openWithKey(encryption.ring, key, changed.toString('base64url'), 'demo').then(
      (opened) => (Buffer.compare(opened, content) === 0 ? 'same' : 'other content'),
      (error) => (error instanceof GmIntegrityError ? error.reason : error.message),
    );
    outcomes.set(outcome, [...(outcomes.get(outcome) ?? []), place]);
  }
  // Header bytes 6, 7 and 48 to 63 aren't checked on opening, so changing them leaves the content
  // as it was. A change at any other tried place must end in a refusal.
  const reserved = [6, 7, ...Array.from({ length: 16 }, (_, i) => 48 + i)];
  expect(outcomes.get('same')).toEqual(reserved);
  // 'key id mismatch' is the message of an error other than GmIntegrityError. 'other content' must
  // not turn up at all.
  expect([...outcomes.keys()].sort()).toEqual([
    'digest',
    'header',
    'key id mismatch',
    'length',
    'same',
    'tail',
  ]);
});
