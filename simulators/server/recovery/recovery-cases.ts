import { randomUUID } from 'node:crypto';
import { setImmediate as othersTurn } from 'node:timers/promises';
import type { CardOnFile, Cards } from '../cards/cards';
import { Refusal } from '../frame/refusal';
import type { Collection, Store } from '../frame/store';
import type { Keys } from '../keys/keys';

/** In the order in which a case goes through them; a verification that failed can be made again. */
type CaseState =
  | 'submitted'
  | 'card-sent'
  | 'delivery-verified'
  | 'device-activated'
  | 'rewrapping'
  | 'failed'
  | 'completed';

export interface Application {
  clientRequestId: string;
  problemType: string;
  ackVersion: string;
}

export interface RecoveryCase extends Application {
  caseId: string;
  userId: string;
  state: CaseState;
  stateRev: number;
  createdAt: string;
  updatedAt: string;
  /** Serial of the card that was sent, and the id of the one that it replaces. */
  newCardSn?: string;
  oldCardId?: string;
  /** From the new card's activation on. */
  rewrap?: { total: number; done: number; failed: number };
}

/** Clients wait longer for an answer. */
const REWRAP_MS = 5000;

interface Consent {
  disclosureVersion: string;
  confirmedAt: string;
}

/** What the card that was sent is to its case. */
const STATUS_OF_SENT_CARD: Partial<Record<CaseState, string>> = {
  'card-sent': 'needs-delivery-verification',
  'delivery-verified': 'ready',
};

/** Applications for a replacement card, from the first request to the data being reachable again. */
export class RecoveryCases {
  private readonly cases: Collection<RecoveryCase, 'user'>;
  private readonly consents: Collection<Consent>;

  constructor(
    private readonly store: Store,
    private readonly now: () => number,
    private readonly cards: Cards,
    private readonly keys: Keys,
  ) {
    this.cases = store.collection('recovery-cases', { user: (each: RecoveryCase) => each.userId });
    this.consents = store.collection('recovery-consents');
  }

  consentOf(userId: string): Readonly<Consent> | undefined {
    return this.consents.get(userId);
  }

  consent(userId: string, disclosureVersion: string): Consent {
    const consent = { disclosureVersion, confirmedAt: this.time() };
    this.consents.put(userId, consent);
    return consent;
  }

  newest(userId: string): Readonly<RecoveryCase> | undefined {
    return this.cases.where('user', userId).at(-1);
  }

  openCase(userId: string): Readonly<RecoveryCase> | undefined {
    const newest = this.newest(userId);
    return newest?.state === 'completed' ? undefined : newest;
  }

  byRequest(userId: string, clientRequestId: string): Readonly<RecoveryCase> | undefined {
    return this.cases.where('user', userId).find((each) => each.clientRequestId === clientRequestId);
  }

  owned(caseId: string, userId: string): Readonly<RecoveryCase> {
    const found = this.cases.get(caseId);
    if (found?.userId !== userId) throw new Refusal(404, 'DATA_RECOVERY_CASE_NOT_FOUND', 'no such case');
    return found;
  }

  create(userId: string, application: Application): Readonly<RecoveryCase> {
    const times = { createdAt: this.time(), updatedAt: this.time() };
    const created = {
      ...application,
      caseId: randomUUID(),
      userId,
      state: 'submitted',
      stateRev: 1,
      ...times,
    } as const;
    this.cases.put(created.caseId, created);
    return created;
  }

  /** What the person does who reviews an application: sends the card with that serial. */
  approve(userId: string, newCardSn: string): void {
    const open = this.openCase(userId);
    if (open?.state !== 'submitted') throw new Error('no application of that account waits for its review');
    const old = this.cards.boundTo(userId).find((card) => card.serial !== newCardSn);
    this.advance(open, { state: 'card-sent', newCardSn, oldCardId: old?.cardId });
  }

  /** What the card with that serial is to the account's recovery. */
  replacement(
    userId: string,
    cardSn: string,
  ): { status: string; case: RecoveryCase | null; oldCardSn?: string } {
    const open = this.openCase(userId) ?? null;
    const card = this.cards.bySerial(cardSn);
    if (card?.userId === userId && card.retired) return { status: 'retired-original', case: open };
    if (!open) return { status: 'none', case: null };
    if (open.newCardSn !== cardSn) return { status: open.newCardSn ? 'other-card' : 'not-yet', case: open };
    const status = STATUS_OF_SENT_CARD[open.state] ?? 'activated';
    return { status, case: open, oldCardSn: this.oldCardOf(open)?.serial };
  }

  deliveryVerified(sent: Readonly<RecoveryCase>): Readonly<RecoveryCase> {
    return this.advance(sent, { state: 'delivery-verified' });
  }

  /** The card whose key that one is to get; only once its delivery to the owner is shown. */
  predecessorToBe(card: Readonly<CardOnFile>): Readonly<CardOnFile> | undefined {
    const open = this.caseOfSent(card);
    if (open?.state === 'card-sent') {
      throw new Refusal(409, 'DATA_RECOVERY_DELIVERY_UNVERIFIED', 'the delivery of the card is not verified');
    }
    return open && this.oldCardOf(open);
  }

  /** A replacement card takes the old one's place; any other card changes nothing here. */
  cardActivated(card: Readonly<CardOnFile>): void {
    const open = this.caseOfSent(card);
    if (open?.state !== 'delivery-verified') return;
    if (open.oldCardId) this.cards.retire(open.oldCardId);
    this.cards.update(card.cardId, { predecessorId: open.oldCardId });
    const total = this.keys.awaitingWrap(open.userId).length;
    this.advance(open, { state: 'device-activated', rewrap: { total, done: 0, failed: 0 } });
  }

  /**
   * Wraps for the new card the keys that the account may read. That can take minutes: others are answered meanwhile,
   * each key is stored, and after a while it answers with what is done so far. Whoever asks again goes on from there.
   */
  async rewrap({ caseId, userId, rewrap }: Readonly<RecoveryCase>): Promise<Readonly<RecoveryCase>> {
    if (!rewrap) throw notThatFar();
    const latest = performance.now() + REWRAP_MS;
    const keyIds = this.keys.awaitingWrap(userId);
    for (const [at, keyId] of keyIds.entries()) {
      if (performance.now() > latest) break;
      this.rewrapOne(caseId, keyId, keyIds.length - at - 1);
      await othersTurn();
    }
    return this.cases.get(caseId)!;
  }

  private rewrapOne(caseId: string, keyId: string, left: number): void {
    const open = this.cases.get(caseId)!;
    const { userId, state } = open;
    // The card can be lost by now, and another request can have been here before.
    if (state === 'completed' || !this.cards.inService(userId) || this.keys.canLoad(keyId, userId)) return;
    const done = open.rewrap!.done + 1;
    this.store.atomically(() => {
      this.keys.wrapAgain(keyId, userId);
      this.advance(open, { state: 'rewrapping', rewrap: { total: done + left, done, failed: 0 } });
    });
  }

  verify(open: Readonly<RecoveryCase>, expectedRev: number, ok: boolean): Readonly<RecoveryCase> {
    if (open.state === 'completed') return open;
    if (!open.rewrap) throw notThatFar();
    if (expectedRev !== open.stateRev)
      throw new Refusal(409, 'DATA_RECOVERY_STALE', 'the case has changed since');
    return this.advance(open, { state: ok ? 'completed' : 'failed' });
  }

  private caseOfSent({ userId, serial }: Readonly<CardOnFile>): Readonly<RecoveryCase> | undefined {
    const open = userId === null ? undefined : this.openCase(userId);
    return open?.newCardSn === serial ? open : undefined;
  }

  private oldCardOf({ oldCardId }: Readonly<RecoveryCase>): Readonly<CardOnFile> | undefined {
    return oldCardId === undefined ? undefined : this.cards.get(oldCardId);
  }

  private advance(from: Readonly<RecoveryCase>, changes: Partial<RecoveryCase>): Readonly<RecoveryCase> {
    const next = { ...from, ...changes, stateRev: from.stateRev + 1, updatedAt: this.time() };
    this.cases.put(next.caseId, next);
    return next;
  }

  private time(): string {
    return new Date(this.now()).toISOString();
  }
}

export function notThatFar(): Refusal {
  return new Refusal(409, 'DATA_RECOVERY_STATE_INVALID', 'the case has not come that far');
}
