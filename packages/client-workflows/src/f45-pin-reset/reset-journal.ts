import { CardRecords } from '../frame/card-records';

/** A reset whose outcome the server hasn't heard yet. */
export interface ResetJournal {
  resetOperationId: string;
  cardId: string;
  accountDeviceId: string;
  resetOperationProof: string;
  phase: 'native-call-in-flight' | 'native-success-before-outcome-post' | 'native-outcome-posted';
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
