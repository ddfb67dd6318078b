/**
 * Objects as they lie in the users' data since long ago, made with nothing of the client's own: where a name, a number
 * or a place in it changes there, these no longer open.
 */
import { sm2Encrypt, sm3, sm4XtsUnits } from '@corvel/gm-crypto';
import type { Server } from '../client/server';

/** The one key of them all. */
const KEY = Buffer.from('5a17c3e08b4d29f6a1705ce3924bd86f0e7739c5d2a84b16f3609d58be214c7a', 'hex');

export interface StoredObject {
  /** 32 digits in small hexadecimal. */
  keyId: string;
  /** What the object is, as its digest holds it. */
  context: string;
  /** Its number among those under one key, each of which has 2^20 tweaks. */
  seq: number;
  /** At most 4096 bytes. */
  plain: string;
}

export function storedObject({ keyId, context, seq, plain }: StoredObject): Buffer {
  const number = (value: number) => {
    const bytes = Buffer.alloc(8);
    bytes.writeBigUInt64LE(BigInt(value));
    return bytes;
  };
  const text = Buffer.from(plain);
  const firstTweak = seq * 2 ** 20;
  const units = Buffer.alloc(2 * 4096);
  units.set(text);
  const tail = [Buffer.from('CVLT'), number(text.length), sm3(Buffer.from(context + plain))];
  units.set(Buffer.concat(tail), 4096);
  return Buffer.concat([
    Buffer.from('CVLG\x01\x01\0\0'),
    Buffer.from(keyId, 'hex'),
    ...[firstTweak, text.length, 1].map(number),
    Buffer.alloc(16),
    sm4XtsUnits(KEY, BigInt(firstTweak), units, true),
  ]);
}

/** Has the service hold their key under that id. Gives it as files name it, for the account's card. */
export function registerKey(
  { world: { keys } }: Server,
  userId: string,
  keyId: string,
  conversationId: string | null = null,
): { keyId: string; wrap: string } {
  const { epoch: rEpoch, publicKey } = keys.recoveryKey();
  const wrapR = Buffer.from(sm2Encrypt(Buffer.from(publicKey, 'hex'), KEY)).toString('base64url');
  const key = { keyId, purpose: 'test', objectRef: 'test', conversationId, rEpoch, wrapR };
  const { wrap } = keys.register(key, userId);
  return { keyId, wrap };
}
