/*
 * Turns the statuses the page holds into one result for each check category. Card and space share
 * one table, looked up by status kind, while vault and conversation go through one switch. The
 * card is judged from the space and vault statuses together and the space from its own status, so
 * the two may take their results from different rows of the table.
 */
import type { AccountStateView } from '#shared/account';
import type { ConversationStatus } from '#shared/conversation';
import type { SpaceStatus, SpaceStatusKind } from '#shared/space';
import type { CheckCategory, CheckResult } from '#shared/support';
import type { VaultStatus } from '#shared/vault';
import { cardStatusOf } from '../../space/use-card-status';

export type SelfCheckOutcome = Record<CheckCategory, CheckResult>;

export interface SelfCheckFacts {
  versionKnown: boolean;
  authState: AccountStateView['authState'];
  space: SpaceStatus;
  vault: VaultStatus;
  conversation: ConversationStatus;
}

/**
 * A state without an entry becomes `unknown` in `runSelfCheck`.
 */
const ACCOUNT_RESULTS: Partial<Record<AccountStateView['authState'], CheckResult>> = {
  Authenticated: 'ok',
  mock: 'ok',
  Unauthenticated: 'action',
  pending: 'incomplete',
  LoggingIn: 'incomplete',
  Renewing: 'incomplete',
};

/**
 * The record is complete, so a new status kind doesn't compile until it has a pair. While the card
 * itself needs something done, the space counts as not checked: `pin-locked` gives `action` for
 * the card and `not-run` for the space. A space that is merely `not-open` is `ok`.
 */
const CARD_AND_SPACE: Readonly<Record<SpaceStatusKind, [card: CheckResult, space: CheckResult]>> = {
  checking: ['incomplete', 'incomplete'],
  'no-card': ['not-run', 'not-run'],
  'pin-required': ['not-run', 'not-run'],
  unknown: ['unknown', 'unknown'],
  'pin-locked': ['action', 'not-run'],
  'multi-card': ['action', 'not-run'],
  'card-fault': ['action', 'not-run'],
  'account-mismatch': ['action', 'not-run'],
  'card-lost': ['action', 'not-run'],
  'loss-unverifiable': ['action', 'not-run'],
  unbinding: ['action', 'not-run'],
  unrecognized: ['action', 'not-run'],
  'needs-setup': ['action', 'not-run'],
  'old-file': ['ok', 'not-run'],
  open: ['ok', 'ok'],
  'not-open': ['ok', 'ok'],
  opening: ['ok', 'incomplete'],
  'open-failed': ['ok', 'action'],
  'open-unknown': ['ok', 'unknown'],
};

/** Of a drive that may still be open. */
const CLOSING: Readonly<Record<'closing' | 'disk-full', CheckResult>> = {
  closing: 'incomplete',
  'disk-full': 'action',
};

/**
 * A known delay says more than the table does: `open-unknown` with `disk-full` gives `action`, and
 * without a delay it gives `unknown`.
 */
function driveResult(space: SpaceStatus): CheckResult {
  if (space.kind === 'open-unknown' && space.delay) return CLOSING[space.delay];
  return CARD_AND_SPACE[space.kind][1];
}

function areaResult(status: VaultStatus | ConversationStatus): CheckResult {
  switch (status.kind) {
    case 'ready':
      return 'ok';
    case 'loading':
      return 'incomplete';
    case 'card':
      // With no card, or one still being checked, there is nothing to judge yet; any other card
      // status that holds the area back counts as `restricted`.
      return status.card.kind === 'no-card' || status.card.kind === 'checking' ? 'not-run' : 'restricted';
    case 'pin-required':
    case 'unavailable':
      return 'not-run';
    case 'read-failed':
      return 'action';
    case 'unknown':
      return 'unknown';
  }
}

/** From what the page knows already: no file and no message is read, and nobody is asked. */
export function runSelfCheck(facts: SelfCheckFacts): SelfCheckOutcome {
  const [card] = CARD_AND_SPACE[cardStatusOf(facts.space, facts.vault).kind];
  return {
    software: facts.versionKnown ? 'ok' : 'unknown',
    account: ACCOUNT_RESULTS[facts.authState] ?? 'unknown',
    card,
    space: driveResult(facts.space),
    vault: areaResult(facts.vault),
    conversation: areaResult(facts.conversation),
  };
}
