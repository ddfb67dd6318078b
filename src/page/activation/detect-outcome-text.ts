/*
 * Turns a detection result that ends the setup into the text keys of its title and description.
 * The result type is cut out of the full detection union by outcome, so a caller has to rule out
 * the other outcomes first. Keys are returned instead of finished texts, which leaves the lookup
 * to the caller.
 */
import type { TextKey } from '@corvel/i18n';
import type { ActivationDetectResult, BlockedReason } from '#shared/activation';

/** The outcomes with which setup can't go on, whatever the user presses. */
export type RefusedCard = Extract<
  ActivationDetectResult,
  {
    outcome:
      | 'belongs-to-another-user'
      | 'account-has-other-card'
      | 'lost-or-blocked'
      | 'unrecognized'
      | 'unknown';
  }
>;

interface OutcomeText {
  title: TextKey;
  description: TextKey;
}

/**
 * A `Record` over the reasons, so a reason added to the shared type fails to compile until it has
 * its texts. `locked` has the same title as the PIN step's locked page.
 */
const BLOCKED: Record<BlockedReason, OutcomeText> = {
  retired: { title: 'activation.result.retired.title', description: 'activation.result.blocked.retired' },
  locked: { title: 'activation.pin.locked', description: 'activation.result.blocked.locked' },
  lost: { title: 'activation.result.blocked.title', description: 'activation.result.blocked.lost' },
  unbinding: { title: 'activation.result.blocked.title', description: 'activation.result.blocked.unbinding' },
  'loss-unverifiable': {
    title: 'activation.result.blocked.title',
    description: 'activation.result.blocked.loss-unverifiable',
  },
};

/**
 * There is no default case: with strict null checks, an outcome added to `RefusedCard` without a
 * case here is a compile error. Two outcomes choose their description by a further field:
 * `account-has-other-card` with `notReplacement` set keeps its title but says that this is not the
 * replacement card.
 */
export function detectOutcomeText(result: RefusedCard): OutcomeText {
  switch (result.outcome) {
    case 'belongs-to-another-user':
      return {
        title: 'activation.result.other-user.title',
        description: 'activation.result.other-user.desc',
      };
    case 'account-has-other-card':
      return {
        title: 'activation.result.other-card.title',
        description: result.notReplacement
          ? 'datarecovery.replace.not-this-card'
          : 'activation.result.other-card.desc',
      };
    case 'lost-or-blocked':
      return BLOCKED[result.blockedReason];
    case 'unrecognized':
      return {
        title: 'activation.result.unrecognized.title',
        description:
          result.unrecognizedReason === 'needs-reset'
            ? 'activation.result.unrecognized.needs-reset'
            : 'activation.result.unrecognized.desc',
      };
    case 'unknown':
      return { title: 'activation.result.unknown.title', description: 'activation.result.unknown.desc' };
  }
}
