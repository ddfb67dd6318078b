import type { AccountActionResult, AccountFailureReason, AccountStateView } from '#shared/account';
import type { Answers } from '../runtime/bridge-stand-in';

/** Read at every request, so that a test can change it on the way. */
export interface AccountScript {
  /** "rejected": the call itself fails. */
  reply: 'ok' | 'rejected' | AccountFailureReason;
  delayMs: number;
  notice?: AccountStateView['notice'];
}

/** For the bridge's stand-in: nobody is signed in, and every request of the signed-out screens gets the same reply. */
export function accountAnswers(script: AccountScript): Answers {
  async function answer<Extra>(extra: Extra): Promise<AccountActionResult<Extra>> {
    const { reply, delayMs } = script;
    await new Promise((resolve) => setTimeout(resolve, delayMs));
    if (reply === 'rejected') throw new Error('gone');
    return reply === 'ok' ? { ok: true, ...extra } : { ok: false, reason: reply };
  }
  return {
    'account.state': () => ({ authState: 'Unauthenticated', maskedPhone: null, notice: script.notice }),
    'account.login': () => answer({}),
    'account.sendRegisterSms': () => answer({ cooldownSeconds: 60 }),
    'account.verifyRegisterSms': () => answer({ expiresInSeconds: 600 }),
    'account.register': () => answer({}),
    'account.sendRecoverSms': () => answer({ cooldownSeconds: 60 }),
    'account.verifyRecoverSms': () => answer({ expiresInSeconds: 600 }),
    'account.resetPassword': () => answer({}),
  };
}
