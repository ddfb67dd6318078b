/*
 * Holds the request fields that the card endpoints share, and converts public keys from the
 * base64url of requests to the hex of cards on file.
 */
import { z } from 'zod';
import type { CardOnFile } from './cards';

export const id = z.string().min(1).max(200);
export const ofCard = z.object({ cardId: id });
export const ofSerial = z.object({ cardSn: id });

/** 64 bytes in base64url: a public key, or a signature. */
export const raw64 = z.string().regex(/^[\w-]{86}$/);
export const devicePubkeys = z.object({ sign: raw64, enc: raw64 });

export function keysOf({
  sign,
  enc,
}: z.output<typeof devicePubkeys>): Pick<CardOnFile, 'signKey' | 'encKey'> {
  // 86 characters become 64 bytes, and these 128 hex digits, the form in which `hasKeys` compares
  // them.
  const hex = (key: string) => Buffer.from(key, 'base64url').toString('hex');
  return { signKey: hex(sign), encKey: hex(enc) };
}

export function hasKeys(card: Readonly<CardOnFile>, keys: z.output<typeof devicePubkeys>): boolean {
  const { signKey, encKey } = keysOf(keys);
  return card.signKey === signKey && card.encKey === encKey;
}
