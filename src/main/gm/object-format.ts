/**
 * The layout of a "cvl-gm-v1" object: a header of 64 bytes, the plaintext in encrypted units of 4096 bytes, the last
 * one filled up with zeros, and one more unit, the tail, with the length and the digest. Numbers are little-endian.
 */

/** Bytes of one encrypted unit. */
export const GM_UNIT = 4096;
export const GM_HEADER_LEN = 64;
/** Units that one object may use under a key that it shares with others. */
export const GM_TWEAK_SPAN = 2 ** 20;
export const KEY_ID_RE = /^[0-9a-f]{32}$/;

const MAGIC = Buffer.from('CVLG');
const GM_VERSION = 1;
/** SM4-XTS as the card does it, digests with SM3. */
const GM_SUITE_SM4XTS_GB_SM3 = 1;
const TAIL_MAGIC = Buffer.from('CVLT');
const DIGEST_AT = 12;
const DIGEST_END = 44;

export type GmIntegrityReason = 'header' | 'length' | 'key-id' | 'digest' | 'tail';

/** The object was damaged, belongs to another key or place, or was never one. */
export class GmIntegrityError extends Error {
  override readonly name = 'GmIntegrityError';

  constructor(readonly reason: GmIntegrityReason) {
    super(`cvl-gm-v1 integrity: ${reason}`);
  }
}

export interface GmHeader {
  /** 32 digits in small hexadecimal. */
  keyId: string;
  /** Number of the first unit. */
  tweakBase: number;
  plainLength: number;
  /** Without the tail. */
  unitCount: number;
}

/** An empty plaintext has a unit too. */
export function unitCountOf(plainLength: number): number {
  return Math.max(1, Math.ceil(plainLength / GM_UNIT));
}

/** Size of the whole object. */
export function cipherSizeOf(plainLength: number): number {
  return GM_HEADER_LEN + (unitCountOf(plainLength) + 1) * GM_UNIT;
}

/** Where the units of object number `objectSeq` under a shared key begin. No number may be used twice. */
export function tweakBaseOf(objectSeq: number): number {
  const base = objectSeq * GM_TWEAK_SPAN;
  if (!Number.isInteger(objectSeq) || objectSeq < 0 || base > Number.MAX_SAFE_INTEGER - GM_TWEAK_SPAN) {
    throw new RangeError('objectSeq out of range');
  }
  return base;
}

export function checkKeyId(keyId: string): void {
  if (!KEY_ID_RE.test(keyId)) throw new RangeError('keyId');
}

export function encodeHeader({ keyId, tweakBase, plainLength, unitCount }: GmHeader): Uint8Array {
  const head = Buffer.alloc(GM_HEADER_LEN);
  head.set(MAGIC);
  head[4] = GM_VERSION;
  head[5] = GM_SUITE_SM4XTS_GB_SM3;
  head.write(keyId, 8, 'hex');
  head.writeBigUInt64LE(BigInt(tweakBase), 24);
  head.writeBigUInt64LE(BigInt(plainLength), 32);
  head.writeBigUInt64LE(BigInt(unitCount), 40);
  return head;
}

/** `totalLength`: size of the whole object, where it is known. */
export function parseHeader(bytes: Uint8Array, totalLength?: number): GmHeader {
  const head = Buffer.from(bytes.buffer, bytes.byteOffset, Math.min(bytes.length, GM_HEADER_LEN));
  const isObject =
    head.length === GM_HEADER_LEN &&
    head.subarray(0, 4).equals(MAGIC) &&
    head[4] === GM_VERSION &&
    head[5] === GM_SUITE_SM4XTS_GB_SM3;
  if (!isObject) throw new GmIntegrityError('header');

  const [tweakBase, plainLength, unitCount] = [24, 32, 40].map((at) => Number(head.readBigUInt64LE(at))) as [
    number,
    number,
    number,
  ];
  const isSound =
    tweakBase <= Number.MAX_SAFE_INTEGER &&
    plainLength <= Number.MAX_SAFE_INTEGER &&
    unitCount === unitCountOf(plainLength) &&
    (totalLength === undefined || totalLength === cipherSizeOf(plainLength));
  if (!isSound) throw new GmIntegrityError('length');
  return { keyId: head.toString('hex', 8, 24), tweakBase, plainLength, unitCount };
}

/** The tail before its encryption. */
export function tailUnit(plainLength: number, digest: Uint8Array): Uint8Array {
  const tail = Buffer.alloc(GM_UNIT);
  tail.set(TAIL_MAGIC);
  tail.writeBigUInt64LE(BigInt(plainLength), 4);
  tail.set(digest, DIGEST_AT);
  return tail;
}

/** Gives the digest that a decrypted tail holds. */
export function digestOfTail(tail: Uint8Array, plainLength: number): Uint8Array {
  const digest = tail.subarray(DIGEST_AT, DIGEST_END);
  if (!isEqual(tail, tailUnit(plainLength, digest))) throw new GmIntegrityError('tail');
  return digest;
}

export function isEqual(a: Uint8Array, b: Uint8Array): boolean {
  return Buffer.compare(a, b) === 0;
}
