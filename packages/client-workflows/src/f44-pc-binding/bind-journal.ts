import { CardRecords } from '../frame/card-records';

/** How far the binding of this computer to a card got. */
export interface BindJournal {
  txnId: string;
  cardId: string;
  accountDeviceId: string;
  kind: 'bind-current';
  state:
    | 'pre-bind'
    | 'local-bind-done'
    | 'prepared'
    | 'server-registered'
    | 'rollback-required'
    | 'cleanup-required';
  createdAt: number;
  /** This computer's address as the card lists it: plain bytes, despite the name. */
  pcMacSealed?: Uint8Array;
  currentMacIndexOneBased?: number;
  cardPcBindingId?: string;
  bindingNonce?: string;
}

export interface BindJournalStore {
  get(cardId: string): BindJournal | null;
  put(journal: BindJournal): void;
  clear(cardId: string): void;
}

export class InMemoryBindJournalStore extends CardRecords<BindJournal> implements BindJournalStore {}
