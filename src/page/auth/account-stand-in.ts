/*
 * Stands in for the page bridge's account calls, with one reply that a test can switch between
 * requests. The form requests come from one mock factory that reads the fields at each call, while
 * the state calls report nobody signed in and logout succeeds, whatever the reply.
 */
import { vi } from 'vitest';
import type { AccountActionResult, AccountFailureReason, AccountStateView } from '#shared/account';
import type { PageDeps } from './kit';

type Reply = 'ok' | 'rejected' | AccountFailureReason;

/** The page bridge's account calls with answers that a test chooses; `delay` makes them slow. */
export class AccountStandIn {
  reply: Reply = 'ok';
  delay = 0;
  notice: AccountStateView['notice'];

  private answer<Extra>(extra: Extra) {
    return vi.fn(async (_params: object): Promise<AccountActionResult<Extra>> => {
      // Taken before the wait, so a change of `reply` affects later calls and not one that is
      // pending.
      const reply = this.reply;
      await new Promise((resolve) => setTimeout(resolve, this.delay));
      if (reply === 'rejected') throw new Error('[E_HANDLER] gone');
      return reply === 'ok' ? { ok: true, ...extra } : { ok: false, reason: reply };
    });
  }

  private readonly state = async (): Promise<AccountStateView> => ({
    authState: 'Unauthenticated',
    maskedPhone: null,
    ...(this.notice && { notice: this.notice }),
  });

  /**
   * Has to stay below `state`, as fields are initialized in order and this one reads it.
   */
  readonly account = {
    state: this.state,
    validate: this.state,
    logout: async () => ({ ok: true }) as const,
    login: this.answer({}),
    sendRegisterSms: this.answer({ cooldownSeconds: 60 }),
    verifyRegisterSms: this.answer({ expiresInSeconds: 600 }),
    register: this.answer({}),
    sendRecoverSms: this.answer({ cooldownSeconds: 60 }),
    verifyRecoverSms: this.answer({ expiresInSeconds: 600 }),
    resetPassword: this.answer({}),
  };

  /**
   * The instance itself serves as the bridge, since it has the `account` family that the pages ask
   * for.
   */
  readonly deps: PageDeps = { bridge: this };
}
