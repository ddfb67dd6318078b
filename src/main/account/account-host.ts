/*
 * Carries out the page's account actions through an AccountClient and turns their outcome into
 * plain results. Unchecked parameters are read field by field, and blank ones are refused before a
 * request is made. A verification leaves a ticket in this object, which the later registration or
 * password reset takes up, so the verification has to come first. The session store is shared with
 * the client: the host sets its remember choice and reads its expiry, while state changes in the
 * client lead to a publish of the full view.
 */
import {
  type CardFlowSession,
  cardFlowSessionOf,
  type HttpTransport,
  type SessionStore,
} from '@corvel/account-host';
import { AccountClient } from '@corvel/client-workflows';
import type { AccountActionResult, AccountStateView } from '#shared/account';
import { fieldOf, strOf } from '../fields';
import type { AccountPort } from './account-port';
import {
  classifyAccountError,
  classifyLoginError,
  REGISTER_CODE_REASON,
  RESET_CODE_REASON,
  SEND_CODE_REASON,
  VERIFY_CODE_REASON,
  VERIFY_RECOVER_CODE_REASON,
} from './classify-account-error';
import { PhoneTicket } from './phone-ticket';
import { RememberSessionStore } from './remember-session-store';

export interface AccountHostDeps {
  transport: HttpTransport;
  installationId: string;
  deviceLabel: string;
  /**
   * Only a RememberSessionStore makes the remember choice and the expiry notice work; with another
   * store, or none, both are skipped.
   */
  store?: SessionStore;
  publish: (view: AccountStateView) => void;
  nowMs?: () => number;
}

const INVALID_INPUT = { ok: false, reason: 'invalid-input' } as const;
const VERIFICATION_EXPIRED = { ok: false, reason: 'verification-expired' } as const;

/** The signed-in account. Its token never leaves the main process. */
export class AccountHost implements AccountPort {
  private readonly client: AccountClient;
  /**
   * Two separate tickets, so that a number verified for registration does not open a password
   * reset, or the reverse.
   */
  private readonly registration: PhoneTicket;
  private readonly recovery: PhoneTicket;

  constructor(private readonly deps: AccountHostDeps) {
    // publish is kept from the client, and nowMs is taken out to give it a default. Client and
    // tickets then measure time by the same clock.
    const { publish, nowMs = Date.now, ...client } = deps;
    this.client = new AccountClient({ ...client, nowMs, onAuthStateChange: () => publish(this.state()) });
    this.registration = new PhoneTicket(nowMs);
    this.recovery = new PhoneTicket(nowMs);
  }

  state(): AccountStateView {
    // Reading the session can end it, and with it the state.
    const maskedPhone = this.client.getCurrentMaskedPhoneNumber();
    const authState = this.client.getAuthState();
    const { store } = this.deps;
    // A new sign-in hides the notice even if the store has not yet cleared its mark. Spreading
    // false in the next line adds no notice key.
    const lapsed = authState !== 'Authenticated' && store instanceof RememberSessionStore && store.expired();
    return { authState, maskedPhone, ...(lapsed && { notice: 'remember-expired' }) };
  }

  async validate(): Promise<AccountStateView> {
    // A session that the server no longer knows is ended on the way.
    if (this.client.getAuthState() !== 'Unauthenticated') await this.client.getMe().catch(() => undefined);
    return this.state();
  }

  sessionForCardFlows(): CardFlowSession | null {
    const session = this.client.getSession();
    return session && cardFlowSessionOf(session);
  }

  /**
   * Unlike the actions that return a result with a reason, this one rejects when the request
   * fails, so the caller has to handle the error.
   */
  async requestPasswordReauth(password: string, context: string): Promise<string> {
    return (await this.client.requestPasswordReauth(password, context)).passwordReauthProof;
  }

  endSession(authToken: string): void {
    this.client.endSession(authToken);
  }

  async login(params: unknown): Promise<AccountActionResult> {
    const phone = strOf(params, 'phone').trim();
    // Not trimmed, as spaces may belong to a password. Blanks alone therefore pass the check
    // below.
    const password = strOf(params, 'password');
    if (!phone || !password) return INVALID_INPUT;
    const { store } = this.deps;
    // Must come before the request: the store looks at this choice when the new session is
    // persisted. Anything but the boolean true, such as 'yes', means not remembered.
    if (store instanceof RememberSessionStore) store.setRemember(fieldOf(params, 'remember') === true);
    return this.client.requestLogin({ phone, password }).catch(classifyLoginError);
  }

  async logout(): Promise<AccountActionResult> {
    await this.client.requestLogout();
    return { ok: true };
  }

  sendRegisterSms(params: unknown) {
    return this.sendSms(params, 'register');
  }

  sendRecoverSms(params: unknown) {
    return this.sendSms(params, 'recover');
  }

  verifyRegisterSms(params: unknown) {
    // The callback gives the ticket a common name, so that verifySms can serve both registration
    // and recovery.
    return this.verifySms(params, this.registration, VERIFY_CODE_REASON, async (input) => {
      const { registrationTicket, expiresInSeconds } = await this.client.requestVerifyRegisterSms(input);
      return { ticket: registrationTicket, expiresInSeconds };
    });
  }

  verifyRecoverSms(params: unknown) {
    return this.verifySms(params, this.recovery, VERIFY_RECOVER_CODE_REASON, async (input) => {
      const { recoveryTicket, expiresInSeconds } = await this.client.requestVerifyRecoverSms(input);
      return { ticket: recoveryTicket, expiresInSeconds };
    });
  }

  async register(params: unknown): Promise<AccountActionResult> {
    const phone = strOf(params, 'phone').trim();
    const password = strOf(params, 'password');
    if (!phone || !password) return INVALID_INPUT;
    // Asking with a different number also drops the kept ticket, so a changed phone needs a new
    // verification.
    const registrationTicket = this.registration.of(phone);
    if (!registrationTicket) return VERIFICATION_EXPIRED;
    const result = await attempt(REGISTER_CODE_REASON, () =>
      this.client.requestRegister({ phone, password, registrationTicket }),
    );
    // After any other refusal the same ticket lets the user correct the password.
    if (result.ok || result.reason === 'verification-expired' || result.reason === 'phone-taken') {
      // Names the ticket that was used. If the user verified again while the request ran, the
      // newer ticket stays.
      this.registration.drop(registrationTicket);
    }
    return result;
  }

  async resetPassword(params: unknown): Promise<AccountActionResult> {
    const phone = strOf(params, 'phone').trim();
    const newPassword = strOf(params, 'newPassword');
    if (!phone || !newPassword) return INVALID_INPUT;
    const recoveryTicket = this.recovery.of(phone);
    if (!recoveryTicket) return VERIFICATION_EXPIRED;
    const result = await attempt(RESET_CODE_REASON, () =>
      this.client.requestRecoverPassword({ phone, newPassword, recoveryTicket }),
    );
    // A weak password keeps the ticket for another try; success or an expired verification ends
    // it.
    if (result.ok || result.reason === 'verification-expired') this.recovery.drop(recoveryTicket);
    return result;
  }

  private async sendSms(
    params: unknown,
    purpose: 'register' | 'recover',
  ): Promise<AccountActionResult<{ cooldownSeconds: number }>> {
    const phone = strOf(params, 'phone').trim();
    if (!phone) return INVALID_INPUT;
    // The refusal table is empty, so a service refusal gets its reason from the HTTP status alone.
    return attempt(SEND_CODE_REASON, async () => ({
      ok: true,
      ...(await this.client.requestSendSMS({ phone, purpose })),
    }));
  }

  private async verifySms(
    params: unknown,
    kept: PhoneTicket,
    reasons: Parameters<typeof classifyAccountError>[1],
    verify: (input: {
      phone: string;
      smsCode: string;
    }) => Promise<{ ticket: string; expiresInSeconds: number }>,
  ): Promise<AccountActionResult<{ expiresInSeconds: number }>> {
    const phone = strOf(params, 'phone').trim();
    const smsCode = strOf(params, 'smsCode').trim();
    if (!phone || !smsCode) return INVALID_INPUT;
    // Dropped before the request, so a failed verification leaves no older ticket to use. Blank
    // input returns earlier and leaves the ticket alone.
    kept.drop();
    return attempt(reasons, async () => {
      const { ticket, expiresInSeconds } = await verify({ phone, smsCode });
      // The ticket stays here; the result tells the page only how long it lasts.
      kept.keep(phone, ticket, expiresInSeconds);
      return { ok: true, expiresInSeconds };
    });
  }
}

/**
 * Runs a request and turns a rejection into a failure result, with the table of codes that belongs
 * to that step.
 */
async function attempt<Success extends { ok: true }>(
  reasons: Parameters<typeof classifyAccountError>[1],
  work: () => Promise<Success>,
) {
  try {
    // The await is needed: a promise returned without it would reject outside this try, past the
    // catch.
    return await work();
  } catch (error) {
    return classifyAccountError(error, reasons);
  }
}
