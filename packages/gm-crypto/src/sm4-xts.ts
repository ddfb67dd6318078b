import { createCipheriv, createDecipheriv } from 'node:crypto';

/** What one tweak number covers. */
export const XTS_UNIT_BYTES = 4096;

const BLOCK = 16;
const WORDS = BLOCK / 4;

/** Units are worked on in steps that stay close to the processor. */
const STEP_BYTES = 16 * XTS_UNIT_BYTES;

function ecb(key: Uint8Array, encrypt: boolean) {
  const cipher = encrypt ? createCipheriv('sm4-ecb', key, null) : createDecipheriv('sm4-ecb', key, null);
  return cipher.setAutoPadding(false);
}

/**
 * The masks of all blocks. `first` holds the encrypted tweak of each unit; every further block of a
 * unit takes its predecessor's mask times x. This form of the mode counts bits from the top of the
 * first byte, so the product is a shift towards the end, with 0xE1 folded into the first byte.
 * The words lie in memory order (little-endian): a bit that leaves a byte enters the next one on top.
 */
function masks(first: Uint8Array, blocksPerUnit: number): Uint32Array {
  const units = first.length / BLOCK;
  const all = new Uint32Array(units * blocksPerUnit * WORDS);
  const view = new DataView(first.buffer, first.byteOffset, first.length);
  let at = 0;
  for (let unit = 0; unit < units; unit++) {
    let a = view.getInt32(unit * BLOCK, true);
    let b = view.getInt32(unit * BLOCK + 4, true);
    let c = view.getInt32(unit * BLOCK + 8, true);
    let d = view.getInt32(unit * BLOCK + 12, true);
    for (let block = 0; block < blocksPerUnit; block++) {
      all[at++] = a;
      all[at++] = b;
      all[at++] = c;
      all[at++] = d;
      const folded = -((d >>> 24) & 1) & 0xe1;
      d = ((d >>> 1) & 0x7f7f7f7f) | ((d & 0x00010101) << 15) | ((c >>> 17) & 0x80);
      c = ((c >>> 1) & 0x7f7f7f7f) | ((c & 0x00010101) << 15) | ((b >>> 17) & 0x80);
      b = ((b >>> 1) & 0x7f7f7f7f) | ((b & 0x00010101) << 15) | ((a >>> 17) & 0x80);
      a = (((a >>> 1) & 0x7f7f7f7f) | ((a & 0x00010101) << 15)) ^ folded;
    }
  }
  return all;
}

function xor(words: Uint32Array, mask: Uint32Array): void {
  for (let i = 0; i < words.length; i++) words[i]! ^= mask[i]!;
}

/** The bytes as words: a view where they lie on a word's border, else a copy. */
function asWords(bytes: Uint8Array): Uint32Array {
  const aligned = bytes.byteOffset % 4 === 0 ? bytes : new Uint8Array(bytes);
  return new Uint32Array(aligned.buffer, aligned.byteOffset, aligned.length / 4);
}

function xts(
  key: Uint8Array,
  tweaks: Uint8Array,
  unitBytes: number,
  data: Uint8Array,
  encrypt: boolean,
): Uint8Array {
  if (key.length !== 32) throw new RangeError('an SM4-XTS key is a pair of keys, 32 bytes');
  const first = ecb(key.subarray(16), true).update(tweaks);
  const cipher = ecb(key.subarray(0, 16), encrypt);
  const result = new Uint8Array(data.length);
  const units = Math.max(1, Math.floor(STEP_BYTES / unitBytes));
  for (let unit = 0; unit * BLOCK < first.length; unit += units) {
    const from = unit * unitBytes;
    const mask = masks(first.subarray(unit * BLOCK, (unit + units) * BLOCK), unitBytes / BLOCK);
    const masked = new Uint8Array(data.subarray(from, from + units * unitBytes));
    xor(asWords(masked), mask);
    const words = asWords(cipher.update(masked));
    xor(words, mask);
    result.set(new Uint8Array(words.buffer, words.byteOffset, words.byteLength), from);
  }
  return result;
}

/** One data unit of any number of whole blocks under a given 16-byte tweak. */
export function sm4Xts(key: Uint8Array, tweak: Uint8Array, data: Uint8Array, encrypt: boolean): Uint8Array {
  if (tweak.length !== BLOCK) throw new RangeError('an SM4-XTS tweak has 16 bytes');
  if (data.length === 0 || data.length % BLOCK !== 0) throw new RangeError('SM4-XTS takes whole blocks');
  return xts(key, tweak, data.length, data, encrypt);
}

/** Whole units of 4096 bytes. The tweak of each is its number, counted on from `firstUnit`. */
export function sm4XtsUnits(
  key: Uint8Array,
  firstUnit: bigint,
  data: Uint8Array,
  encrypt: boolean,
): Uint8Array {
  if (data.length % XTS_UNIT_BYTES !== 0) throw new RangeError('SM4-XTS takes whole units of 4096 bytes');
  if (data.length === 0) return new Uint8Array();
  const units = data.length / XTS_UNIT_BYTES;
  const tweaks = new Uint8Array(units * BLOCK);
  const view = new DataView(tweaks.buffer);
  for (let unit = 0; unit < units; unit++) {
    view.setBigUint64(unit * BLOCK, firstUnit + BigInt(unit), true);
  }
  return xts(key, tweaks, XTS_UNIT_BYTES, data, encrypt);
}
