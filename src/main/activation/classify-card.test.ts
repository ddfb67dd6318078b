/*
 * Checks the classifier against a table of situations, each given as the few facts in which it
 * differs from a plain case. From those facts, classify builds lookups that answer without a
 * service, then runs the real classifyCard on one fixed serial. Each row is compared on the whole
 * result and on the recovery context that may come with it. A last test covers serials too short
 * for the printed digits.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type { ReplacementInfo } from '../recovery/data-recovery-client';
import { type CardLookups, type CardLossDecision, cardDisplayDigits, classifyCard } from './classify-card';

/**
 * Characters 7 to 10, counted from zero, are "4711", the tail that every row expects.
 */
const SERIAL = 'CV261104711ABCDE';

/**
 * A fact left out takes its harmless value: signed in, not locked or activated, bound to nobody,
 * not lost, no other card, no replacement.
 */
interface Facts {
  activated?: boolean;
  locked?: boolean;
  signedOut?: boolean;
  binding?: 'mine' | 'mine, without id' | 'bound-other-user' | 'unbind-pending' | 'fails';
  loss?: CardLossDecision;
  otherCard?: boolean | 'fails';
  replacement?: ReplacementInfo['status'] | 'ready, without case' | 'fails';
}

function classify(facts: Facts) {
  const { activated = false, locked = false, binding = 'unbound', replacement = 'none' } = facts;
  // Also true of "mine, without id", which yields the status of an own card with no card id.
  const mine = binding.startsWith('mine');
  const lookups: CardLookups = {
    hasSession: () => !facts.signedOut,
    queryBinding: async () => {
      if (binding === 'fails') throw new Error('no answer');
      return {
        status: mine ? 'bound-current-user' : binding,
        cardId: binding === 'mine' ? 'own' : undefined,
      };
    },
    lossDecision: async () => facts.loss ?? 'allow',
    myBoundCardIds: async () => {
      if (facts.otherCard === 'fails') throw new Error('no answer');
      // The own card is listed as well, as "own", so a classifier that failed to leave it out
      // would report another card for every card that is "mine".
      return [...(facts.otherCard ? ['other'] : []), ...(mine ? ['own'] : [])];
    },
    replacementOf: async () => {
      // This lookup tells of failure by null, while the binding and card list lookups throw; both
      // ways must end in "unknown".
      if (replacement === 'fails') return null;
      // The status alone says "ready" here, to show that without a case the card is not taken for
      // a replacement.
      if (replacement === 'ready, without case') return { status: 'ready', case: null };
      return {
        status: replacement,
        case: { caseId: 'case', state: 'sent', createdAt: '' },
        oldCardSn: 'OLD',
      };
    },
  };
  return classifyCard({ cardSn: SERIAL, activated, locked }, lookups);
}

const blocked = (blockedReason: string) => ({ outcome: 'lost-or-blocked', blockedReason });
const sent = (replacementStage: string, partial: boolean) => ({
  outcome: 'replacement-card',
  replacementStage,
  partial,
});
const UNKNOWN = { outcome: 'unknown' };
const NEEDS_RESET = { outcome: 'unrecognized', unrecognizedReason: 'needs-reset' };
const OTHER_CARD = { outcome: 'account-has-other-card' };

beforeEach(() => {
  // Keeps the rows that fail on purpose from filling the output. Vitest runs the returned function
  // after each test, which restores the console.
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  return () => warn.mockRestore();
});

// Several rows pin the order of the checks. Locked and signed out gives "locked", because the lock
// is looked at first. An activated card with replacement "fails" gives "needs-reset", because with
// no other card in the account the replacement is not asked for.
it.each<[Facts, object]>([
  [{}, { outcome: 'not-activated', partial: false }],
  [{ binding: 'mine' }, { outcome: 'not-activated', partial: true }],
  [{ binding: 'mine', activated: true, otherCard: true }, { outcome: 'already-current-account' }],
  [{ activated: true }, NEEDS_RESET],
  [{ locked: true, signedOut: true }, blocked('locked')],
  [{ signedOut: true }, UNKNOWN],
  [{ binding: 'fails' }, UNKNOWN],
  [{ binding: 'mine, without id' }, UNKNOWN],
  [{ otherCard: 'fails' }, UNKNOWN],
  [{ binding: 'bound-other-user' }, { outcome: 'belongs-to-another-user' }],
  [{ binding: 'unbind-pending' }, blocked('unbinding')],
  [{ binding: 'mine', activated: true, loss: 'unverifiable' }, blocked('loss-unverifiable')],
  [{ binding: 'mine', activated: true, loss: 'deny-lost' }, blocked('lost')],
  [{ binding: 'mine', loss: 'deny-lost', replacement: 'fails' }, blocked('lost')],
  [{ binding: 'mine', loss: 'deny-lost', replacement: 'retired-original' }, blocked('retired')],
  [{ otherCard: true }, OTHER_CARD],
  [{ otherCard: true, replacement: 'ready, without case' }, OTHER_CARD],
  [
    { otherCard: true, replacement: 'not-yet' },
    { ...OTHER_CARD, notReplacement: true },
  ],
  [
    { otherCard: true, replacement: 'other-card' },
    { ...OTHER_CARD, notReplacement: true },
  ],
  [{ otherCard: true, replacement: 'fails' }, UNKNOWN],
  [{ otherCard: true, replacement: 'needs-delivery-verification' }, sent('delivery-verification', false)],
  [{ replacement: 'needs-delivery-verification' }, sent('delivery-verification', false)],
  [{ replacement: 'not-yet' }, { outcome: 'not-activated', partial: false }],
  [{ replacement: 'fails' }, UNKNOWN],
  [{ activated: true, replacement: 'fails' }, NEEDS_RESET],
  [{ otherCard: true, replacement: 'ready' }, sent('ready', false)],
  [{ otherCard: true, replacement: 'ready', binding: 'mine' }, sent('ready', true)],
  [{ otherCard: true, replacement: 'ready', activated: true }, NEEDS_RESET],
])('classifies %j', async (facts, expected) => {
  const { result, replacement } = await classify(facts);
  // The tail is expected with every outcome, "unknown" included, so the user can be shown which
  // card is meant.
  expect(result).toEqual({ ...expected, cardTail: '4711' });
  // The context must come with a replacement card and with no other outcome.
  expect(replacement).toEqual(
    result.outcome === 'replacement-card' ? { caseId: 'case', oldCardSn: 'OLD' } : undefined,
  );
});

it('shows the last four characters of a short serial', () => {
  // Ten characters are one short of the eleven needed for the printed digits, so the last four are
  // taken.
  expect(cardDisplayDigits('0123456789')).toBe('6789');
});
