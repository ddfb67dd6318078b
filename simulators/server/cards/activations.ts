/*
 * Runs a card's activation in two steps. `start` opens a transaction for a user's request id and
 * hands out the card's at-rest key, sealed with the card's own encryption key; `confirm` later
 * marks the transaction and the card as activated and tells the recoveries. The key itself lives
 * on the card, not in the activation, so a repeated `start` seals the same key again.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { sm2Encrypt } from '@corvel/gm-crypto';
import { Refusal } from '../frame/refusal';
import type { Collection, Store } from '../frame/store';
import type { RecoveryCases } from '../recovery/recovery-cases';
import { type CardOnFile, type Cards, notLost } from './cards';

interface Activation {
  activationTxnId: string;
  userId: string;
  cardId: string;
  requestId: string;
  state: 'started' | 'server-confirmed';
}

/** Gives cards their key, and puts them into service once a client says that it arrived. */
export class Activations {
  private readonly activations: Collection<Activation, 'request'>;

  constructor(
    private readonly store: Store,
    private readonly cards: Cards,
    private readonly recoveries: RecoveryCases,
  ) {
    this.activations = store.collection('activations', {
      request: (activation: Activation) => `${activation.userId} ${activation.requestId}`,
    });
  }

  /**
   * User and request id form the index key together, so two accounts may use the same request id
   * without meeting.
   */
  byRequest(requestId: string, userId: string): Readonly<Activation> | undefined {
    return this.activations.first('request', `${userId} ${requestId}`);
  }

  owned(activationTxnId: string, userId: string): Readonly<Activation> {
    const activation = this.activations.get(activationTxnId);
    if (activation?.userId !== userId) throw new Refusal(404, 'F42_TXN_NOT_FOUND', 'no such activation');
    return activation;
  }

  /** The same request id gives the same transaction. */
  start(card: Readonly<CardOnFile>, userId: string, requestId: string) {
    const { cardId } = card;
    const known = this.byRequest(requestId, userId);
    // A repeat for the same card passes and keeps its transaction, even one that is confirmed by
    // now.
    if (known && known.cardId !== cardId) {
      throw new Refusal(409, 'REQUEST_ID_REUSED', 'this request id belongs to another card');
    }
    return this.store.atomically(() => {
      const activationTxnId = known?.activationTxnId ?? randomUUID();
      if (!known)
        this.activations.put(activationTxnId, {
          activationTxnId,
          userId,
          cardId,
          requestId,
          state: 'started',
        });
      // Where the recoveries name a predecessor, its key is taken, so that both cards end up with
      // the same one.
      const key = this.keyOf(this.recoveries.predecessorToBe(card) ?? card);
      this.cards.update(cardId, { atRestKey: key });
      const sealed = sm2Encrypt(Buffer.from(card.encKey, 'hex'), Buffer.from(key, 'hex'));
      return { activationTxnId, encryptedAtRestKey: Buffer.from(sealed).toString('base64url') };
    });
  }

  confirm(activation: Readonly<Activation>): void {
    // A repeated confirmation ends here, before the loss check, and changes nothing.
    if (activation.state === 'server-confirmed') return;
    const { cardId } = notLost(this.cards.get(activation.cardId)!);
    this.store.atomically(() => {
      this.activations.put(activation.activationTxnId, { ...activation, state: 'server-confirmed' });
      this.recoveries.cardActivated(this.cards.update(cardId, { activated: true }));
    });
  }

  private keyOf({ cardId, atRestKey }: Readonly<CardOnFile>): string {
    return atRestKey ?? this.cards.update(cardId, { atRestKey: randomBytes(32).toString('hex') }).atRestKey!;
  }
}
