import type { KeyClient } from './key-client';
import { type GmKeyring, GmKeyService } from './key-service';
import type { LastingSlots } from './lasting-slots';
import { type VerifiedCardKeys, type VerifiedCardKeysDeps, verifiedCardKeys } from './verified-card-keys';

/** Makes every key registry of the client, over the one card. */
export interface Keyrings {
  /** For a data scope of its own; its owner clears its keys when the scope ends. */
  create(): GmKeyring;
  /** For an area whose keys last as long as the same card stays verified. */
  ofVerifiedCard(deps: VerifiedCardKeysDeps): VerifiedCardKeys;
}

export function createKeyrings(card: LastingSlots, client: KeyClient): Keyrings {
  const create = () => ({ card, keys: new GmKeyService({ card, client }) });
  return { create, ofVerifiedCard: (deps) => verifiedCardKeys(create, deps) };
}
