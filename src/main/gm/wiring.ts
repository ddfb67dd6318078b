import type { GmCardPort } from '@corvel/card-host';
import type { KeyClient } from './key-client';
import { type GmKeyring, GmKeyService } from './key-service';
import { withLastingSlots } from './lasting-slots';

/** Makes every key registry of the client, over the one card. */
export interface Keyrings {
  /** For a data scope of its own; its keys are cleared when the scope ends. */
  create(): GmKeyring;
  /** All registries forget their slots at once. */
  onCardRemoved(): void;
}

export function createKeyrings(port: GmCardPort, client: KeyClient): Keyrings {
  const card = withLastingSlots(port);
  return {
    create: () => ({ card, keys: new GmKeyService({ card, client }) }),
    onCardRemoved: () => card.forgetSlots(),
  };
}
