/*
 * An account that is never signed in: it holds no session, sends no requests and answers sign-in,
 * code and password actions with the same refusal.
 */
import type { AccountActionResult, AccountStateView } from '#shared/account';
import type { AccountPort } from './account-port';

const UNAVAILABLE = { ok: false, reason: 'unavailable' } as const;

/** Stands in until the application is ready, and for good without the server. */
export class MockAccountHost implements AccountPort {
  state(): AccountStateView {
    return { authState: 'mock', maskedPhone: null };
  }

  async validate() {
    return this.state();
  }

  sessionForCardFlows() {
    return null;
  }

  async requestPasswordReauth(): Promise<string> {
    // Throws because the promised string leaves no room for a refusal.
    throw new Error('F40_UNAVAILABLE: mock account');
  }

  async logout(): Promise<AccountActionResult> {
    return { ok: true };
  }

  endSession(): void {}

  /**
   * Shared as fields, since these actions ignore their parameters and answer alike.
   */
  login = refuse;
  sendRegisterSms = refuse;
  verifyRegisterSms = refuse;
  register = refuse;
  sendRecoverSms = refuse;
  verifyRecoverSms = refuse;
  resetPassword = refuse;
}

async function refuse() {
  return UNAVAILABLE;
}
