import { createHash } from 'node:crypto';

/** A card's two public keys, 64 bytes each: X, then Y. */
export interface CardPublicKeys {
  sign: Uint8Array;
  enc: Uint8Array;
}

export function base64url(bytes: Uint8Array): string {
  return Buffer.from(bytes).toString('base64url');
}

export function asciiHexLowercase(data: string | Uint8Array): string {
  return Buffer.from(data).toString('hex');
}

export function bytesOf(text: string, encoding: 'base64url' | 'hex'): Uint8Array {
  return new Uint8Array(Buffer.from(text, encoding));
}

export function sha256B64url(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('base64url');
}

/** The bytes that the transport sends for this body. */
export function bodyBytesOf(body: unknown): Uint8Array {
  return new TextEncoder().encode(body === undefined ? '' : JSON.stringify(body));
}

/** Texts as a card signs them: each in hex, so that none can pass for two, "|" between them, a zero byte last. */
export function fieldsToSign(fields: readonly string[]): Uint8Array {
  return new TextEncoder().encode(`${fields.map(asciiHexLowercase).join('|')}\0`);
}

export function devicePubkeysOf({ sign, enc }: CardPublicKeys): { sign: string; enc: string } {
  return { sign: base64url(sign), enc: base64url(enc) };
}

export function devicePubkeysHashHex({ sign, enc }: CardPublicKeys): string {
  return createHash('sha256').update(sign).update(enc).digest('hex');
}
