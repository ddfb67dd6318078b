/*
 * Judges a projection against what its caller expects and gives either a fresh verdict or one
 * reason for staleness. It is a pure function: the clock readings come in as arguments, so it
 * needs no timer.
 */
import type { OverlayProjection } from '#shared/overlay';

export interface StalenessExpectations {
  expectedGeneration: number;
  expectedAuthorityEpoch: number;
  leaseValid: boolean;
  /** Readings of one clock, in the unit of `heartbeatTimeout`. */
  nowMonotonic: number;
  lastHeartbeatMonotonic: number;
  heartbeatTimeout: number;
}

export type StalenessVerdict =
  | { stale: false }
  | {
      stale: true;
      reason: 'channel-generation-bump' | 'main-restart' | 'lease-expired' | 'heartbeat-timeout';
    };

/** Whether a projection may still be drawn. The first check that fails gives the reason. */
export function overlayStaleness(
  projection: Pick<OverlayProjection, 'channelGeneration' | 'authorityEpoch'>,
  expectations: StalenessExpectations,
): StalenessVerdict {
  const { nowMonotonic, lastHeartbeatMonotonic, heartbeatTimeout } = expectations;
  // The order matters when several things have changed: a new generation is reported even if the
  // epoch differs too.
  if (projection.channelGeneration !== expectations.expectedGeneration) {
    return { stale: true, reason: 'channel-generation-bump' };
  }
  if (projection.authorityEpoch !== expectations.expectedAuthorityEpoch) {
    return { stale: true, reason: 'main-restart' };
  }
  if (!expectations.leaseValid) return { stale: true, reason: 'lease-expired' };
  // Reaching the limit is still fresh: with a timeout of 5, a gap of 5 passes and 6 doesn't.
  if (nowMonotonic - lastHeartbeatMonotonic > heartbeatTimeout) {
    return { stale: true, reason: 'heartbeat-timeout' };
  }
  return { stale: false };
}
