import {
  type CardEvent,
  CardPresenceService,
  type PresenceCard,
} from '@corvel/client-workflows/presence/card-presence-service';
import { log } from '@corvel/log';
import {
  CARD_PRESENCE_TOPIC,
  type RendererCard,
  type RendererCardEvent,
} from '@corvel/shell-contract/card-presence';
import {
  type SessionAccessor,
  sessionAsDetectPort,
  sessionAsWaitChange,
  type WaitChange,
} from './detect-port';
import { PollFrequencyGovernor, type PollTier, type PollTiers } from './poll-governor';
import type { PresenceDebug } from './presence-debug';
import { projectCard, projectEvent } from './projection';

/** While a card operation runs, the driver's notification cannot be asked for: look again soon. */
const EVENT_ARM_RETRY_MS = 250;

export type PublishCardEvent = (topic: typeof CARD_PRESENCE_TOPIC, event: RendererCardEvent) => void;

export interface CardPresenceHostOptions {
  session: SessionAccessor;
  publish?: PublishCardEvent;
  /** Runs a presence read, or skips it while a card operation runs. */
  guardPoll?: <T>(read: () => Promise<T>) => Promise<T | undefined>;
  tiers?: PollTiers;
  queryTimeoutMs?: number;
  now?: () => number;
  onPollError?: (error: unknown) => void;
  /** Begins at the quick pace. */
  initialSensitive?: boolean;
  /** Waits for the driver's word between two reads instead of sleeping. */
  eventDrivenPresence?: boolean;
  fastPresenceHeartbeat?: boolean;
  steadyStateSkipQuery?: boolean;
  /** Publishes also that a card is gone which was announced but never read. */
  retractDetectingOnProbeFailure?: boolean;
  debug?: PresenceDebug;
}

/** Keeps the card's presence current: reads it again and again, and publishes every change. */
export class CardPresenceHost {
  private readonly service: CardPresenceService;
  private readonly governor: PollFrequencyGovernor;
  private readonly waitChange: WaitChange;
  private readonly guardPoll: NonNullable<CardPresenceHostOptions['guardPoll']>;
  private readonly onPollError: (error: unknown) => void;
  private readonly subscribers = new Set<(event: CardEvent) => void>();
  private running = false;
  /** Only the latest round goes on: a timer, wait or read of an earlier one starts nothing. */
  private round = 0;
  private timer: NodeJS.Timeout | undefined;
  private eventDriven: boolean;
  private eventArmed = false;
  private lastDecryptSessionActive: boolean | undefined;

  constructor(private readonly options: CardPresenceHostOptions) {
    const { session, tiers, now, debug } = options;
    this.guardPoll = options.guardPoll ?? ((read) => read());
    this.onPollError = options.onPollError ?? ((error) => log.error('[card-presence] poll error:', error));
    this.eventDriven = options.eventDrivenPresence ?? false;
    this.governor = new PollFrequencyGovernor(tiers, now);
    if (options.initialSensitive) this.governor.setSensitive(true);
    this.waitChange = sessionAsWaitChange(session, debug);
    this.service = new CardPresenceService({
      port: sessionAsDetectPort(
        session,
        (active) => {
          this.lastDecryptSessionActive = active;
        },
        { queryTimeoutMs: options.queryTimeoutMs, debug },
      ),
      emit: (event) => this.dispatch(event),
      now,
      fastPresenceHeartbeat: options.fastPresenceHeartbeat,
      steadyStateSkipQuery: options.steadyStateSkipQuery,
      debug,
      onInsertProbe: () => {
        debug?.('placeholder');
        this.publish({ type: 'detecting' });
      },
      onInsertProbeAbort: () => {
        if (!options.retractDetectingOnProbeFailure) return;
        debug?.('placeholder taken back');
        this.publish({ type: 'removed', serial: '', durationMs: 0 });
      },
    });
    debug?.(`fast=${!!options.fastPresenceHeartbeat} steady-skip=${!!options.steadyStateSkipQuery}`);
  }

  start(): void {
    if (this.running) return;
    this.running = true;
    void this.tick();
  }

  /** A read under way still publishes what it finds. */
  stop(): void {
    this.running = false;
    this.eventArmed = false;
    this.beginRound();
  }

  /** Reads the card's state at once, whatever was planned. */
  resync(): void {
    if (!this.running) return;
    this.service.requestQuery();
    void this.tick();
  }

  /** One more read between the planned ones; settles when what it found is published. */
  async readNow(): Promise<void> {
    if (!this.running) return;
    this.service.requestQuery();
    await this.pollOnce();
  }

  tier(): PollTier {
    return this.governor.tier();
  }

  setSensitive(sensitive: boolean): void {
    const before = this.governor.isHighFrequency();
    this.governor.setSensitive(sensitive);
    if (this.running && !before && this.governor.isHighFrequency()) this.scheduleNext(this.beginRound());
  }

  setMinimizedOrLocked(minimizedOrLocked: boolean): void {
    this.governor.setMinimizedOrLocked(minimizedOrLocked);
  }

  snapshot(): PresenceCard | null {
    return this.service.snapshot();
  }

  rendererSnapshot(): RendererCard | null {
    const card = this.service.snapshot();
    return card && projectCard(card, this.lastDecryptSessionActive);
  }

  /** Gives each event as the service emits it, before the pages have it. */
  subscribeCardEvents(listener: (event: CardEvent) => void): () => void {
    this.subscribers.add(listener);
    return () => this.subscribers.delete(listener);
  }

  /** Publishes the card once more as it is. */
  reprojectCurrent(reason: string): boolean {
    const card = this.rendererSnapshot();
    if (card === null) return false;
    this.options.debug?.(`published again: ${reason}`);
    this.publish({ type: 'state-changed', card, prev: card.state });
    return true;
  }

  /** One read; its failure is reported, never thrown. */
  async pollOnce(): Promise<void> {
    try {
      await this.guardPoll(() => this.service.poll());
    } catch (error) {
      this.onPollError(error);
    }
  }

  private beginRound(): number {
    clearTimeout(this.timer);
    this.round += 1;
    return this.round;
  }

  private async tick(): Promise<void> {
    const round = this.beginRound();
    await this.pollOnce();
    this.scheduleNext(round);
  }

  private scheduleNext(round: number): void {
    if (!this.running || round !== this.round) return;
    if (this.eventDriven) void this.awaitChange(round);
    else this.tickIn(this.governor.intervalMs());
  }

  private tickIn(ms: number): void {
    this.timer = setTimeout(() => void this.tick(), ms);
  }

  private async awaitChange(round: number): Promise<void> {
    const interval = this.governor.intervalMs();
    const begun = performance.now();
    const wasArmed = this.eventArmed;
    // Registering is a call to the card like any other; the wait after it is not.
    const outcome = wasArmed
      ? await this.waitChange(interval)
      : await this.guardPoll(() => this.waitChange(0));
    if (round !== this.round) return;

    switch (outcome) {
      case undefined:
        this.tickIn(EVENT_ARM_RETRY_MS);
        return;
      case 'no-session':
        this.eventArmed = false;
        this.tickIn(interval);
        return;
      case 'unsupported':
        this.eventDriven = false;
        log.warn('[card-presence] driver without card-change notification: presence is polled instead');
        break;
      case 'signaled':
        // The quick test sees no swap.
        this.service.requestQuery();
        this.eventArmed = true;
        break;
      case 'timeout': {
        this.eventArmed = true;
        const left = interval - (performance.now() - begun);
        if (!wasArmed || left <= 0) break;
        // The wait failed early: without the rest of the interval the loop would spin.
        this.tickIn(left);
        return;
      }
    }
    await this.tick();
  }

  private dispatch(event: CardEvent): void {
    this.options.debug?.(`event ${event.type}`);
    for (const listener of this.subscribers) {
      try {
        listener(event);
      } catch (error) {
        this.onPollError(error);
      }
    }
    const published = projectEvent(event, this.lastDecryptSessionActive);
    if (event.type === 'inserted' || event.type === 'state-changed') logState(event, published);
    this.publish(published);
  }

  private publish(event: RendererCardEvent): void {
    this.options.publish?.(CARD_PRESENCE_TOPIC, event);
  }
}

function logState(event: CardEvent, published: RendererCardEvent): void {
  if (!('card' in event) || !('card' in published)) return;
  const { state, status } = event.card;
  const shown = published.card;
  log.info(
    `[card-presence] ${event.type}: ${state} login=${status.loggedIn} bound=${status.boundToThisPC} ` +
      `session=${shown.status.decryptSessionActive ?? 'unknown'} ` +
      `→ ${shown.state} bound=${shown.status.boundToThisPC}`,
  );
}
