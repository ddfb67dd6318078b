import { randomUUID } from 'node:crypto';
import type { Collection, Store } from '../frame/store';

/** A card as the service knows it. Keys are 64 bytes, X then Y, in hex. */
export interface CardOnFile {
  cardId: string;
  serial: string;
  /** Whom it belongs to now. */
  userId: string | null;
  signKey: string;
  encKey: string;
  /** Grows when the card's signing key is replaced. */
  keyEpoch: number;
}

export class Cards {
  private readonly cards: Collection<CardOnFile, 'serial' | 'user'>;

  constructor(store: Store) {
    this.cards = store.collection('cards', {
      serial: (card: CardOnFile) => card.serial,
      user: (card: CardOnFile) => card.userId,
    });
  }

  get(cardId: string): Readonly<CardOnFile> | undefined {
    return this.cards.get(cardId);
  }

  bySerial(serial: string): Readonly<CardOnFile> | undefined {
    return this.cards.first('serial', serial);
  }

  ofUser(userId: string): readonly Readonly<CardOnFile>[] {
    return this.cards.where('user', userId);
  }

  /** Enters a card, or its new owner and keys. */
  register(card: Omit<CardOnFile, 'cardId' | 'keyEpoch'>): Readonly<CardOnFile> {
    const known = this.bySerial(card.serial);
    const entry = { cardId: known?.cardId ?? randomUUID(), keyEpoch: known?.keyEpoch ?? 0, ...card };
    this.cards.put(entry.cardId, entry);
    return entry;
  }
}
