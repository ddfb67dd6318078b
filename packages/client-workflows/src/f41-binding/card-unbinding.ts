/*
 * Takes a card out of an account in a fixed order: get a lease from the server, reset the card,
 * see it blank, then have the server finalize the unbinding. Progress is kept in an outbox as an
 * intent under the card's id, written before the lease is asked for, after it is given, and after
 * the card is seen blank. A run that stopped after the lease was stored can be taken up from
 * there, without repeating a reset already recorded as done. The intent is cleared only once the
 * server has finalized.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { CardRecords } from '../frame/card-records';
import { base64url, bytesOf } from '../frame/encodings';
import { messageOf } from '../frame/workflow-error';
import { pathWith } from '../frame/workflow-frame';
import { type BindingSteps, F41Error, type PresenceIdentity } from './binding-steps';

export interface UnbindIntent {
  cardId: string;
  cardBindingId: string;
  /**
   * Goes with the request for the lease; the finalizing request gets an id of its own.
   */
  requestId: string;
  dataRecoverySkippedAck: boolean;
  /** The card was reset, and read as blank afterwards. */
  zeroSetDone: boolean;
  unbindLeaseId?: string;
  /** The server's leave to reset the card; `ra` and `sab` in base64url. */
  cardZeroSetAuth?: { ra: string; sab: string; sabRef: string };
  /** The card's challenge in base64url. */
  rb?: string;
}

/**
 * An intent that `resume` can go on with. Lease, leave and challenge are stored in one put, so an
 * intent has all three or none.
 */
type LeasedIntent = Required<UnbindIntent>;

/**
 * The methods give nothing to wait for, so a put has to be complete when it returns: the next step
 * may be the one that resets the card.
 */
export interface DestructiveIntentOutbox {
  putUnbindIntent(intent: UnbindIntent): void;
  getUnbindIntentByCardId(cardId: string): UnbindIntent | null;
  clearUnbindIntent(cardId: string): void;
}

export class InMemoryDestructiveIntentOutbox implements DestructiveIntentOutbox {
  private readonly intents = new CardRecords<UnbindIntent>();

  putUnbindIntent(intent: UnbindIntent): void {
    this.intents.put(intent);
  }

  getUnbindIntentByCardId(cardId: string): UnbindIntent | null {
    return this.intents.get(cardId);
  }

  clearUnbindIntent(cardId: string): void {
    this.intents.clear(cardId);
  }
}

/**
 * With these values the earliest success takes 250 ms to settle and two pauses of 150 ms, so 550
 * ms plus the time of three readings.
 */
export const DEFAULT_BLANK_CONFIRM = { consecutive: 3, settleMs: 250, pollMs: 150, maxAttempts: 12 };

export interface CardUnbindingOptions {
  outbox?: DestructiveIntentOutbox;
  /**
   * Fields left out keep their default: `{ maxAttempts: 20 }` still asks for 3 blank readings in a
   * row.
   */
  blankConfirm?: Partial<typeof DEFAULT_BLANK_CONFIRM>;
  sleep?: (ms: number) => Promise<void>;
}

export interface Unbound {
  bindingStatus: 'unbound';
  cardId: string;
}

const ESCROW_RETAINED = 'escrow retained (durable job kept for resume)';

/** Erases a card and gives it up. The server keeps what it holds for the card until the card is seen blank. */
export class CardUnbinding {
  private readonly outbox: DestructiveIntentOutbox;

  constructor(
    private readonly steps: BindingSteps,
    private readonly options: CardUnbindingOptions,
  ) {
    this.outbox = options.outbox ?? new InMemoryDestructiveIntentOutbox();
  }

  async begin(pin: string, dataRecoverySkippedAck: boolean): Promise<Unbound> {
    const { steps } = this;
    const { identity, cardSn } = await steps.requirePresence();
    // Comes before the PIN, so a card without a live binding to this account fails without a PIN
    // being tried.
    const { cardId, cardBindingId } = await steps.resolveCurrentBinding(cardSn);
    await steps.verifyPin(pin);
    const requestId = randomUUID();
    const intent = { cardId, cardBindingId, requestId, dataRecoverySkippedAck, zeroSetDone: false };
    // The server hasn't been asked for a lease yet: if the outbox can't be written, the unbinding
    // ends here and nothing is erased.
    await steps.frame.failingAs('F41_UNBIND_OUTBOX_FAILED', () => this.outbox.putUnbindIntent(intent));
    const rb = base64url(await steps.card.getChallengeCode());
    const lease = await steps.askAsOwner({
      method: 'POST',
      path: pathWith`/card-bindings/${cardBindingId}/unbind`,
      body: { cardZeroSetRb: rb, dataRecoverySkippedAck, requestId },
    });
    const leave = lease.record('cardZeroSetAuth');
    // `rb` is kept too, as a resumed run hands the card the same challenge together with the `ra`
    // and `sab` given for it.
    const leased = {
      ...intent,
      unbindLeaseId: lease.text('unbindLeaseId'),
      cardZeroSetAuth: { ra: leave.text('Ra'), sab: leave.text('Sab'), sabRef: leave.text('sabRef') },
      rb,
    };
    // Has to come before the reset: `resume` returns null for an intent without its lease, so a
    // card erased earlier than this couldn't be finalized from the outbox.
    this.outbox.putUnbindIntent(leased);
    return this.zeroSetThenFinalize(leased, identity);
  }

  async resume(cardId: string): Promise<Unbound | null> {
    const intent = this.outbox.getUnbindIntentByCardId(cardId);
    if (!intent || !isLeased(intent)) return null;
    const reply = await this.steps.askAsOwner({ method: 'GET', path: leasePathOf(intent) });
    // An earlier finalizing request got through but its answer was lost. The card needn't be
    // present for this.
    if (reply.record('job').text('phase') === 'finalized') return this.finished(cardId);
    const { identity } = await this.steps.requirePresence();
    return intent.zeroSetDone
      ? this.finalizeUnbind(intent, identity)
      : this.zeroSetThenFinalize(intent, identity);
  }

  private async zeroSetThenFinalize(intent: LeasedIntent, identity: PresenceIdentity): Promise<Unbound> {
    const { frame, card } = this.steps;
    const { ra, sab } = intent.cardZeroSetAuth;
    // The last check before the reset; in `begin` the server has been called since the identity
    // was read.
    await this.steps.assertFence(identity);
    const { adapterStatus } = await frame.failingAs('F41_ZEROSET_FAILED', () =>
      card.zeroSetCard(bytesOf(intent.rb, 'base64url'), bytesOf(ra, 'base64url'), bytesOf(sab, 'base64url')),
    );
    if (adapterStatus !== 0) throw new F41Error('F41_ZEROSET_FAILED', 0, `adapterStatus=${adapterStatus}`);
    await this.confirmCardBlank();
    // If the finalizing request fails after this, `resume` skips the reset. The `intent` passed on
    // still says false, but `finalizeUnbind` doesn't read that field.
    this.outbox.putUnbindIntent({ ...intent, zeroSetDone: true });
    return this.finalizeUnbind(intent, identity);
  }

  /** A reading that fails never counts as blank. */
  private async confirmCardBlank(): Promise<void> {
    const { sleep = pause, blankConfirm } = this.options;
    const { consecutive, settleMs, pollMs, maxAttempts } = { ...DEFAULT_BLANK_CONFIRM, ...blankConfirm };
    const notBlank = (why: string) => new F41Error('F41_ZEROSET_NOT_BLANK', 0, `${why}; ${ESCROW_RETAINED}`);
    if (settleMs > 0) await sleep(settleMs);
    // Counts blank readings in a row. Blank, blank, failed, blank, blank, blank gives 1, 2, 0, 1,
    // 2, 3 and returns at the sixth reading with the default of 3.
    let run = 0;
    let lastFailure = '';
    for (let attempt = 0; attempt < maxAttempts; attempt++) {
      const activated = await this.steps.card.queryActivated().catch((error: unknown) => {
        lastFailure = `; last read err: ${messageOf(error)}`;
        return null;
      });
      // One activated reading ends the wait at once, while a failed one only sets the count back
      // to 0.
      if (activated) throw notBlank('card still reports activated after ZeroSet');
      run = activated === null ? 0 : run + 1;
      if (run >= consecutive) return;
      await sleep(pollMs);
    }
    throw notBlank(
      `blank not confirmed stable within ${maxAttempts} attempts (got ${run}/${consecutive}${lastFailure})`,
    );
  }

  /**
   * The receipt can give `adapterStatus` as a constant 0: both ways here come after a reset that
   * returned 0 and a card seen blank.
   */
  private async finalizeUnbind(intent: LeasedIntent, fenceIdentity: PresenceIdentity): Promise<Unbound> {
    const consumedSabRef = intent.cardZeroSetAuth.sabRef;
    await this.steps.askAsOwner({
      method: 'POST',
      path: `${leasePathOf(intent)}/finalize`,
      body: {
        localZeroSetReceipt: { adapterStatus: 0, consumedSabRef, fenceIdentity },
        requestId: randomUUID(),
      },
    });
    return this.finished(intent.cardId);
  }

  private finished(cardId: string): Unbound {
    this.outbox.clearUnbindIntent(cardId);
    return { bindingStatus: 'unbound', cardId };
  }
}

function isLeased(intent: UnbindIntent): intent is LeasedIntent {
  return Boolean(intent.unbindLeaseId && intent.cardZeroSetAuth && intent.rb);
}

function leasePathOf({ cardBindingId, unbindLeaseId }: LeasedIntent): string {
  return pathWith`/card-bindings/${cardBindingId}/unbind/${unbindLeaseId}`;
}
