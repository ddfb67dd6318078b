import { randomUUID } from 'node:crypto';
import { Refusal } from '../frame/refusal';
import type { Collection, Store } from '../frame/store';

/** A card as the service knows it. Keys are 64 bytes, X then Y, in hex. */
export interface CardOnFile {
  cardId: string;
  cardBindingId: string;
  serial: string;
  /** Whom it belongs to now. */
  userId: string | null;
  signKey: string;
  encKey: string;
  /** Grows when the card's signing key is replaced. */
  keyEpoch: number;
  /** Its activation was confirmed. */
  activated: boolean;
  /** A retired card is lost too, for good. */
  lost: boolean;
  retired: boolean;
  /** What its activation puts into it: 32 bytes in hex, made once. */
  atRestKey?: string;
  /** The id of the card that it replaced. */
  predecessorId?: string;
}

type NewCard = Pick<CardOnFile, 'serial' | 'userId' | 'signKey' | 'encKey'>;

export class Cards {
  private readonly cards: Collection<CardOnFile, 'serial' | 'user'>;

  constructor(private readonly store: Store) {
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

  /** Lost ones too, retired ones not; the oldest first. */
  boundTo(userId: string): readonly Readonly<CardOnFile>[] {
    return this.cards.where('user', userId).filter((card) => !card.retired);
  }

  inService(userId: string): Readonly<CardOnFile> | undefined {
    return this.boundTo(userId).findLast((card) => card.activated && !card.lost);
  }

  /** That card of that account, to read about it; `refusalCode` for any other. */
  owned(cardId: string, userId: string, refusalCode: string): Readonly<CardOnFile> {
    const card = this.get(cardId);
    if (card?.userId !== userId) throw new Refusal(403, refusalCode, 'not a card of this account');
    return card;
  }

  /** The same, to do something with it. */
  usable(cardId: string, userId: string, refusalCode: string): Readonly<CardOnFile> {
    return notLost(this.owned(cardId, userId, refusalCode));
  }

  /** Enters a card, or its new owner and keys; it isn't activated yet. */
  bind(card: NewCard): Readonly<CardOnFile> {
    const known = this.bySerial(card.serial);
    const ids = { cardId: known?.cardId ?? randomUUID(), cardBindingId: randomUUID() };
    const state = { keyEpoch: known?.keyEpoch ?? 0, activated: false, lost: false, retired: false };
    const entry = { ...ids, ...state, ...card };
    this.cards.put(entry.cardId, entry);
    return entry;
  }

  /** Without a client: makes a card its owner's one in service, and retires their others. */
  register(card: NewCard): Readonly<CardOnFile> {
    return this.store.atomically(() => {
      for (const other of card.userId ? this.boundTo(card.userId) : []) this.retire(other.cardId);
      return this.update(this.bind(card).cardId, { activated: true });
    });
  }

  retire(cardId: string): void {
    this.update(cardId, { lost: true, retired: true });
  }

  update(cardId: string, changes: Partial<Omit<CardOnFile, 'cardId'>>): Readonly<CardOnFile> {
    const card = { ...this.get(cardId)!, ...changes };
    this.cards.put(cardId, card);
    return card;
  }

  /** The cards that it replaced, one through the other; the newest first. */
  predecessorsOf(card: Readonly<CardOnFile>): Readonly<CardOnFile>[] {
    const predecessor = card.predecessorId === undefined ? undefined : this.get(card.predecessorId);
    return predecessor ? [predecessor, ...this.predecessorsOf(predecessor)] : [];
  }
}

export function notLost(card: Readonly<CardOnFile>): Readonly<CardOnFile> {
  if (card.lost) throw new Refusal(403, 'F43_LOST_CARD_OP_FORBIDDEN', 'the card was reported lost');
  return card;
}
