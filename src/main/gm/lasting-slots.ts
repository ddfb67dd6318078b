import { CardAdapterError } from '@corvel/card-adapter';
import type { GmCardPort } from '@corvel/card-host';
import { GmKeyError } from './key-error';

/** A card port whose slots stand for one key each, for good. */
export interface LastingSlots extends GmCardPort {
  /** Whether the card still has the key of this slot, as far as anybody knows. */
  holds(slot: number): boolean;
  /** The card was taken out, and with it all its keys. Touches no card. */
  forgetSlots(): void;
}

/**
 * A card that is pulled drops its session keys, and once it is back it gives their slots to other keys: whoever still
 * went by an old slot would encrypt under a foreign key. So the slots given out here are numbers that never come
 * again. One whose key is gone fails with "card", without a call.
 */
export function withLastingSlots(port: GmCardPort): LastingSlots {
  /** From the numbers given out to the card's own. */
  const slots = new Map<number, number>();
  let given = 0;
  /** Settles once every key that was asked for is entered above. */
  let loaded: Promise<unknown> = Promise.resolve();
  /** The card's own slots that nobody goes by any more. A card that only seemed to be away still has their keys. */
  const forgotten = new Set<number>();
  let freed: Promise<void> = Promise.resolve();

  const forget = () => {
    for (const own of slots.values()) forgotten.add(own);
    slots.clear();
  };
  const freeForgotten = async () => {
    for (const own of forgotten) {
      forgotten.delete(own);
      await port.destroySessionKey(own).catch(() => undefined);
    }
  };
  const load = <Key extends { slot: number }>(ask: () => Promise<Key>): Promise<Key> => {
    const answer = ask().catch((error) => {
      if (!isStatus(error, 'NO_SK_SPACE')) throw error;
      freed = freed.then(freeForgotten);
      return freed.then(ask);
    });
    const key = answer.then(keep);
    loaded = Promise.allSettled([loaded, key]).then(() => undefined);
    return key;
  };
  const keep = <Key extends { slot: number }>(key: Key): Key => {
    // The card would not give a slot twice: it was away, and nobody has noticed.
    if ([...slots.values()].includes(key.slot)) forget();
    forgotten.delete(key.slot);
    given += 1;
    slots.set(given, key.slot);
    return { ...key, slot: given };
  };
  const cardSlot = (slot: number): number => {
    const own = slots.get(slot);
    if (own === undefined) throw new GmKeyError('card');
    return own;
  };

  return {
    ...port,
    holds: (slot) => slots.has(slot),
    forgetSlots: forget,
    generateSessionKey: (pke) => load(() => port.generateSessionKey(pke)),
    importSessionKey: (wrap) => load(() => port.importSessionKey(wrap)),
    destroySessionKey: async (slot) => {
      const own = slots.get(slot);
      if (slots.delete(slot)) await port.destroySessionKey(own!);
    },
    xtsUnits: async (slot, firstUnit, data, encrypt) => {
      try {
        const result = await port.xtsUnits(cardSlot(slot), firstUnit, data, encrypt);
        // The key may have gone before the call, and another taken its place, of which nobody has heard yet.
        await loaded;
        cardSlot(slot);
        return result;
      } catch (error) {
        if (!isStatus(error, 'KEY_NOT_EXIST')) throw error;
        // It went with all others.
        forget();
        throw new GmKeyError('card', { cause: error });
      }
    },
  };
}

function isStatus(error: unknown, code: string): boolean {
  return error instanceof CardAdapterError && error.code === code;
}
