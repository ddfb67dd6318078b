// biome-ignore lint/style/noRestrictedImports: a type alone, of which nothing reaches the page
import type { AuthState } from '@corvel/client-workflows';
import type { Request } from './requests';

export type { AuthState };

export interface AccountStateView {
  /** "pending" only on the page, until the first state reaches it; "mock" without the server. */
  authState: AuthState | 'pending' | 'mock';
  maskedPhone: string | null;
  /** The remembered sign-in had run out. */
  notice?: 'remember-expired';
}

export const ACCOUNT_STATE_TOPIC = 'host.account.state';
export const INITIAL_ACCOUNT_STATE_VIEW: AccountStateView = Object.freeze({
  authState: 'pending',
  maskedPhone: null,
});

export type AccountFailureReason =
  | 'invalid-input'
  | 'bad-credentials'
  | 'account-suspended'
  | 'session-cap'
  | 'code-invalid'
  | 'phone-taken'
  | 'phone-not-registered'
  | 'verification-expired'
  | 'weak-password'
  | 'rate-limited'
  | 'network'
  | 'unknown'
  | 'failed'
  | 'unavailable';

/** `code` is the server's own word for a failure it reported. */
export type AccountActionResult<Extra = unknown> =
  | ({ ok: true } & Extra)
  | { ok: false; reason: AccountFailureReason; code?: string };

export interface AccountEvents {
  'host.account.state': AccountStateView;
}

export interface AccountRequests {
  'account.state': Request<undefined, AccountStateView>;
  'account.validate': Request<undefined, AccountStateView>;
  'account.login': Request<{ phone: string; password: string; remember: boolean }, AccountActionResult>;
  'account.logout': Request<undefined, AccountActionResult>;
  'account.sendRegisterSms': Request<{ phone: string }, AccountActionResult<{ cooldownSeconds: number }>>;
  'account.verifyRegisterSms': Request<
    { phone: string; smsCode: string },
    AccountActionResult<{ expiresInSeconds: number }>
  >;
  'account.register': Request<{ phone: string; password: string }, AccountActionResult>;
  'account.sendRecoverSms': Request<{ phone: string }, AccountActionResult<{ cooldownSeconds: number }>>;
  'account.verifyRecoverSms': Request<
    { phone: string; smsCode: string },
    AccountActionResult<{ expiresInSeconds: number }>
  >;
  'account.resetPassword': Request<{ phone: string; newPassword: string }, AccountActionResult>;
}
