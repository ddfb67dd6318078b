/** Between the vault's terms and those of encrypted objects: each version of an asset is one, under its own key. */
import { decryptFileStream } from '../../gm/decrypt-file';
import type { GmKeyring } from '../../gm/key-service';
import type { GmCipherContext } from '../../gm/object-core';
import type { OnChunk } from '../vault-assets-port';
import { type ContentDigest, keyOf, type StoredKey } from './schema';

/** Which content an object is. Its digest covers id and version, so it opens as no other. */
export interface ContentBinding {
  assetId: string;
  version: number;
  key: StoredKey;
}

/** Made on the card, and registered with the service. */
export async function newAssetKey({ keys }: GmKeyring, assetId: string): Promise<StoredKey> {
  const { keyId, wrapSelf } = await keys.createKey({ purpose: 'asset', objectRef: assetId });
  return { keyId, wrap: Buffer.from(wrapSelf).toString('base64url') };
}

/** The key stays on the card while `work` runs. */
export function withContentContext<T>(
  { card, keys }: GmKeyring,
  { assetId, version, key }: ContentBinding,
  work: (cipher: GmCipherContext) => Promise<T>,
): Promise<T> {
  const { keyId, wrap } = keyOf(key);
  const context = `asset|${assetId}|${version}`;
  return keys.withKey(keyId, wrap, (slot) => work({ card, slot, keyId, tweakBase: 0, context }));
}

/** The chunks come before the object is known to be sound. */
export async function decryptContent(
  ring: GmKeyring,
  binding: ContentBinding,
  path: string,
  onChunk: OnChunk,
): Promise<ContentDigest> {
  const decrypt = (cipher: GmCipherContext) =>
    decryptFileStream(cipher, path, onChunk, { plainDigest: true });
  return digestOf(await withContentContext(ring, binding, decrypt));
}

/** Of work that was asked for its `plainDigest`. */
export function digestOf({
  plainLength,
  plainSm3,
}: {
  plainLength: number;
  plainSm3: string | null;
}): ContentDigest {
  return { size: plainLength, sm3: plainSm3! };
}

export function isSameContent(a: ContentDigest, b: ContentDigest): boolean {
  return a.size === b.size && a.sm3 === b.sm3;
}
