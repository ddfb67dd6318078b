import { sm2 } from 'sm-crypto-v2';

/** 1 asks for the order C1, C3, C2. */
const C1C3C2 = 1;
const C1_BYTES = 64;
const C3_BYTES = 32;
/** The order of the curve's group: both halves of a signature lie below it. */
const ORDER = 0xfffffffeffffffffffffffffffffffff7203df6b21c6052b53bbf40939d54123n;

const hex = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('hex');
const bytesOf = (text: string) => new Uint8Array(Buffer.from(text, 'hex'));

function checkLength(what: string, bytes: Uint8Array, length: number): void {
  if (bytes.length !== length) throw new RangeError(`${what} has ${length} bytes`);
}

/** The point as the library wants it: with the prefix of an uncompressed one. */
function pointOf(publicKey: Uint8Array): string {
  checkLength('an SM2 public key', publicKey, 64);
  return `04${hex(publicKey)}`;
}

export function sm2KeyPair(): { privateKey: Uint8Array; publicKey: Uint8Array } {
  const pair = sm2.generateKeyPairHex();
  return { privateKey: bytesOf(pair.privateKey), publicKey: bytesOf(pair.publicKey).slice(1) };
}

/** Throws for 32 bytes beyond the curve's order, which are no private key. */
export function sm2PublicKey(privateKey: Uint8Array): Uint8Array {
  checkLength('an SM2 private key', privateKey, 32);
  return bytesOf(sm2.getPublicKeyFromPrivateKey(hex(privateKey))).slice(1);
}

/** Signs the digest of the signer's default identity and the data: r, then s. */
export function sm2Sign(privateKey: Uint8Array, data: Uint8Array): Uint8Array {
  checkLength('an SM2 private key', privateKey, 32);
  return bytesOf(sm2.doSignature(data, hex(privateKey), { hash: true }));
}

export function sm2Verify(publicKey: Uint8Array, data: Uint8Array, signature: Uint8Array): boolean {
  if (publicKey.length !== 64 || signature.length !== 64) return false;
  const half = (from: number) => BigInt(`0x${hex(signature.subarray(from, from + 32))}`);
  if (![half(0), half(32)].every((value) => value > 0n && value < ORDER)) return false;
  try {
    return sm2.doVerifySignature(data, hex(signature), pointOf(publicKey), { hash: true });
  } catch {
    // The key is no point of the curve.
    return false;
  }
}

export function sm2Encrypt(publicKey: Uint8Array, data: Uint8Array): Uint8Array {
  if (data.length === 0) throw new RangeError('SM2 encrypts at least one byte');
  const point = pointOf(publicKey);
  for (;;) {
    const sealed = bytesOf(sm2.doEncrypt(data, point, C1C3C2));
    // A key stream of zeros leaves short data readable: the algorithm asks for another try then.
    if (data.some((byte, i) => byte !== sealed[C1_BYTES + C3_BYTES + i])) return sealed;
  }
}

/** Null for anything that was not encrypted to this key. */
export function sm2Decrypt(privateKey: Uint8Array, sealed: Uint8Array): Uint8Array | null {
  checkLength('an SM2 private key', privateKey, 32);
  if (sealed.length <= C1_BYTES + C3_BYTES) return null;
  try {
    const data = sm2.doDecrypt(hex(sealed), hex(privateKey), C1C3C2, { output: 'array' });
    return data.length > 0 ? data : null;
  } catch {
    // Its first 64 bytes are no point of the curve.
    return null;
  }
}
