/*
 * Keeps a simulated card, preflight result, unread count and session, and changes them only
 * through inject. Card, preflight and notification actions update the state first and then publish
 * an event, which is remembered as the last one sent. Replays send that event past the publisher
 * and leave the state alone, and a session change sends nothing. The getters return the state as
 * it is at that moment.
 */
import { PROTOCOL_VERSION, type SequenceScope } from '@corvel/shell-contract';
import {
  CARD_PREFLIGHT_OK,
  CARD_PREFLIGHT_TOPIC,
  CARD_PRESENCE_TOPIC,
  type CardPreflightView,
  NOTIFICATIONS_CHANGED_TOPIC,
  type RendererCard,
  type RendererCardEvent,
  viewFromSnapshot,
} from '@corvel/shell-contract/card-presence';
import type { CardState } from '@corvel/shell-contract/card-status';
import type { CardEvents, DevInjectAction, SessionView, SignalSource } from '#shared/card';

const DEMO_SERIAL = 'DEV-CONTROLLED-SOURCE-0001';
const DEV_REASON = 'dev-controlled-source';
/**
 * A burst has at least one insertion and one removal.
 */
const BURST_MIN = 2;
const BURST_MAX = 50;

/** An event as it left: what "duplicate" and "out-of-order" send again. */
interface SentEvent {
  readonly seq: number;
}

export interface SignalPublisher {
  publish<T extends keyof CardEvents>(
    topic: T,
    payload: CardEvents[T],
    options?: { coalesceKey?: string },
  ): SentEvent;
}

/**
 * Card facts by injection from the development panel. Preflight, unread count and session come from here even
 * while a real card is in use.
 */
export class DevSignalSource implements SignalSource {
  /**
   * Null means that no card is usable. Each change puts a new object here instead of altering the
   * old one, so a snapshot handed out earlier keeps its values.
   */
  private card: RendererCard | null = null;
  private preflight: CardPreflightView = CARD_PREFLIGHT_OK;
  private unread = 0;
  private session: SessionView = { effectiveValid: true, continuityKnown: true };
  /**
   * Set only by normal publishing, never by a replay; null until the first event has left.
   */
  private lastSent: SentEvent | null = null;

  constructor(
    private readonly publisher: SignalPublisher,
    /** Sends an event as it is, past the publisher's counter. */
    private readonly rawSend: (event: SentEvent) => void,
    private readonly busId: string,
  ) {}

  /** The series that the numbers of its events belong to. */
  get scope(): SequenceScope {
    return { kind: 'eventbus-instance', id: this.busId };
  }

  get protocolVersion() {
    return PROTOCOL_VERSION;
  }

  snapshot() {
    return this.card;
  }

  presenceView() {
    return viewFromSnapshot(this.card);
  }

  preflightSnapshot() {
    return this.preflight;
  }

  unreadCount() {
    return this.unread;
  }

  sessionView() {
    return this.session;
  }

  inject(action: DevInjectAction): void {
    switch (action.kind) {
      case 'card':
        this.injectCard(action.state);
        break;
      case 'preflight':
        // Stored before it is published, so that a subscriber who reads the snapshot on the event
        // finds the new value.
        this.preflight = action.blocked ? { blocked: true, reasonCode: DEV_REASON } : CARD_PREFLIGHT_OK;
        this.lastSent = this.publisher.publish(CARD_PREFLIGHT_TOPIC, this.preflight);
        break;
      case 'notifications-changed':
        this.unread += 1;
        // The event carries no count; whoever needs it reads unreadCount.
        this.lastSent = this.publisher.publish(NOTIFICATIONS_CHANGED_TOPIC, undefined);
        break;
      case 'out-of-order':
        // Works on a copy, so the remembered event keeps its own number and repeated injections
        // don't count further down. Number 5 goes out as 4, and 0 stays 0.
        if (this.lastSent) this.rawSend({ ...this.lastSent, seq: Math.max(0, this.lastSent.seq - 1) });
        break;
      case 'duplicate':
        if (this.lastSent) this.rawSend(this.lastSent);
        break;
      case 'burst': {
        // The fraction is cut off before the limits apply: 7.9 gives 7, 1 gives 2, and 100 gives
        // 50.
        const count = Math.min(BURST_MAX, Math.max(BURST_MIN, Math.trunc(action.count)));
        // Even turns insert and odd ones remove, so an odd count leaves the card inserted.
        for (let i = 0; i < count; i++) this.injectCard(i % 2 === 0 ? 'inserted' : 'removed');
        break;
      }
      case 'session':
        this.session = { effectiveValid: action.effectiveValid, continuityKnown: action.continuityKnown };
        break;
    }
  }

  private injectCard(state: Extract<DevInjectAction, { kind: 'card' }>['state']): void {
    switch (state) {
      case 'inserted':
        this.card = cardWith('present-active');
        this.publishCard({ type: 'inserted', card: this.card });
        break;
      case 'removed': {
        // The serial must be read before the card is cleared. With no card present the event names
        // the demo serial, so a removal can be injected at any time.
        const serial = this.card?.serial ?? DEMO_SERIAL;
        this.card = null;
        this.publishCard({ type: 'removed', serial, durationMs: 0 });
        break;
      }
      case 'multi-card':
        // No single card can be named, so the snapshot becomes empty just as after a removal.
        this.card = null;
        this.publishCard({ type: 'multi-card-detected', cnt: 2 });
        break;
      case 'locked':
        // Locking also ends the login and the decrypt session; the other flags keep their
        // defaults.
        this.card = cardWith('present-locked', {
          locked: true,
          loggedIn: false,
          decryptSessionActive: false,
        });
        this.publishCard({ type: 'state-changed', card: this.card, prev: 'present-active' });
        break;
      case 'fault':
        this.card = cardWith('present-fault', { fault: true });
        this.publishCard({ type: 'fault', card: this.card, error: DEV_REASON });
        break;
    }
  }

  private publishCard(event: RendererCardEvent): void {
    // All card events share one coalescing key, while preflight and notification events pass none.
    this.lastSent = this.publisher.publish(CARD_PRESENCE_TOPIC, event, { coalesceKey: CARD_PRESENCE_TOPIC });
  }
}

/**
 * Starts from a healthy card that is logged in and bound to this PC. The given flags are spread
 * last and so win over the defaults: with only fault set, loggedIn stays true.
 */
function cardWith(state: CardState, status: Partial<RendererCard['status']> = {}): RendererCard {
  return {
    serial: DEMO_SERIAL,
    state,
    status: {
      fault: false,
      loggedIn: true,
      activated: true,
      locked: false,
      boundToThisPC: true,
      decryptSessionActive: true,
      ...status,
    },
    lastQueryAt: Date.now(),
  };
}
