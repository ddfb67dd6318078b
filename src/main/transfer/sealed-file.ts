import type { GmKeyRef, GmKeyring } from '../gm/key-service';
import type { GmCipherContext } from '../gm/object-core';

/** A file's content as one object under a key of its own. */
export interface SealedFile {
  ring: GmKeyring;
  key: GmKeyRef;
  /** The object's purpose context. */
  purpose: string;
}

/** Keeps the key on the card while the work runs. */
export function withFileCipher<T>(
  { ring, key: { keyId, wrap }, purpose }: SealedFile,
  work: (cipher: GmCipherContext) => Promise<T>,
): Promise<T> {
  return ring.keys.withKey(keyId, wrap, (slot) =>
    work({ card: ring.card, slot, keyId, tweakBase: 0, context: purpose }),
  );
}
