import {
  CardPresenceHost,
  createPresenceDebug,
  type NativeHostSupervisor,
  type NativeSessionGate,
  type PollTiers,
  type PublishCardEvent,
} from '@corvel/card-host';
import { log } from '@corvel/log';
import {
  CARD_PRESENCE_TOPIC,
  type RendererCardEvent,
  viewFromSnapshot,
} from '@corvel/shell-contract/card-presence';
import type { DevInjectAction, RealSourceStats, SignalSource } from '#shared/card';

/** How presence is watched, as the client's variables say. */
export interface PresenceKnobs {
  tiers: PollTiers;
  /** How long presence waits for a card that is asked for its state. */
  queryTimeoutMs?: number;
  steadyStateSkipQuery: boolean;
  fastPresenceHeartbeat: boolean;
  eventDrivenPresence: boolean;
  debug?: boolean;
}

export interface RealCardSourceDeps {
  supervisor: NativeHostSupervisor;
  gate: NativeSessionGate;
  publisher: { publish: PublishCardEvent };
  /** Answers for what the card doesn't know. */
  fallback: SignalSource;
  knobs: PresenceKnobs;
}

const INJECTION_REFUSED =
  '真卡源已启用（CVL_NATIVE_HOST=1）：卡态注入被拒绝。若既接真卡又允许注入，界面上的状态将无法判断来自硬件还是假信号 —— 而这正是本步骤要验证的东西。请插拔真卡来驱动，或去掉 CVL_NATIVE_HOST 回到可控源。';

/** Card facts from the card itself. */
export class RealCardSource implements SignalSource {
  private readonly host: CardPresenceHost;
  private readonly byType: Record<string, number> = {};
  private cardEvents = 0;
  private resyncs = 0;
  private detectingSince: number | null = null;

  constructor(private readonly deps: RealCardSourceDeps) {
    const { supervisor, gate, knobs } = deps;
    this.host = new CardPresenceHost({
      session: () => supervisor.getSession(),
      publish: (_topic, event) => this.publish(event),
      guardPoll: (read) => gate.poll(read),
      tiers: knobs.tiers,
      queryTimeoutMs: knobs.queryTimeoutMs,
      steadyStateSkipQuery: knobs.steadyStateSkipQuery,
      fastPresenceHeartbeat: knobs.fastPresenceHeartbeat,
      eventDrivenPresence: knobs.eventDrivenPresence,
      retractDetectingOnProbeFailure: true,
      debug: knobs.debug ? createPresenceDebug() : undefined,
    });
    gate.setOnIdle(() => this.resync());
  }

  /** Only once the desktop is ready. */
  start(): void {
    // The card host first: without it presence would report that no card is there.
    this.deps.supervisor.start();
    this.host.start();
  }

  stop(): void {
    this.host.stop();
  }

  /** Reads the card's state at once. */
  resync(): void {
    this.resyncs += 1;
    this.host.resync();
  }

  readNow(): Promise<void> {
    return this.host.readNow();
  }

  snapshot() {
    return this.host.rendererSnapshot();
  }

  presenceView() {
    return viewFromSnapshot(this.snapshot());
  }

  preflightSnapshot() {
    return this.deps.fallback.preflightSnapshot();
  }

  unreadCount() {
    return this.deps.fallback.unreadCount();
  }

  sessionView() {
    return this.deps.fallback.sessionView();
  }

  /** A card state on the screen always comes from the card. */
  inject(action: DevInjectAction): void {
    if (action.kind === 'card') throw new Error(INJECTION_REFUSED);
    this.deps.fallback.inject(action);
  }

  stats(): RealSourceStats {
    return {
      enabled: true,
      tier: this.host.tier(),
      hostState: this.deps.supervisor.implemented ? 'implemented' : 'stub',
      cardEvents: this.cardEvents,
      byType: { ...this.byType },
      resyncs: this.resyncs,
    };
  }

  private publish(event: RendererCardEvent): void {
    this.cardEvents += 1;
    this.byType[event.type] = (this.byType[event.type] ?? 0) + 1;
    const since = event.type === 'detecting' ? null : this.detectingSince;
    const delay = since === null ? '' : ` · ${Math.round(performance.now() - since)} ms since "detecting"`;
    this.detectingSince = event.type === 'detecting' ? performance.now() : null;
    log.info(`[card·real] #${this.cardEvents} ${event.type}${delay} · ${this.host.tier()}`);
    this.deps.publisher.publish(CARD_PRESENCE_TOPIC, event);
  }
}
