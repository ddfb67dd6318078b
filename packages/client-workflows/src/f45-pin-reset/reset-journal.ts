import { CardRecords } from '../frame/card-records';

/** A reset that the server has allowed, from just before the card's call until the server knows how it ended. */
export interface ResetJournal {
  resetOperationId: string;
  cardId: string;
  /**
   * While the card may have the factory PIN: no other may be asked for. Empty once it surely has its new one, and only
   * the server is still to be told.
   */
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
