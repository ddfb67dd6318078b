/** What screens show of card and space, and whether the card's data may be used. Rules alone: nothing is asked. */
import type { CardPresenceView } from '@corvel/shell-contract/card-presence';
import type { ActivationDetectResult, BlockedReason } from '#shared/activation';
import type { CardAccess, CloseDelay, Drive, SpaceCapacity, SpaceStatus } from '#shared/space';
import type { SpaceLocation } from '../user-files/import-source';

/** Whose card it is, as found for the card of that serial. */
export interface SpaceInspection {
  serial: string;
  result: ActivationDetectResult;
}

/** The PIN was right; `pc` says whether this computer was bound to the card then. */
export interface PinVerification {
  serial: string;
  pc: 'bound' | 'not-bound' | 'unknown';
}

/** What is known of the inserted card's space. */
export interface SpaceContext {
  hasSpace: boolean;
  /** A space file lies there that the card's registry doesn't know. */
  unregisteredFile: boolean;
  /** While it may be used. */
  mountedDrive: Drive | null;
  capacity: SpaceCapacity | 'counting' | null;
  verification: PinVerification | null;
  opening: boolean;
  openFailure: OpenFailure | null;
  /** What keeps a drive open that nobody may use any more. */
  closeDelay: CloseDelay | null;
  /** The computer has slept since the PIN was last verified. */
  afterSleep: boolean;
  newPinDue: boolean;
  /** A card went with its drive open, and that has been closed since. */
  removedWithDrive: boolean;
}

export type OpenFailure = 'failed' | 'disk-full' | 'unknown';

const BLOCKED_STATUS: Record<BlockedReason, SpaceStatus> = {
  lost: { kind: 'card-lost' },
  retired: { kind: 'card-lost', retired: true },
  locked: { kind: 'pin-locked' },
  unbinding: { kind: 'unbinding' },
  'loss-unverifiable': { kind: 'loss-unverifiable' },
};

export const sameStatus = (previous: SpaceStatus | null, next: SpaceStatus): boolean =>
  previous !== null && JSON.stringify(previous) === JSON.stringify(next);

/** One card, read, neither faulted nor locked: its standing can be asked for. */
export function canInspect(presence: CardPresenceView): presence is CardPresenceView & { serial: string } {
  return fromPresence(presence) === null;
}

/** Null when presence alone doesn't decide. */
function fromPresence(presence: CardPresenceView, context?: SpaceContext): SpaceStatus | null {
  const { connection, cardState } = presence;
  if (connection === 'disconnected') {
    const notice = context?.closeDelay ?? (context?.removedWithDrive ? 'closed' : null);
    return notice ? { kind: 'no-card', notice } : { kind: 'no-card' };
  }
  if (connection === 'multi-card') return { kind: 'multi-card' };
  if (presence.faulted || cardState === 'present-fault') return { kind: 'card-fault' };
  if (cardState === 'present-locked') return { kind: 'pin-locked' };
  if (cardState === null || cardState === 'present-querying' || presence.serial === null)
    return { kind: 'checking' };
  return null;
}

export function deriveSpaceStatus(
  presence: CardPresenceView,
  inspection: SpaceInspection | null,
  context?: SpaceContext,
): SpaceStatus {
  const decided = fromPresence(presence, context);
  if (decided) return decided;
  if (inspection?.serial !== presence.serial) return { kind: 'checking' };
  return fromDetect(inspection.result, context);
}

/** Card or service gave no answer, which is no verdict on the card. */
export function isUnanswered(result: ActivationDetectResult): boolean {
  switch (result.outcome) {
    case 'unknown':
      return true;
    case 'unrecognized':
      return result.unrecognizedReason === undefined;
    case 'lost-or-blocked':
      return result.blockedReason === 'loss-unverifiable';
    default:
      return false;
  }
}

export function fromDetect(result: ActivationDetectResult, context?: SpaceContext): SpaceStatus {
  switch (result.outcome) {
    case 'belongs-to-another-user':
    case 'account-has-other-card':
      return { kind: 'account-mismatch' };
    case 'lost-or-blocked':
      return BLOCKED_STATUS[result.blockedReason];
    case 'unrecognized':
      return { kind: 'unrecognized', needsReset: result.unrecognizedReason === 'needs-reset' };
    case 'unknown':
      return { kind: 'unknown' };
    case 'multiple-cards':
      return { kind: 'multi-card' };
    case 'not-activated':
    case 'replacement-card':
      return { kind: 'needs-setup', reason: 'activation' };
    case 'already-current-account':
      return forOwnedCard(context);
    case 'no-card':
      return { kind: 'checking' };
  }
}

export function forOwnedCard(context?: SpaceContext): SpaceStatus {
  if (!context) return { kind: 'checking' };
  if (context.mountedDrive) return { kind: 'open', drive: context.mountedDrive, capacity: context.capacity };
  if (context.opening) return { kind: 'opening' };
  // Its files can be read all the same, so "not open" would be wrong.
  if (context.closeDelay) return stillOpen(context.closeDelay);
  if (context.openFailure) return OPEN_FAILURES[context.openFailure];
  if (!context.hasSpace)
    return context.unregisteredFile ? { kind: 'old-file' } : { kind: 'needs-setup', reason: 'space' };
  if (context.verification) return computerObstacle(context.verification) ?? { kind: 'not-open' };
  const { afterSleep, newPinDue } = context;
  return { kind: 'pin-required', ...(afterSleep && { afterSleep }), ...(newPinDue && { newPinDue }) };
}

const OPEN_FAILURES: Readonly<Record<OpenFailure, SpaceStatus>> = {
  failed: { kind: 'open-failed' },
  'disk-full': { kind: 'open-failed', diskFull: true },
  unknown: { kind: 'open-unknown' },
};

const stillOpen = (delay: CloseDelay): SpaceStatus =>
  delay === 'unverified' ? { kind: 'open-unknown' } : { kind: 'open-unknown', delay };

function computerObstacle({ pc }: PinVerification): SpaceStatus | null {
  if (pc === 'bound') return null;
  return pc === 'not-bound' ? { kind: 'needs-setup', reason: 'computer' } : { kind: 'unknown' };
}

export function deriveCardAccess(
  presence: CardPresenceView,
  inspection: SpaceInspection | null,
  verification: PinVerification | null,
  afterSleep = false,
  mounted = false,
  newPinDue = false,
): CardAccess {
  const owned =
    canInspect(presence) &&
    inspection?.serial === presence.serial &&
    inspection.result.outcome === 'already-current-account';
  if (!owned) return { kind: 'blocked', status: deriveSpaceStatus(presence, inspection) };
  const { serial } = presence;
  if (mounted) return { kind: 'verified', serial };
  if (verification?.serial !== serial)
    return { kind: 'pin-required', afterSleep, ...(newPinDue && { newPinDue }) };
  const status = computerObstacle(verification);
  return status ? { kind: 'blocked', status } : { kind: 'verified', serial };
}

/** For telling whether a path lies in the space. */
export function spaceMountOf(status: SpaceStatus): SpaceLocation {
  if (status.kind === 'open') return status.drive;
  return ['checking', 'opening', 'open-unknown'].includes(status.kind) ? 'uncertain' : null;
}
