import type { CardInfo } from '@corvel/card-adapter';
import type { CardFaultError, CardStatusFlags } from '@corvel/shell-contract/card-presence';
import { type CardState, cascadeCardState } from '@corvel/shell-contract/card-status';

/** The card as the main process keeps it. */
export interface PresenceCard {
  serial: string;
  state: CardState;
  rawStatusByte: number;
  /** Never holds `decryptSessionActive`, which the card doesn't know. */
  status: CardStatusFlags;
  /** When the card last answered, in milliseconds since the epoch. */
  lastQueryAt: number;
}

export type CardEvent =
  | { type: 'inserted'; card: PresenceCard }
  | { type: 'removed'; serial: string; durationMs: number }
  | { type: 'state-changed'; card: PresenceCard; prev: CardState }
  | { type: 'fault'; card: PresenceCard; error: CardFaultError }
  | { type: 'multi-card-detected'; cnt: number };

/** What presence needs of the card. A call that fails with the `code` "ADAPTER_TIMEOUT" says nothing about it. */
export interface CardDetectPort {
  getCardCount(): Promise<number>;
  /** Quicker than a count; sees neither a second card nor a swap. */
  checkCardPresent?(): Promise<boolean>;
  /** Only a failure whose `code` is "COMM_FAIL" speaks against the card. */
  queryCardInfo(): Promise<CardInfo>;
}

export interface CardPresenceOptions {
  port: CardDetectPort;
  emit: (event: CardEvent) => void;
  /** Without it, spans of time are measured by a clock that nobody can set. */
  now?: () => number;
  /** A card is faulted only after so many failures ... */
  commFailFaultThreshold?: number;
  /** ... that span at least this time. */
  commFailWindowMs?: number;
  /** A known card is not asked for its state again while it stays. */
  steadyStateSkipQuery?: boolean;
  /** While a card is known, only the quick test is made. */
  fastPresenceHeartbeat?: boolean;
  debug?: (line: string) => void;
  /** A card is there that nobody knows yet, and its first query starts. */
  onInsertProbe?: () => void;
  /** What was last told of unknown cards is over: none is there any more. */
  onInsertProbeAbort?: () => void;
  /** Told the serial of each card that went, right after its event. */
  f05?: (serial: string) => void;
}

/** Decides at each `poll` which card is inserted and in what state, and emits every change. */
export class CardPresenceService {
  private readonly now: () => number;
  private readonly steadyNow: () => number;
  private readonly faultThreshold: number;
  private readonly faultWindowMs: number;
  private current: PresenceCard | null = null;
  private insertedAtMs = 0;
  /** What was told last of cards that haven't answered since. */
  private lastWord: 'several' | 'detecting' | null = null;
  private commFailSamples = 0;
  private firstCommFailAt = 0;
  private forceQuery = false;
  private readsBegun = 0;
  /** The latest begun of the reads whose outcome counted. */
  private lastToldBy = 0;

  constructor(private readonly options: CardPresenceOptions) {
    this.now = options.now ?? Date.now;
    this.steadyNow = options.now ?? (() => Math.round(performance.now()));
    this.faultThreshold = options.commFailFaultThreshold ?? 2;
    this.faultWindowMs = options.commFailWindowMs ?? 400;
  }

  snapshot(): PresenceCard | null {
    return this.current;
  }

  /** From the next poll on, cards are counted and the card is asked, until it has answered once. */
  requestQuery(): void {
    this.forceQuery = true;
  }

  /** Fails only when the card's state could not be read for a reason that says nothing about the card. */
  async poll(): Promise<void> {
    const { port, fastPresenceHeartbeat, steadyStateSkipQuery, debug } = this.options;
    this.readsBegun += 1;
    const read = this.readsBegun;
    // Only a query shows that a fault is over, which card is left of several, or that a locked one was changed.
    const { state } = this.current ?? {};
    const unusable = state === 'present-fault' || state === 'present-locked';
    const several = this.lastWord === 'several';
    let mustQuery = this.forceQuery || several || unusable;

    if (fastPresenceHeartbeat && port.checkCardPresent && !mustQuery) {
      const present = await this.answerOf(port.checkCardPresent());
      if (present === false) return this.onNoCard(read);
      if (present && this.current !== null) return this.onStillThere(this.current);
      // The quick test can fail on a card that is well: the query decides.
      mustQuery = true;
    } else if (fastPresenceHeartbeat) {
      debug?.(
        `full read: light-check=${!!port.checkCardPresent} several=${several} forced=${this.forceQuery} known=${this.current !== null} unusable=${unusable}`,
      );
    }

    const count = await this.answerOf(port.getCardCount());
    if (count === null) return this.onCommFailure(read, 'card count');
    if (count === 0) return this.onNoCard(read);
    if (count > 1) return this.onSeveral(read, count);
    if (steadyStateSkipQuery && !mustQuery && this.current !== null) return this.onStillThere(this.current);

    this.forceQuery = false;
    if (this.current === null) {
      this.lastWord = 'detecting';
      this.options.onInsertProbe?.();
    }
    let info: CardInfo;
    try {
      info = await port.queryCardInfo();
    } catch (error) {
      this.forceQuery = true;
      if ((error as { code?: unknown }).code !== 'COMM_FAIL') throw error;
      return this.onCommFailure(read, 'card query');
    }
    this.onAnswer(read, info);
  }

  /** null when the call has failed. One that is merely late ends the read, and the next is a full one. */
  private answerOf<T>(call: Promise<T>): Promise<T | null> {
    return call.catch((error) => {
      if ((error as { code?: unknown }).code !== 'ADAPTER_TIMEOUT') return null;
      this.forceQuery = true;
      throw error;
    });
  }

  /** Reads overlap when one is asked for at once: a slow one must not undo what a later one has told. */
  private isOutdated(read: number): boolean {
    if (read < this.lastToldBy) return true;
    this.lastToldBy = read;
    return false;
  }

  private onStillThere(card: PresenceCard): void {
    this.commFailSamples = 0;
    card.lastQueryAt = this.now();
  }

  private onSeveral(read: number, cnt: number): void {
    if (this.isOutdated(read) || this.lastWord === 'several') return;
    this.lastWord = 'several';
    this.options.emit({ type: 'multi-card-detected', cnt });
  }

  private onNoCard(read: number): void {
    if (this.isOutdated(read)) return;
    this.commFailSamples = 0;
    const toldOfUnknownCards = this.lastWord !== null;
    this.lastWord = null;
    if (this.current !== null) {
      this.tellRemoved(this.current);
      this.current = null;
    } else if (toldOfUnknownCards) {
      this.options.onInsertProbeAbort?.();
    }
  }

  private tellRemoved({ serial }: PresenceCard): void {
    this.options.emit({ type: 'removed', serial, durationMs: this.steadyNow() - this.insertedAtMs });
    this.options.f05?.(serial);
  }

  private onAnswer(read: number, info: CardInfo): void {
    if (this.isOutdated(read)) return;
    const { emit } = this.options;
    this.commFailSamples = 0;
    const leftOfSeveral = this.lastWord === 'several';
    this.lastWord = null;

    const before = this.current;
    const card = toPresenceCard(info, before, this.now());
    const sameCard = before?.serial === card.serial;
    if (before !== null && !sameCard) {
      this.tellRemoved(before);
    }
    this.current = card;
    if (before === null || !sameCard) {
      this.insertedAtMs = this.steadyNow();
      emit({ type: 'inserted', card });
    } else if (before.state !== card.state || leftOfSeveral) {
      emit({ type: 'state-changed', card, prev: before.state });
    }
    const newlyFaulted = !sameCard || before?.state !== 'present-fault';
    if (card.state === 'present-fault' && newlyFaulted)
      emit({ type: 'fault', card, error: 'hardware-fault' });
  }

  /**
   * A failed exchange is no removal unless a fresh count says so, and no fault until failures persist: a burst of
   * reads right after waking must not condemn a card that needs a moment.
   */
  private async onCommFailure(read: number, during: string): Promise<void> {
    const count = await this.answerOf(this.options.port.getCardCount());
    this.options.debug?.(`failed ${during}, cards now: ${count ?? 'no answer'}`);
    if (count === 0) return this.onNoCard(read);

    const now = this.steadyNow();
    if (this.commFailSamples === 0) this.firstCommFailAt = now;
    this.commFailSamples += 1;
    const persists =
      this.commFailSamples >= this.faultThreshold && now - this.firstCommFailAt >= this.faultWindowMs;
    if (!persists || this.current === null || this.current.state === 'present-fault') return;

    const prev = this.current.state;
    const card: PresenceCard = { ...this.current, state: 'present-fault' };
    this.current = card;
    this.lastWord = null;
    this.options.emit({ type: 'state-changed', card, prev });
    this.options.emit({ type: 'fault', card, error: 'comm-fail' });
  }
}

/** A card that reports no serial is faulty, whatever else it says, and still the one that was there. */
function toPresenceCard(
  { sn, status, rawCardStatusByte }: CardInfo,
  before: PresenceCard | null,
  now: number,
): PresenceCard {
  return {
    serial: sn || (before?.serial ?? ''),
    state: sn === '' ? 'present-fault' : cascadeCardState(rawCardStatusByte),
    rawStatusByte: rawCardStatusByte,
    status: {
      fault: status.hardwareFault,
      loggedIn: status.loggedIn,
      activated: status.activated,
      locked: status.locked,
      boundToThisPC: status.boundToCurrentPc,
    },
    lastQueryAt: now,
  };
}
