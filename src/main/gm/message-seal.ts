import type { GmKeyRef, GmKeyring } from './key-service';
import { decryptBytes, encryptBytes } from './object-core';
import { parseHeader, tweakBaseOf } from './object-format';

/** Sent with every message. Others can't be decrypted here. */
export const MESSAGE_SUITE = 'cvl-gm-v1';
/** Texts under one key, and the age at which it is replaced. */
export const EPOCH_MAX_MESSAGES = 1000;
export const EPOCH_MAX_AGE_MS = 30 * 24 * 3600 * 1000;
/** Object number of a file's metadata under the file's own key; the content begins at unit 0. */
export const FILE_META_SEQ = 1;

/** The one message to which a sealed payload belongs. */
export interface MessageIdentity {
  conversationId: string;
  senderUserId: string;
  clientMessageId: string;
}

const contextOf =
  (label: string) =>
  ({ conversationId, senderUserId, clientMessageId }: MessageIdentity): string =>
    [label, conversationId, senderUserId, clientMessageId].join('|');

export const textContext = contextOf('conv-text');
export const fileContentContext = contextOf('conv-file');
export const fileMetaContext = contextOf('conv-file-meta');

/** Gives the sealed object in base64url. `objectSeq` was never used before under this key. */
export async function sealWithKey(
  { card, keys }: GmKeyring,
  { keyId, wrap }: GmKeyRef,
  objectSeq: number,
  plaintext: Uint8Array,
  context: string,
): Promise<string> {
  const tweakBase = tweakBaseOf(objectSeq);
  const object = await keys.withKey(keyId, wrap, (slot) =>
    encryptBytes({ card, slot, keyId, tweakBase, context }, plaintext),
  );
  return Buffer.from(object.buffer, object.byteOffset, object.length).toString('base64url');
}

/** The object was sealed under another key than the one named with it. */
export class KeyMismatchError extends Error {
  constructor() {
    super('key id mismatch');
  }
}

export async function openWithKey(
  { card, keys }: GmKeyring,
  { keyId, wrap }: GmKeyRef,
  sealed: string,
  context: string,
): Promise<Uint8Array> {
  const object = Buffer.from(sealed, 'base64url');
  const header = parseHeader(object, object.length);
  if (header.keyId !== keyId) throw new KeyMismatchError();
  const { tweakBase } = header;
  return keys.withKey(keyId, wrap, (slot) => decryptBytes({ card, slot, keyId, tweakBase, context }, object));
}

/** What a file message says of its file, sealed. */
export interface ConvFileMeta {
  name: string;
  ext: string;
  /** Of the plaintext. */
  size: number;
  sm3: string;
  cipherSize: number;
  chunkSize: number;
}

/** null for anything else. */
export function parseFileMeta(json: string): ConvFileMeta | null {
  let meta: Partial<Record<keyof ConvFileMeta, unknown>>;
  try {
    meta = JSON.parse(json) ?? {};
  } catch {
    return null;
  }
  const { name, ext, size, sm3, cipherSize, chunkSize } = meta;
  const isWhole =
    [name, ext, sm3].every((field) => typeof field === 'string') &&
    [size, cipherSize, chunkSize].every((field) => typeof field === 'number') &&
    (chunkSize as number) > 0;
  return isWhole ? ({ name, ext, size, sm3, cipherSize, chunkSize } as ConvFileMeta) : null;
}
