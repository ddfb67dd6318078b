/*
 * Translates errors of account requests into the reasons the page can show. Each step has its own
 * table of service codes; a code outside it falls back to the HTTP status, and an error that is no
 * F40Error is classified as a transport failure.
 */
import { F40Error } from '@corvel/client-workflows';
import { classifyTransportError } from '@corvel/contract';
import type { AccountFailureReason } from '#shared/account';

type CodeReasons = Readonly<Record<string, AccountFailureReason>>;

export const LOGIN_CODE_REASON: CodeReasons = {
  F50_BAD_CREDENTIALS: 'bad-credentials',
  F50_RATE_LIMITED: 'rate-limited',
  F50_ACCOUNT_SUSPENDED: 'account-suspended',
  F50_SESSION_CAP_EXCEEDED: 'session-cap',
};

export const VERIFY_CODE_REASON: CodeReasons = {
  F50_SMS_CODE_INVALID: 'code-invalid',
  F50_PHONE_TAKEN: 'phone-taken',
};

export const REGISTER_CODE_REASON: CodeReasons = {
  F50_REGISTRATION_EXPIRED: 'verification-expired',
  F50_PHONE_TAKEN: 'phone-taken',
  F50_WEAK_PASSWORD: 'weak-password',
};

export const VERIFY_RECOVER_CODE_REASON: CodeReasons = {
  F50_RESET_CODE_INVALID: 'code-invalid',
  F50_PHONE_NOT_REGISTERED: 'phone-not-registered',
};

export const RESET_CODE_REASON: CodeReasons = {
  F50_RECOVERY_EXPIRED: 'verification-expired',
  F50_WEAK_PASSWORD: 'weak-password',
};

/** Sending a code has no refusals of its own. */
export const SEND_CODE_REASON: CodeReasons = {};

export interface AccountFailure {
  ok: false;
  reason: AccountFailureReason;
  code?: string;
}

/**
 * The code is passed on even when it is unlisted: status 400 with code 'toString' gives reason
 * 'failed' and code 'toString'. Transport failures carry no code.
 */
export function classifyAccountError(error: unknown, reasons: CodeReasons): AccountFailure {
  if (error instanceof F40Error) {
    // Codes come from outside, so inherited names must not match: a plain lookup of 'toString'
    // would return a function.
    const own = Object.hasOwn(reasons, error.code) ? reasons[error.code] : undefined;
    return { ok: false, reason: own ?? reasonOfStatus(error.status), code: error.code };
  }
  return { ok: false, reason: classifyTransportError(error) };
}

export const classifyLoginError = (error: unknown) => classifyAccountError(error, LOGIN_CODE_REASON);

function reasonOfStatus(status: number): AccountFailureReason {
  if (status === 429) return 'rate-limited';
  // 503 gives 'network', 500 gives 'unknown' and 400 gives 'failed'.
  if (status >= 502 && status <= 504) return 'network';
  return status >= 500 ? 'unknown' : 'failed';
}
