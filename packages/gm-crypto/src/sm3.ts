/*
 * Computes SM3 digests in two ways: in one call through the runtime's hash, or in steps over a
 * context that a caller can store and continue later. The stepwise path begins with `sm3Init`,
 * hands each returned context to the next `sm3Update` and ends in `sm3Final`, which adds the
 * padding. Both later steps unpack the state with `wordsOf`, run whole blocks through `compress`
 * and leave the context they were given unchanged. All calls share one scratch array for the
 * message schedule, which works because `compress` runs to its end without yielding.
 */
import { createHash } from 'node:crypto';

/** Length of a stored SM3 state: 8 state words, the message length so far, the pending block. */
export const SM3_CONTEXT_BYTES = 104;

/**
 * The state words fill bytes 0 to 31, the length in bytes 32 to 39 and the pending block 40 to
 * 103, all numbers big-endian. Stored contexts depend on this layout.
 */
const LENGTH_AT = 32;
const PENDING_AT = 40;
const BLOCK = 64;

// biome-ignore format: one row for each four words
const START = [
  0x7380166f, 0x4914b2b9, 0x172442d7, 0xda8a0600,
  0xa96f30bc, 0x163138aa, 0xe38dee4d, 0xb0fb0e4e,
];

/** The round constants, already rotated by their round number. */
const ROUND = Int32Array.from({ length: 64 }, (_, j) => {
  const constant = j < 16 ? 0x79cc4519 : 0x7a879d8a;
  const by = j % 32;
  // The rotation repeats after 32 rounds: round 33 turns its constant by 1 bit, rounds 0 and 32
  // not at all.
  return by === 0 ? constant : (constant << by) | (constant >>> (32 - by));
});

/**
 * Refilled for each block. The last round, 63, reads `w[j + 4]`, hence 68 words and not 64.
 */
const words = new Int32Array(68);

/** Takes whole blocks of `data` from `from` to `to` into the eight state words. */
function compress(state: Int32Array, data: Uint8Array, from: number, to: number): void {
  const w = words;
  const t = ROUND;
  for (let at = from; at < to; at += BLOCK) {
    for (let j = 0, i = at; j < 16; j++, i += 4) {
      w[j] = (data[i]! << 24) | (data[i + 1]! << 16) | (data[i + 2]! << 8) | data[i + 3]!;
    }
    for (let j = 16; j < 68; j++) {
      const three = w[j - 3]!;
      const x = w[j - 16]! ^ w[j - 9]! ^ ((three << 15) | (three >>> 17));
      const thirteen = w[j - 13]!;
      w[j] =
        x ^
        ((x << 15) | (x >>> 17)) ^
        ((x << 23) | (x >>> 9)) ^
        ((thirteen << 7) | (thirteen >>> 25)) ^
        w[j - 6]!;
    }

    let a = state[0]!;
    let b = state[1]!;
    let c = state[2]!;
    let d = state[3]!;
    let e = state[4]!;
    let f = state[5]!;
    let g = state[6]!;
    let h = state[7]!;

    for (let j = 0; j < 16; j++) {
      const a12 = (a << 12) | (a >>> 20);
      // The sum may pass 32 bits, but a double still holds it exactly; `| 0` then reduces it
      // modulo 2^32.
      const sum = (a12 + e + t[j]!) | 0;
      const ss1 = (sum << 7) | (sum >>> 25);
      const tt1 = ((a ^ b ^ c) + d + (ss1 ^ a12) + (w[j]! ^ w[j + 4]!)) | 0;
      const tt2 = ((e ^ f ^ g) + h + ss1 + w[j]!) | 0;
      d = c;
      c = (b << 9) | (b >>> 23);
      b = a;
      a = tt1;
      h = g;
      g = (f << 19) | (f >>> 13);
      f = e;
      e = tt2 ^ ((tt2 << 9) | (tt2 >>> 23)) ^ ((tt2 << 17) | (tt2 >>> 15));
    }
    for (let j = 16; j < 64; j++) {
      const a12 = (a << 12) | (a >>> 20);
      const sum = (a12 + e + t[j]!) | 0;
      const ss1 = (sum << 7) | (sum >>> 25);
      // From round 16 on, the first function takes the majority of each bit of a, b and c, and the
      // second picks the bit of f where e has a 1, that of g where it has a 0.
      const tt1 = (((a & b) | (c & (a | b))) + d + (ss1 ^ a12) + (w[j]! ^ w[j + 4]!)) | 0;
      const tt2 = ((g ^ (e & (f ^ g))) + h + ss1 + w[j]!) | 0;
      d = c;
      c = (b << 9) | (b >>> 23);
      b = a;
      a = tt1;
      h = g;
      g = (f << 19) | (f >>> 13);
      f = e;
      e = tt2 ^ ((tt2 << 9) | (tt2 >>> 23)) ^ ((tt2 << 17) | (tt2 >>> 15));
    }

    // The old state is folded in by XOR, not by addition as in SHA-256.
    state[0]! ^= a;
    state[1]! ^= b;
    state[2]! ^= c;
    state[3]! ^= d;
    state[4]! ^= e;
    state[5]! ^= f;
    state[6]! ^= g;
    state[7]! ^= h;
  }
}

function wordsOf(context: Uint8Array): { state: Int32Array; view: DataView } {
  if (context.length !== SM3_CONTEXT_BYTES) {
    throw new RangeError(`an SM3 context has ${SM3_CONTEXT_BYTES} bytes`);
  }
  const view = new DataView(context.buffer, context.byteOffset, context.length);
  const state = new Int32Array(8);
  for (let i = 0; i < 8; i++) state[i] = view.getInt32(i * 4);
  return { state, view };
}

export function sm3Init(): Uint8Array {
  const context = new Uint8Array(SM3_CONTEXT_BYTES);
  const view = new DataView(context.buffer);
  START.forEach((word, i) => {
    view.setUint32(i * 4, word);
  });
  return context;
}

/** The context after `data`. The one given stays as it is, so that a stored one can be used again. */
export function sm3Update(context: Uint8Array, data: Uint8Array): Uint8Array {
  const next = new Uint8Array(context);
  const { state, view } = wordsOf(next);
  const length = view.getBigUint64(LENGTH_AT);
  // The fill of the pending block is not stored but follows from the length: after 70 bytes, 6 are
  // pending.
  const pending = Number(length % BigInt(BLOCK));
  view.setBigUint64(LENGTH_AT, length + BigInt(data.length));

  let from = 0;
  if (pending > 0) {
    from = Math.min(BLOCK - pending, data.length);
    next.set(data.subarray(0, from), PENDING_AT + pending);
    // The block is still not full, so no state word has changed and the copy is complete as it is.
    if (pending + from < BLOCK) return next;
    compress(state, next, PENDING_AT, PENDING_AT + BLOCK);
  }
  // With 10 bytes pending and 200 new ones, `from` is 54 and `to` is 54 + 128 = 182; the last 18
  // bytes become the new pending block.
  const to = from + Math.floor((data.length - from) / BLOCK) * BLOCK;
  compress(state, data, from, to);
  for (let i = 0; i < 8; i++) view.setInt32(i * 4, state[i]!);
  // The rest of the last block is cleared: equal messages have equal contexts, however they were cut.
  next.fill(0, PENDING_AT);
  next.set(data.subarray(to), PENDING_AT);
  return next;
}

export function sm3Final(context: Uint8Array): Uint8Array {
  const { state, view } = wordsOf(context);
  const length = view.getBigUint64(LENGTH_AT);
  const pending = Number(length % BigInt(BLOCK));
  // The padding needs 9 bytes: the 0x80 mark and the 8-byte length. With 55 pending bytes one
  // block is just enough; with 56 a second one is needed.
  const end = new Uint8Array(pending < BLOCK - 8 ? BLOCK : 2 * BLOCK);
  end.set(context.subarray(PENDING_AT, PENDING_AT + pending));
  end[pending] = 0x80;
  // SM3 closes with the message length in bits, while the context counts bytes.
  new DataView(end.buffer).setBigUint64(end.length - 8, length * 8n);
  compress(state, end, 0, end.length);

  const digest = new Uint8Array(32);
  const out = new DataView(digest.buffer);
  for (let i = 0; i < 8; i++) out.setInt32(i * 4, state[i]!);
  return digest;
}

/** The runtime's own, which is faster; but it never shows its state. */
export function sm3(data: Uint8Array): Uint8Array {
  return new Uint8Array(createHash('sm3').update(data).digest());
}
