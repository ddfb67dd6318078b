/*
 * Checks the rules of space-status.ts by table: one table for the status shown, one for whether
 * the card may be used. A row names only the facts that differ from a baseline, and inputsOf
 * spreads them over presence, inspection and context, the three inputs the rules take. The
 * baseline is a connected, ready card A, inspected as A and owned by the current account, with a
 * space but no verified PIN. Rows that set several facts at once fix which of them wins.
 */
import { type CardPresenceView, INITIAL_CARD_PRESENCE_VIEW } from '@corvel/shell-contract/card-presence';
import { expect, it } from 'vitest';
import type { ActivationDetectResult } from '#shared/activation';
import type { CardAccess, SpaceStatus } from '#shared/space';
import { deriveCardAccess, deriveSpaceStatus, type PinVerification, type SpaceContext } from './space-status';

/**
 * Context fields sit at the top level beside the three extra ones, so a single flat object can
 * override all three inputs.
 */
interface Facts extends Partial<SpaceContext> {
  card?: Partial<CardPresenceView>;
  /** Without its card's tail; null before any inspection. */
  found?: (Pick<ActivationDetectResult, 'outcome'> & Record<string, unknown>) | null;
  /**
   * Serial the inspection was made for. 'B' makes it stale against the inserted card 'A', and a
   * stale inspection counts as none: the status is 'checking'.
   */
  inspected?: string;
}

/**
 * Defaults replace only undefined, so `found: null` survives and gives a null inspection, while
 * leaving `found` out gives an owned card.
 */
function inputsOf({
  card,
  found = { outcome: 'already-current-account' },
  inspected = 'A',
  ...known
}: Facts) {
  // The row's own card fields come last. NO_CARD brings its own connection and so undoes the
  // connected baseline.
  const presence: CardPresenceView = {
    ...INITIAL_CARD_PRESENCE_VIEW,
    connection: 'connected',
    cardState: 'present-ready',
    serial: 'A',
    ...card,
  };
  // With these values forOwnedCard falls through all its earlier cases to 'pin-required', which is
  // what the row `{}` expects.
  const context: SpaceContext = {
    hasSpace: true,
    unregisteredFile: false,
    mountedDrive: null,
    capacity: null,
    verification: null,
    opening: false,
    openFailure: null,
    afterSleep: false,
    newPinDue: false,
    closeDelay: null,
    removedWithDrive: false,
    ...known,
  };
  // The cast lets rows leave out result fields that the rules under test don't read.
  return {
    presence,
    inspection: found && { serial: inspected, result: found as ActivationDetectResult },
    context,
  };
}

const NO_CARD = INITIAL_CARD_PRESENCE_VIEW;
/**
 * A serial other than 'A' stands for a PIN verified on another card, which deriveCardAccess treats
 * like no verification.
 */
const verified = (pc: PinVerification['pc'], serial = 'A') => ({ verification: { serial, pc } });
const blockedAs = (blockedReason: string): Facts => ({
  found: { outcome: 'lost-or-blocked', blockedReason },
});
const capacity = { usedBytes: 1, totalBytes: 2 };

// For an owned card the order is: mounted drive, opening, close delay, open failure, missing
// space, verification. For example, openFailure 'failed' with closeDelay 'unverified' gives
// 'open-unknown', not 'open-failed'. A row that combines facts guards one such step, so keep it
// when reordering the rules.
it.each<[Facts, SpaceStatus]>([
  [{ card: NO_CARD }, { kind: 'no-card' }],
  [
    { card: NO_CARD, removedWithDrive: true },
    { kind: 'no-card', notice: 'closed' },
  ],
  [
    { card: NO_CARD, removedWithDrive: true, closeDelay: 'disk-full' },
    { kind: 'no-card', notice: 'disk-full' },
  ],
  [{ card: { connection: 'multi-card' }, mountedDrive: 'M:' }, { kind: 'multi-card' }],
  [{ card: { faulted: true, cardState: 'present-locked' } }, { kind: 'card-fault' }],
  [{ card: { cardState: 'present-locked' }, mountedDrive: 'M:' }, { kind: 'pin-locked' }],
  [{ card: { cardState: 'present-querying' } }, { kind: 'checking' }],
  [{ found: null }, { kind: 'checking' }],
  [{ inspected: 'B' }, { kind: 'checking' }],
  [{ found: { outcome: 'no-card' } }, { kind: 'checking' }],
  [{ found: { outcome: 'multiple-cards' } }, { kind: 'multi-card' }],
  [{ found: { outcome: 'belongs-to-another-user' }, mountedDrive: 'M:' }, { kind: 'account-mismatch' }],
  [{ found: { outcome: 'account-has-other-card' } }, { kind: 'account-mismatch' }],
  [blockedAs('lost'), { kind: 'card-lost' }],
  [blockedAs('retired'), { kind: 'card-lost', retired: true }],
  [blockedAs('locked'), { kind: 'pin-locked' }],
  [blockedAs('unbinding'), { kind: 'unbinding' }],
  [blockedAs('loss-unverifiable'), { kind: 'loss-unverifiable' }],
  [{ found: { outcome: 'unrecognized' } }, { kind: 'unrecognized', needsReset: false }],
  [
    { found: { outcome: 'unrecognized', unrecognizedReason: 'needs-reset' } },
    { kind: 'unrecognized', needsReset: true },
  ],
  [{ found: { outcome: 'unknown' } }, { kind: 'unknown' }],
  [{ found: { outcome: 'not-activated' } }, { kind: 'needs-setup', reason: 'activation' }],
  [{ found: { outcome: 'replacement-card' } }, { kind: 'needs-setup', reason: 'activation' }],
  [
    { mountedDrive: 'M:', capacity, opening: true, hasSpace: false },
    { kind: 'open', drive: 'M:', capacity },
  ],
  [{ opening: true, openFailure: 'failed' }, { kind: 'opening' }],
  [{ openFailure: 'failed', ...verified('bound') }, { kind: 'open-failed' }],
  [{ openFailure: 'disk-full' }, { kind: 'open-failed', diskFull: true }],
  [{ openFailure: 'unknown', hasSpace: false }, { kind: 'open-unknown' }],
  [{ openFailure: 'failed', closeDelay: 'unverified' }, { kind: 'open-unknown' }],
  [
    { closeDelay: 'closing', ...verified('bound') },
    { kind: 'open-unknown', delay: 'closing' },
  ],
  [{ opening: true, closeDelay: 'closing' }, { kind: 'opening' }],
  [{ hasSpace: false, unregisteredFile: true }, { kind: 'old-file' }],
  [
    { hasSpace: false, ...verified('not-bound') },
    { kind: 'needs-setup', reason: 'space' },
  ],
  [verified('bound'), { kind: 'not-open' }],
  [verified('not-bound'), { kind: 'needs-setup', reason: 'computer' }],
  [verified('unknown'), { kind: 'unknown' }],
  [{}, { kind: 'pin-required' }],
  [
    { afterSleep: true, newPinDue: true },
    { kind: 'pin-required', afterSleep: true, newPinDue: true },
  ],
])('status of %j: %j', (facts, status) => {
  // toStrictEqual also fails on a key that is present but undefined, so optional fields such as
  // `notice` or `afterSleep` must be left out when they don't apply.
  const { presence, inspection, context } = inputsOf(facts);
  expect(deriveSpaceStatus(presence, inspection, context)).toStrictEqual(status);
});

const VERIFIED: CardAccess = { kind: 'verified', serial: 'A' };
const blocked = (status: SpaceStatus): CardAccess => ({ kind: 'blocked', status });
/**
 * Either fact alone would grant access to an owned card. Rows built on it show that a problem with
 * presence or inspection still blocks.
 */
const everything: Facts = { mountedDrive: 'M:', ...verified('bound') };

// Access ignores a missing space and a failed opening. A blocked status is derived without
// context, so NO_CARD with removedWithDrive gives plain 'no-card' here, without the 'closed'
// notice of the first table.
it.each<[Facts, CardAccess]>([
  [{ mountedDrive: 'M:' }, VERIFIED],
  [{ ...verified('bound'), hasSpace: false, openFailure: 'failed' }, VERIFIED],
  [{}, { kind: 'pin-required', afterSleep: false }],
  [
    { ...verified('bound', 'B'), afterSleep: true },
    { kind: 'pin-required', afterSleep: true },
  ],
  [{ newPinDue: true }, { kind: 'pin-required', afterSleep: false, newPinDue: true }],
  [verified('not-bound'), blocked({ kind: 'needs-setup', reason: 'computer' })],
  [verified('unknown'), blocked({ kind: 'unknown' })],
  [{ ...everything, card: NO_CARD, removedWithDrive: true }, blocked({ kind: 'no-card' })],
  [{ ...everything, card: { cardState: 'present-locked' } }, blocked({ kind: 'pin-locked' })],
  [{ ...everything, card: { cardState: 'present-querying' } }, blocked({ kind: 'checking' })],
  [{ ...everything, inspected: 'B' }, blocked({ kind: 'checking' })],
  [{ ...everything, found: { outcome: 'no-card' } }, blocked({ kind: 'checking' })],
  [{ ...everything, ...blockedAs('lost') }, blocked({ kind: 'card-lost' })],
])('access with %j: %j', (facts, access) => {
  const { presence, inspection, context } = inputsOf(facts);
  const { verification, afterSleep, mountedDrive, newPinDue } = context;
  expect(
    deriveCardAccess(presence, inspection, verification, afterSleep, mountedDrive !== null, newPinDue),
  ).toEqual(access);
});
