/**
 * Chooses how long to wait between two looks at the card. The setters only store what is going on;
 * the tier is worked out anew at each question, so a hold runs out by the clock without a timer.
 */
export const SENSITIVE_POLL_MS = 200;
export const NON_SENSITIVE_POLL_MS = 1000;
export const IDLE_POLL_MS = 5000;
export const ANTI_FLAP_HOLD_MS = 2000;

/** How often the card is looked at, in milliseconds. */
export interface PollTiers {
  sensitiveMs?: number;
  nonSensitiveMs?: number;
  idleMs?: number;
  /** So long the quick pace goes on after it is no longer asked for. */
  antiFlapHoldMs?: number;
}

export type PollTier = 'sensitive' | 'non-sensitive' | 'idle';

export class PollFrequencyGovernor {
  private readonly intervals: Record<PollTier, number>;
  private readonly holdMs: number;
  private sensitive = false;
  private minimizedOrLocked = false;
  /**
   * Before the first sensitive phase the time since it is infinite, so no hold applies at the
   * start.
   */
  private lastSensitiveAt = Number.NEGATIVE_INFINITY;

  constructor(
    tiers: PollTiers = {},
    private readonly now: () => number = () => performance.now(),
  ) {
    this.intervals = {
      sensitive: tiers.sensitiveMs ?? SENSITIVE_POLL_MS,
      'non-sensitive': tiers.nonSensitiveMs ?? NON_SENSITIVE_POLL_MS,
      idle: tiers.idleMs ?? IDLE_POLL_MS,
    };
    this.holdMs = tiers.antiFlapHoldMs ?? ANTI_FLAP_HOLD_MS;
  }

  setSensitive(sensitive: boolean): void {
    // Switching off stamps the time too, so the hold counts from the end of the phase. Repeating
    // `false` doesn't prolong it.
    if (sensitive || this.sensitive) this.lastSensitiveAt = this.now();
    this.sensitive = sensitive;
  }

  setMinimizedOrLocked(minimizedOrLocked: boolean): void {
    this.minimizedOrLocked = minimizedOrLocked;
  }

  isSensitive(): boolean {
    return this.sensitive;
  }

  isHighFrequency(): boolean {
    return this.sensitive || this.now() - this.lastSensitiveAt < this.holdMs;
  }

  tier(): PollTier {
    // Asked first, so a sensitive phase or its hold outranks a minimized or locked client.
    if (this.isHighFrequency()) return 'sensitive';
    return this.minimizedOrLocked ? 'idle' : 'non-sensitive';
  }

  intervalMs(): number {
    return this.intervals[this.tier()];
  }
}
