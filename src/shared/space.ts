import type { Request } from './requests';

export interface SpaceCapacity {
  usedBytes: number;
  totalBytes: number;
}

/** How the card and its encrypted space stand, as every screen shows it. */
export type SpaceStatus =
  | { kind: 'checking' }
  /** `notice` tells how a removal with an open space ended: whether its drive is known to be gone. */
  | { kind: 'no-card'; notice?: 'closed' | 'unverified' }
  | { kind: 'multi-card' }
  | { kind: 'card-fault' }
  | { kind: 'pin-locked' }
  | { kind: 'account-mismatch' }
  | { kind: 'card-lost' }
  | { kind: 'unbinding' }
  | { kind: 'loss-unverifiable' }
  | { kind: 'unrecognized'; needsReset: boolean }
  | { kind: 'unknown' }
  | { kind: 'needs-setup'; reason: 'activation' | 'space' | 'computer' }
  /** A space file of this card lies here that its registry does not know; nothing is built over it. */
  | { kind: 'old-file' }
  | { kind: 'open'; drive: string; capacity: SpaceCapacity | null }
  | { kind: 'opening' }
  | { kind: 'open-failed' }
  | { kind: 'open-unknown' }
  | { kind: 'not-open' }
  | { kind: 'pin-required'; afterSleep?: true };

export type SpaceStatusKind = SpaceStatus['kind'];

export const SPACE_STATUS_TOPIC = 'host.space.status';
export const INITIAL_SPACE_STATUS: SpaceStatus = Object.freeze({ kind: 'checking' });

export type SpacePinResult =
  | { ok: true }
  | {
      ok: false;
      reason: 'invalid' | 'not-needed' | 'wrong' | 'locked' | 'card-changed' | 'unknown';
      /** Named only once few tries are left. */
      remaining?: number;
    };

export interface SpaceEvents {
  'host.space.status': SpaceStatus;
}

export interface SpaceRequests {
  'space.status': Request<undefined, SpaceStatus>;
  'space.recheckConnection': Request<undefined, SpaceStatus>;
  'space.recheckStatus': Request<undefined, SpaceStatus>;
  'space.verifyPin': Request<{ pin: string }, SpacePinResult>;
  'space.checkSession': Request<undefined, { verified: boolean }>;
  'space.capacity': Request<undefined, unknown>;
  'space.open': Request<unknown, unknown>;
  'space.growCapacity': Request<unknown, unknown>;
}
