import { CardRecords } from '../frame/card-records';

/** How far the activation of a card got; written before and after each step that changes something. */
export interface ActivationIntent {
  cardId: string;
  /** Fixed before the first request: the server knows the transaction by it. */
  requestId: string;
  phase: 'intent-created' | 'server-txn-known' | 'import-attempted' | 'confirm-attempted';
  localProgress: 'not-imported' | 'import-failed-local' | 'import-succeeded-local';
  createdAt: number;
  activationTxnId?: string;
  devicePubkeysHash?: string;
}

export interface ActivationIntentStore {
  put(intent: ActivationIntent): void;
  getByCardId(cardId: string): ActivationIntent | null;
  clear(cardId: string): void;
}

export class InMemoryActivationIntentStore
  extends CardRecords<ActivationIntent>
  implements ActivationIntentStore
{
  getByCardId(cardId: string): ActivationIntent | null {
    return this.get(cardId);
  }
}
