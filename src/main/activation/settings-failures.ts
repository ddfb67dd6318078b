/*
 * Turns whatever a PIN reset or a loss report has thrown into a refusal with one reason. Both go
 * through `refusalOf`, each with its own ordered table of patterns.
 */
import { recordOf } from '@corvel/contract';
import { log } from '@corvel/log';
import type { LossFailure, PinResetFailure } from '#shared/settings';

/** The first pattern that the error's code or message holds gives the reason. */
type Reasons<Reason> = readonly (readonly [RegExp, Reason])[];

const WRONG_PASSWORD = /PASSWORD_REAUTH|F40_BAD_CREDENTIALS|F40_PASSWORD/;
/** The last two are the HTTP client's words for a request without an answer. */
const UNREACHABLE = /UNREACHABLE|ECONNREFUSED|NETWORK|fetch failed|operation was aborted/i;

/**
 * The order decides when several patterns fit. The broad last one must stay last: "fetch failed,
 * outcome unknown" fits it too, but gives `unreachable` because that row comes first.
 */
const RESET_REASONS: Reasons<PinResetFailure> = [
  [/F45_RESET_SMS_REQUIRED|F45_RESET_SMS_EXPIRED|SMS_CHALLENGE/, 'sms-required'],
  [/F45_RESET_SMS_INVALID/, 'sms-invalid'],
  [WRONG_PASSWORD, 'password-invalid'],
  [/F45_CARD_LOCKED/, 'locked'],
  [/F45_CARD_NOT_BOUND/, 'not-bound'],
  [UNREACHABLE, 'unreachable'],
  [/F45_PIN_FORMAT_INVALID|F45_PIN_IS_FACTORY/, 'pin-invalid'],
  [/UNRESOLVED|UNKNOWN|OUTCOME/i, 'unknown'],
];

const LOSS_REASONS: Reasons<LossFailure> = [
  [/F43_ALREADY_LOST/, 'already-lost'],
  [/F43_RECOVER_SMS_REQUIRED|SMS_EXPIRED/, 'sms-required'],
  [/SMS_INVALID/, 'sms-invalid'],
  [WRONG_PASSWORD, 'password-invalid'],
  [UNREACHABLE, 'unreachable'],
];

export const resetFailure = (error: unknown) => refusalOf('the reset of the PIN', RESET_REASONS, error);
export const lossFailure = (error: unknown) => refusalOf('the loss of the card', LOSS_REASONS, error);

function refusalOf<Reason>(subject: string, reasons: Reasons<Reason>, error: unknown) {
  // The result carries only the reason, so the log is where the error itself can still be found.
  log.warn(`[settings] a step failed for ${subject}`, error);
  const { code = '', message = '' } = recordOf(error);
  // Code and message are searched as one text, so a code quoted inside a message counts too.
  // Without a match the reason is `failed`.
  const reason = reasons.find(([pattern]) => pattern.test(`${code} ${message}`))?.[1] ?? ('failed' as const);
  return { ok: false, reason } as const;
}
