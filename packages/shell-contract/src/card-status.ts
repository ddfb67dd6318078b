/** The bits of the status byte that the driver returns with every card query; bits 5 to 7 carry no meaning. */
export const CARD_STATUS_BIT = {
  FAULT: 1,
  LOGGED_IN: 2,
  ACTIVATED: 4,
  LOCKED: 8,
  BOUND: 16,
} as const;

export type CardState =
  /** Seen, but its first query has not returned yet: never derived from a status byte. */
  | 'present-querying'
  /** Not activated. */
  | 'present-inactive'
  /** Activated, but this computer is not bound to it. */
  | 'present-unbound'
  /** Activated and bound, its PIN not verified. */
  | 'present-ready'
  /** Activated, bound and its PIN verified. */
  | 'present-active'
  /** The PIN is locked after too many wrong entries. */
  | 'present-locked'
  /** The card reports a fault, or talking to it keeps failing. */
  | 'present-fault';

/** The status byte as the card adapter hands it on with every card query. */
export interface CardStatusProjection {
  hardwareFault: boolean;
  loggedIn: boolean;
  activated: boolean;
  locked: boolean;
  boundToCurrentPc: boolean;
}

export function projectCardStatus(statusByte: number): CardStatusProjection {
  const has = (bit: number) => (statusByte & bit) !== 0;
  return {
    hardwareFault: has(CARD_STATUS_BIT.FAULT),
    loggedIn: has(CARD_STATUS_BIT.LOGGED_IN),
    activated: has(CARD_STATUS_BIT.ACTIVATED),
    locked: has(CARD_STATUS_BIT.LOCKED),
    boundToCurrentPc: has(CARD_STATUS_BIT.BOUND),
  };
}

/** The one state a status byte stands for: what hinders the user most comes first. */
export function cascadeCardState(statusByte: number): CardState {
  const status = projectCardStatus(statusByte);
  if (status.hardwareFault) return 'present-fault';
  if (status.locked) return 'present-locked';
  if (!status.activated) return 'present-inactive';
  if (!status.boundToCurrentPc) return 'present-unbound';
  return status.loggedIn ? 'present-active' : 'present-ready';
}
