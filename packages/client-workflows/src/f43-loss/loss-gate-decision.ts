export interface CardLossState {
  /** Anything but "lost" means that the card isn't. */
  lossStatus?: string;
  /** The server's time of the reading, as it came. */
  serverCheckedAt?: unknown;
  cardPushSyncState?: string;
}

export type LossOpClass = 'destructive' | 'recovery' | 'readonly';

export interface LossGateDecision {
  opClass: LossOpClass;
  decision: 'allow' | 'deny-lost' | 'deny-not-lost' | 'observe' | 'fail-closed';
  lossStatus?: string;
  freshness?: 'fresh' | 'stale-offline';
  serverCheckedAt?: unknown;
  code?: string;
  reason?: 'server-unreachable';
}

/** Whether work of that class may be done with a card in that state. */
export function decideOnLoss(
  { lossStatus, serverCheckedAt }: CardLossState,
  opClass: LossOpClass,
  freshness: 'fresh' | 'stale-offline',
): LossGateDecision {
  const lost = lossStatus === 'lost';
  const read = { opClass, lossStatus: lost ? 'lost' : 'active', freshness, serverCheckedAt };
  switch (opClass) {
    case 'destructive':
      return lost
        ? { ...read, decision: 'deny-lost', code: 'F43_LOST_CARD_OP_FORBIDDEN' }
        : { ...read, decision: 'allow' };
    case 'recovery':
      return lost
        ? { ...read, decision: 'allow' }
        : { ...read, decision: 'deny-not-lost', code: 'F43_NOT_LOST' };
    case 'readonly':
      return { ...read, decision: 'observe', lossStatus };
  }
}
