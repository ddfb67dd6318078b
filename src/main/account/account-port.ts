import type { CardFlowSession } from '@corvel/account-host';
import type { AccountActionResult, AccountStateView } from '#shared/account';

/** The account as the rest of the main process sees it. Parameters come from the page, unchecked. */
export interface AccountPort {
  state(): AccountStateView;
  validate(): Promise<AccountStateView>;
  sessionForCardFlows(): CardFlowSession | null;
  /** Proof that the user typed the account's password just now. */
  requestPasswordReauth(password: string, context: string): Promise<string>;
  login(params: unknown): Promise<AccountActionResult>;
  logout(): Promise<AccountActionResult>;
  /** For an answer that ends the session it was asked with: a session begun since then goes on. */
  endSession(authToken: string): void;
  sendRegisterSms(params: unknown): Promise<AccountActionResult<{ cooldownSeconds: number }>>;
  verifyRegisterSms(params: unknown): Promise<AccountActionResult<{ expiresInSeconds: number }>>;
  register(params: unknown): Promise<AccountActionResult>;
  sendRecoverSms(params: unknown): Promise<AccountActionResult<{ cooldownSeconds: number }>>;
  verifyRecoverSms(params: unknown): Promise<AccountActionResult<{ expiresInSeconds: number }>>;
  resetPassword(params: unknown): Promise<AccountActionResult>;
}
