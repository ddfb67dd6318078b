import {
  type AccountSession,
  cardFlowSessionOf,
  type HttpTransport,
  InMemorySessionStore,
  isFreshSession,
  isValidSession,
  type SessionStore,
  sessionHeaders,
  type TransportAnswer,
} from '@corvel/account-host';
import { answerField, isCount, isLine, isToken, recordOf } from '@corvel/contract';
import { AuthErrorRouter, type RevokedReason } from '../frame/auth-error-router';
import { callAuthed } from '../frame/call-authed';
import { codeOf } from '../frame/workflow-error';
import { F40Error } from './f40-error';

export type AuthState =
  | 'Unauthenticated'
  | 'LoggingIn'
  | 'Registering'
  | 'Recovering'
  | 'Authenticated'
  | 'Renewing';

/** What proves that the phone number is the sender's. */
type Proof<Ticket extends string> = Record<Ticket, string> | { smsCode: string };

export interface AccountClientOptions {
  transport: HttpTransport;
  installationId: string;
  deviceLabel: string;
  store?: SessionStore;
  onAuthStateChange?: (state: AuthState) => void;
  nowMs?: () => number;
}

/** Speaks the server's account protocol, and owns the stored session and the state that follows from it. */
export class AccountClient {
  private readonly store: SessionStore;
  private readonly nowMs: () => number;
  private readonly router = new AuthErrorRouter((_reason, authToken) => this.endSession(authToken));
  private state: AuthState;
  private probe: { authToken: string; outcome: Promise<'alive' | 'revoked'> } | null = null;

  constructor(private readonly options: AccountClientOptions) {
    this.store = options.store ?? new InMemorySessionStore();
    this.nowMs = options.nowMs ?? Date.now;
    this.state = this.store.load() ? 'Authenticated' : 'Unauthenticated';
    this.store.onDropped?.(() => this.setState('Unauthenticated'));
  }

  getAuthState(): AuthState {
    return this.state;
  }

  getSession(): AccountSession | null {
    return this.store.load();
  }

  getCurrentUserId(): string | null {
    return this.getSession()?.userId ?? null;
  }

  getCurrentMaskedPhoneNumber(): string | null {
    return this.getSession()?.phoneNumberMasked ?? null;
  }

  getCurrentSessionId(): string | null {
    return this.getSession()?.accountDeviceSession.sessionId ?? null;
  }

  getCurrentAccountDeviceId(): string | null {
    return this.getSession()?.accountDeviceSession.accountDeviceId ?? null;
  }

  async requestSendSMS(input: { phone: string; purpose: 'register' | 'recover' }) {
    const body = await this.callOpen('/account/send-sms', input, 'F40_SMS_FAILED');
    return { cooldownSeconds: isCount(body.cooldownSeconds) ? body.cooldownSeconds : 0 };
  }

  async requestVerifyRegisterSms(input: { phone: string; smsCode: string }) {
    const body = await this.callOpen('/account/register/verify-sms', input, 'F40_SMS_FAILED');
    return {
      registrationTicket: answerField(body, 'registrationTicket', isToken),
      expiresInSeconds: answerField(body, 'expiresInSeconds', isCount),
    };
  }

  async requestVerifyRecoverSms(input: { phone: string; smsCode: string }) {
    const body = await this.callOpen('/account/recover-password/verify-sms', input, 'F40_SMS_FAILED');
    return {
      recoveryTicket: answerField(body, 'recoveryTicket', isToken),
      expiresInSeconds: answerField(body, 'expiresInSeconds', isCount),
    };
  }

  requestRegister(
    input: { phone: string; password: string; nickname?: string } & Proof<'registrationTicket'>,
  ): Promise<{ ok: true }> {
    const { phone, password } = input;
    const nickname = input.nickname?.trim();
    return this.preSessionAuth('Registering', '/account/register', {
      phone,
      password,
      ...proofOf(input, 'registrationTicket'),
      ...(nickname && { nickname }),
    });
  }

  requestLogin({ phone, password }: { phone: string; password: string }): Promise<{ ok: true }> {
    return this.preSessionAuth('LoggingIn', '/account/login', { phone, password });
  }

  async requestRecoverPassword(
    input: { phone: string; newPassword: string } & Proof<'recoveryTicket'>,
  ): Promise<{ ok: true }> {
    // Whoever resets the password from within the settings stays signed in meanwhile.
    if (!this.store.load()) this.setState('Recovering');
    const { phone, newPassword } = input;
    const body = { phone, newPassword, ...proofOf(input, 'recoveryTicket') };
    try {
      await this.callOpen('/account/recover-password', body, 'F40_RECOVER_FAILED');
      return { ok: true };
    } finally {
      this.setState(this.store.load() ? 'Authenticated' : 'Unauthenticated');
    }
  }

  async getMe(): Promise<Record<string, unknown>> {
    return objectOf(await this.callAsAccount('GET', '/account/me'));
  }

  async requestPasswordReauth(
    password: string,
    reauthContext: string,
  ): Promise<{ passwordReauthProof: string }> {
    const body = { password, reauthContext };
    const answer = await this.callAsAccount('POST', '/account/password-reauth', body);
    return { passwordReauthProof: answerField(objectOf(answer), 'passwordReauthProof', isToken) };
  }

  async requestUpdateProfile(input: unknown) {
    const answer = objectOf(await this.callAsAccount('PATCH', '/account/me', input));
    const profile = { nickname: textOrNull(answer.nickname), avatarUrl: textOrNull(answer.avatarUrl) };
    const session = this.store.load();
    if (session) this.store.persist({ ...session, ...profile });
    return { ok: true as const, ...profile };
  }

  async refresh(): Promise<void> {
    this.setState('Renewing');
    const { token, accountDeviceSession } = recordOf(
      (await this.callAsAccount('POST', '/account/refresh-token')).body,
    );
    const session = this.store.load();
    const renewed = { ...session, authToken: token, accountDeviceSession };
    if (session && isValidSession(renewed)) this.store.persist(renewed);
    this.setState(session ? 'Authenticated' : 'Unauthenticated');
  }

  /** Holds at once on this computer; the server is told without waiting for it. */
  async requestLogout(): Promise<void> {
    const session = this.store.load();
    this.signOutHere();
    if (!session) return;
    const request = { method: 'POST', path: '/account/logout', headers: headersOf(session) };
    this.options.transport(request).catch(() => undefined);
  }

  notifySessionRevoked(_reason: RevokedReason = 'invalid'): void {
    if (this.state !== 'Unauthenticated' || this.store.load()) this.signOutHere();
  }

  /** Ends the session of that token. A later one, of somebody who signed in meanwhile, goes on. */
  endSession(authToken: string): void {
    if (this.store.load()?.authToken === authToken) this.signOutHere();
  }

  private signOutHere(): void {
    this.store.clear();
    this.setState('Unauthenticated');
  }

  private setState(state: AuthState): void {
    if (state === this.state) return;
    this.state = state;
    this.options.onAuthStateChange?.(state);
  }

  /** A request that needs no session. */
  private async callOpen(path: string, body: object, defaultCode: string): Promise<Record<string, unknown>> {
    const answer = await this.options.transport({ method: 'POST', path, headers: {}, body });
    if (answer.status !== 200) throw new F40Error(codeOf(answer, defaultCode), answer.status);
    return objectOf(answer);
  }

  private async preSessionAuth(state: AuthState, path: string, input: object): Promise<{ ok: true }> {
    const { installationId, deviceLabel } = this.options;
    this.setState(state);
    try {
      const body = await this.callOpen(path, { ...input, installationId, deviceLabel }, 'F40_AUTH_FAILED');
      this.store.persist(this.usableSession(body));
    } catch (error) {
      // An earlier session must not work on behind a screen that says "signed out".
      if (this.store.load()) this.store.clear();
      this.setState('Unauthenticated');
      throw error;
    }
    this.setState('Authenticated');
    return { ok: true };
  }

  /** An answer without one leaves open what the server did, like an answer that got lost. */
  private usableSession(body: Record<string, unknown>): AccountSession {
    const session = {
      userId: answerField(body, 'userId', isToken),
      phoneNumberMasked: answerField(body, 'phoneNumberMasked', isLine),
      authToken: body.token,
      accountDeviceSession: body.accountDeviceSession,
      nickname: textOrNull(body.nickname),
      avatarUrl: textOrNull(body.avatarUrl),
      registeredAt: body.registeredAt,
    };
    if (isValidSession(session) && isFreshSession(session, this.nowMs())) return session;
    throw new Error('the server answered without a usable session');
  }

  private async callAsAccount(method: string, path: string, body?: unknown): Promise<TransportAnswer> {
    const session = this.store.load();
    if (!session) throw new F40Error('F40_NOT_AUTHENTICATED', 401, 'no active session');
    const { authToken } = session;
    const { answer, decision } = await callAuthed(
      { transport: this.options.transport, router: this.router, session: cardFlowSessionOf(session) },
      { method, path, body },
      { scope: 'account-scoped', probeOnMalformed: true },
    );
    switch (decision) {
      case 'forced-logout':
        throw new F40Error(codeOf(answer, 'F40_SESSION_EXPIRED'), 401, 'forced logout');
      case 'malformed-probe':
        if ((await this.probeAccountAuthOnMalformed401(authToken)) === 'alive') {
          throw new F40Error('F40_REQUEST_FAILED', answer.status, 'malformed 401 · session alive');
        }
        this.endSession(authToken);
        throw new F40Error('F40_SESSION_EXPIRED', 401, 'forced logout (malformed-401 probe)');
    }
    if (answer.status >= 200 && answer.status < 300) return answer;
    throw new F40Error(codeOf(answer, 'F40_REQUEST_FAILED'), answer.status);
  }

  /** Asks the server whether the session still holds; callers that come meanwhile share the answer. */
  private probeAccountAuthOnMalformed401(authToken: string): Promise<'alive' | 'revoked'> {
    const session = this.store.load();
    if (session?.authToken !== authToken) return Promise.resolve('revoked');
    if (this.probe?.authToken === authToken) return this.probe.outcome;
    const request = { method: 'GET', path: '/account/me', headers: headersOf(session) };
    const outcome = this.options.transport(request).then(
      ({ status }) => (status === 200 ? 'alive' : 'revoked'),
      () => 'revoked' as const,
    );
    const probe = { authToken, outcome };
    this.probe = probe;
    void outcome.then(() => {
      if (this.probe === probe) this.probe = null;
    });
    return outcome;
  }
}

function headersOf(session: AccountSession): Record<string, string> {
  return sessionHeaders(cardFlowSessionOf(session));
}

function proofOf<Ticket extends string>(input: Proof<Ticket>, ticket: Ticket): Record<string, string> {
  return ticket in input
    ? { [ticket]: (input as Record<Ticket, string>)[ticket] }
    : { smsCode: (input as { smsCode: string }).smsCode };
}

function textOrNull(value: unknown): string | null {
  return isLine(value) ? value : null;
}

/** A success without one isn't the service's: a proxy's page, say. What became of the request is then open. */
function objectOf({ body }: TransportAnswer): Record<string, unknown> {
  if (typeof body !== 'object' || body === null || Array.isArray(body)) {
    throw new Error('the server answered without a JSON object');
  }
  return recordOf(body);
}
