import { CardRecords } from '../frame/card-records';

/**
 * A reset that the service has allowed. It is there from just before the card's call until the card surely wasn't
 * reset, or is known to have another PIN than the factory's: meanwhile no other PIN may be asked for.
 */
export interface ResetJournal {
  resetOperationId: string;
  cardId: string;
  cardSn: string;
  accountDeviceId: string;
  resetOperationProof: string;
  phase:
    | 'native-call-in-flight'
    | 'native-success-before-outcome-post'
    | 'native-outcome-posted'
    /** The card may have the new PIN already. */
    | 'new-pin-in-flight';
  createdAt: number;
  /** As the server sent it, else in milliseconds since the epoch. */
  expiresAt: unknown;
}

export interface ResetJournalStore {
  put(journal: ResetJournal): void;
  getByCardId(cardId: string): ResetJournal | null;
  clear(cardId: string): void;
}

export class InMemoryResetJournalStore extends CardRecords<ResetJournal> implements ResetJournalStore {
  getByCardId(cardId: string): ResetJournal | null {
    return this.get(cardId);
  }
}
