/*
 * Tests SM2, SM3 and SM4-XTS in two ways: against fixed values, which catch a mistake that both
 * directions share, and with random data, where signing must match verifying and encrypting must
 * match decrypting. The SM3 tests cut the input at many places, since the stored context has to
 * carry a partly filled block. The unit tests tie `sm4XtsUnits` to `sm4Xts`, one unit and tweak at
 * a time.
 */
import { randomBytes } from 'node:crypto';
import { expect, it } from 'vitest';
import {
  sm2Decrypt,
  sm2Encrypt,
  sm2KeyPair,
  sm2Sign,
  sm2Verify,
  sm3,
  sm3Final,
  sm3Init,
  sm3Update,
  sm4Xts,
  sm4XtsUnits,
} from './index';

const bytes = (hex: string) => new Uint8Array(Buffer.from(hex.replaceAll(' ', ''), 'hex'));
const text = (value: string) => new TextEncoder().encode(value);
/**
 * Lets null through, so that a refused result shows as null in a comparison instead of throwing
 * here.
 */
const hex = (value: Uint8Array | null) => value && Buffer.from(value).toString('hex');

it('accepts a signature made elsewhere, and nothing near it', () => {
  const key = bytes(
    '09F9DF311E5421A150DD7D161E4BC5C672179FAD1833FC076BB08FF356F35020 CCEA490CE26775A52DC6EA718CC1AA600AED05FBF35E084A6632F6072DA9AD13',
  );
  const signature = bytes(
    'F5A03B0648D2C4630EEAC513E1BB81A15944DA3827D5B74143AC7EACEEE720B3 B1B6AA29DF212FD8763182BC0D421CA1BB9038FD1F7F42D4840B69C485BBC1AA',
  );
  expect(sm2Verify(key, text('message digest'), signature)).toBe(true);
  expect(sm2Verify(key, text('message digesT'), signature)).toBe(false);
  expect(sm2Verify(key, text('message digest'), signature.toReversed())).toBe(false);
  expect(sm2Verify(key, text('message digest'), new Uint8Array(64))).toBe(false);
  expect(sm2Verify(new Uint8Array(64), text('message digest'), signature)).toBe(false);
});

it('signs what it verifies, for that key and data only', () => {
  const { privateKey, publicKey } = sm2KeyPair();
  expect([privateKey.length, publicKey.length]).toEqual([32, 64]);
  const data = randomBytes(300);
  const signature = sm2Sign(privateKey, data);
  expect(signature).toHaveLength(64);
  expect(sm2Verify(publicKey, data, signature)).toBe(true);
  expect(sm2Verify(publicKey, data.subarray(1), signature)).toBe(false);
  expect(sm2Verify(sm2KeyPair().publicKey, data, signature)).toBe(false);
});

it('encrypts 32 bytes to 128 that only the right key opens', () => {
  const { privateKey, publicKey } = sm2KeyPair();
  const data = new Uint8Array(randomBytes(32));
  const sealed = sm2Encrypt(publicKey, data);
  expect(sealed).toHaveLength(128);
  expect(sm2Decrypt(privateKey, sealed)).toEqual(data);
  expect(sm2Decrypt(sm2KeyPair().privateKey, sealed)).toBeNull();
  // `with` gives a changed copy, so `sealed` stays whole for the next checks. One flipped bit,
  // near either end, must give null and not altered data.
  expect(sm2Decrypt(privateKey, sealed.with(127, sealed[127]! ^ 1))).toBeNull();
  expect(sm2Decrypt(privateKey, sealed.with(3, sealed[3]! ^ 1))).toBeNull();
  expect(sm2Decrypt(privateKey, sealed.subarray(0, 96))).toBeNull();
});

it('continues an SM3 digest from its stored context, wherever it was cut', () => {
  const stored = sm3Update(sm3Init(), text('a'));
  expect(stored).toHaveLength(104);
  const digest = '66c7f0f462eeedd9d1f2d46bdc10e4e24167c4875cf2f7a2297da02b8f4ba8e0';
  // The clone shows that the context is complete in its 104 bytes and needs nothing kept
  // elsewhere.
  expect(hex(sm3Final(sm3Update(structuredClone(stored), text('bc'))))).toBe(digest);
  // A context is a value: using it once more gives the same again, also as it comes out of a file.
  const read = Buffer.from(stored);
  for (const _time of [1, 2]) expect(hex(sm3Final(sm3Update(read, text('bc'))))).toBe(digest);

  const data = new Uint8Array(randomBytes(400));
  const whole = hex(sm3(data));
  // Cuts the 400 bytes into two equal pieces and a rest: 0 gives two empty pieces and the whole,
  // 64 gives 64, 64 and 272, and 200 leaves an empty rest.
  for (let cut = 0; cut <= 200; cut++) {
    const parts = [data.subarray(0, cut), data.subarray(cut, 2 * cut), data.subarray(2 * cut)];
    // `reduce` also passes an index and the array, so a further parameter of `sm3Update` would
    // receive them here.
    expect(hex(sm3Final(parts.reduce(sm3Update, sm3Init())))).toBe(whole);
  }
  // Lengths around the 64-byte block. Padding takes at least 9 bytes, so 55 still fits into one
  // block (55 + 9 = 64), while 56 needs a second.
  for (const length of [0, 1, 55, 56, 63, 64, 65, 400]) {
    const part = data.subarray(0, length);
    expect(hex(sm3Final(sm3Update(sm3Init(), part)))).toBe(hex(sm3(part)));
  }
});

it('computes the national form of SM4-XTS', () => {
  const key = bytes('2B7E151628AED2A6ABF7158809CF4F3C 000102030405060708090A0B0C0D0E0F');
  const tweak = bytes('F0F1F2F3F4F5F6F7F8F9FAFBFCFDFEFF');
  const plain = bytes('6BC1BEE22E409F96E93D7E117393172A AE2D8A571E03AC9C9EB76FAC45AF8E51');
  const sealed = bytes('E9538251C71D7B80BBE4483FEF497BD1 2C5C581BD6242FC51E08964FB4F60FDB');
  expect(hex(sm4Xts(key, tweak, plain, true))).toBe(hex(sealed));
  expect(hex(sm4Xts(key, tweak, sealed, false))).toBe(hex(plain));
});

it('gives each unit its own number as tweak, so that units can be read alone', () => {
  const key = new Uint8Array(randomBytes(32));
  // Off a word's border, as a part of a larger buffer may lie.
  const data = new Uint8Array(randomBytes(35 * 4096 + 1)).subarray(1);
  // The units run across 2 ** 53: unit 4 has the number 2 ** 53 + 1, which a plain number can't
  // hold, so unit numbers must stay bigints throughout.
  const first = 2n ** 53n - 3n;
  const sealed = sm4XtsUnits(key, first, data, true);
  expect(sealed).toHaveLength(data.length);
  expect(hex(sm4XtsUnits(key, first, sealed, false))).toBe(hex(data));
  for (const unit of [0, 1, 16, 34]) {
    const part = (all: Uint8Array) => all.subarray(unit * 4096, (unit + 1) * 4096);
    const tweak = new Uint8Array(16);
    // The unit number lies little-endian in the first 8 bytes of the tweak; the other 8 stay zero.
    new DataView(tweak.buffer).setBigUint64(0, first + BigInt(unit), true);
    expect(hex(sm4Xts(key, tweak, part(data), true))).toBe(hex(part(sealed)));
    expect(hex(sm4XtsUnits(key, first + BigInt(unit), part(sealed), false))).toBe(hex(part(data)));
  }
  // One byte less than 35 units, 143359 instead of 143360, isn't a whole number of units and must
  // be refused.
  expect(() => sm4XtsUnits(key, 0n, data.subarray(1), true)).toThrow(RangeError);
});
