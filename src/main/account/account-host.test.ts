/*
 * Runs a real AccountHost over a scripted transport and checks what it answers, sends and
 * publishes. The tests share answers, which maps a request path to its scripted outcome, sent and
 * published, which record in order, and the clock now, which moves only when a test changes it.
 * beforeEach rebuilds them all, so no session or ticket passes from one test to the next. An
 * answer must be scripted before the call that asks for it.
 */
import type { HttpTransport, TransportAnswer, TransportRequest } from '@corvel/account-host';
import { InMemorySessionStore } from '@corvel/account-host';
import { beforeEach, expect, it } from 'vitest';
import type { AccountStateView } from '#shared/account';
import { AccountHost } from './account-host';
import { RememberSessionStore } from './remember-session-store';

/**
 * An Error is thrown by the transport as a connection failure would be. A promise holds the answer
 * back until the test settles it.
 */
type Script = TransportAnswer | Error | Promise<TransportAnswer>;

let answers: Record<string, Script>;
let sent: TransportRequest[];
let published: string[];
let now: number;
let host: AccountHost;

/**
 * The default for issuedAt is evaluated at each call, so the session is issued at the current
 * value of now. The type is unknown so that a test can pass a malformed time.
 */
const sessionAnswer = (token: string, issuedAt: unknown = now): TransportAnswer => ({
  status: 200,
  body: {
    userId: 'u',
    phoneNumberMasked: '138****0001',
    token,
    accountDeviceSession: { accountDeviceId: 'd', sessionId: 's', issuedAt },
  },
});
const refusal = (status: number, body?: object): TransportAnswer => ({ status, body });
/**
 * Node's fetch reports a refused connection in this shape: a TypeError with the system code in its
 * cause.
 */
const connectFailure = Object.assign(new TypeError('fetch failed'), { cause: { code: 'ECONNREFUSED' } });
const timeOut = new DOMException('This operation was aborted', 'AbortError');

beforeEach(() => {
  answers = {};
  sent = [];
  published = [];
  now = 1_000_000;
  // The request is recorded before the answer is awaited, so sent also holds requests that fail or
  // still wait. A path without a script gets a 200 with an empty object.
  const transport: HttpTransport = async (request) => {
    sent.push(request);
    const answer = await answers[request.path];
    if (answer instanceof Error) throw answer;
    return answer ?? { status: 200, body: {} };
  };
  host = new AccountHost({
    transport,
    installationId: 'i',
    deviceLabel: 'computer',
    store: new RememberSessionStore(new InMemorySessionStore(), () => now),
    // A notice takes the place of the state's name, so a lapsed remembered session shows up as
    // 'remember-expired' and not as 'Unauthenticated'.
    publish: ({ authState, notice }: AccountStateView) => published.push(notice ?? authState),
    nowMs: () => now,
  });
});

/**
 * Phone and password both carry outer spaces, to show that the phone is trimmed and the password
 * is not.
 */
const login = (token = 't1', remember: unknown = true) => {
  answers['/account/login'] = sessionAnswer(token);
  return host.login({ phone: ' 13800000001 ', password: ' abc ', remember });
};
const paths = () => sent.map(({ path }) => path);

it('sends the password as typed, publishes each state once, and hands out the session', async () => {
  expect(await login()).toEqual({ ok: true });
  expect(sent[0]).toMatchObject({ headers: {}, body: { phone: '13800000001', password: ' abc ' } });
  expect(published).toEqual(['LoggingIn', 'Authenticated']);
  expect(host.state()).toEqual({ authState: 'Authenticated', maskedPhone: '138****0001' });
  expect(host.sessionForCardFlows()).toEqual({ authToken: 't1', accountDeviceId: 'd', userId: 'u' });
  // A phone of blanks is empty after trimming, so the host answers by itself and the count of sent
  // requests stays at one.
  expect(await host.login({ phone: '  ', password: 'x' })).toEqual({ ok: false, reason: 'invalid-input' });
  expect(sent).toHaveLength(1);
});

// A row without a fourth value expects no code, because the failure did not come as a refusal with
// an error code. The code 'toString' is also the name of a method that plain objects inherit; it
// must count as unlisted and give the reason of status 400. The session that is over was issued
// eight days before now, one day past the limit.
it.each<[string, () => Script, string, string?]>([
  [
    'wrong password',
    () => refusal(401, { code: 'F50_BAD_CREDENTIALS' }),
    'bad-credentials',
    'F50_BAD_CREDENTIALS',
  ],
  ['many tries', () => refusal(429), 'rate-limited', 'F40_AUTH_FAILED'],
  ['server in maintenance', () => refusal(503), 'network', 'F40_AUTH_FAILED'],
  ['server failing', () => refusal(500), 'unknown', 'F40_AUTH_FAILED'],
  ['unknown refusal', () => refusal(400, { code: 'toString' }), 'failed', 'toString'],
  ['server off', () => connectFailure, 'network'],
  ['no answer in time', () => timeOut, 'unknown'],
  ['success without a session', () => refusal(200, {}), 'unknown'],
  ['session that is over already', () => sessionAnswer('t', now - 8 * 24 * 3600 * 1000), 'unknown'],
  ['session without its time', () => sessionAnswer('t', 'today'), 'unknown'],
])('tells why nobody was signed in: %s', async (_case, answer, reason, code) => {
  answers['/account/login'] = answer();
  const result = await host.login({ phone: '13800000001', password: 'abcd1234' });
  // Spreading an undefined code adds no key to the expected object.
  expect(result).toEqual({ ok: false, reason, ...(code && { code }) });
  expect(published).toEqual(['LoggingIn', 'Unauthenticated']);
  expect(host.sessionForCardFlows()).toBeNull();
});

// The columns after the name are the answer to the reauth request, the answer of /account/me,
// whether the session survives and how many times /account/me is asked. A 401 that carries a
// reason or a code is decided without a probe. An empty 401 leads to one, and in these rows only a
// 200 from it keeps the session.
it.each<[string, TransportAnswer, Script, boolean, number]>([
  ['reason of a session', refusal(401, { reason: 'expired' }), refusal(200), false, 0],
  ['code of a session', refusal(401, { code: 'F40_ACCOUNT_DEVICE_REVOKED' }), refusal(200), false, 0],
  ['another code', refusal(401, { code: 'F40_BAD_CREDENTIALS' }), refusal(200), true, 0],
  ['empty, session alive', refusal(401), refusal(200), true, 1],
  ['empty, session gone', refusal(401), refusal(401), false, 1],
  ['empty, server failing', refusal(401), refusal(500), false, 1],
  ['empty, server gone', refusal(401), connectFailure, false, 1],
  ['forbidden', refusal(403, { code: 'F44_BINDING_REVOKED' }), refusal(200), true, 0],
])('keeps or ends the session after a 401: %s', async (_case, answer, me, kept, probes) => {
  await login();
  answers['/account/password-reauth'] = answer;
  answers['/account/me'] = me;
  // Both requests are under way before either is answered, so two empty 401s meet here and must
  // share one probe. That is why the table expects 1 and not 2.
  const calls = ['a', 'b'].map((password) => host.requestPasswordReauth(password, 'pin-reset'));
  for (const call of await Promise.allSettled(calls)) expect(call.status).toBe('rejected');
  expect(host.state().authState).toBe(kept ? 'Authenticated' : 'Unauthenticated');
  expect(paths().filter((path) => path === '/account/me')).toHaveLength(probes);
});

// Here the token decides which session an answer may end: a late 401 for 'old' must not touch
// 'new'.
it('keeps a new session when the answer to an old request ends the former one', async () => {
  await login('old');
  let answer = (_answer: TransportAnswer) => {};
  answers['/account/me'] = new Promise((done) => {
    answer = done;
  });
  // The request goes out with the old token and hangs on the promise above while the user signs
  // out and in again.
  const validation = host.validate();
  await host.logout();
  await login('new');
  answer(refusal(401, { reason: 'invalid' }));
  // validate reads the state after its request has settled, so it reports the session that is
  // current by then.
  expect((await validation).authState).toBe('Authenticated');
  // The former token matches nothing now and changes nothing; the current token, two lines below,
  // does end the session.
  host.endSession('old');
  expect(host.sessionForCardFlows()?.authToken).toBe('new');
  host.endSession('new');
  expect(host.state().authState).toBe('Unauthenticated');
});

it('signs out at once while the server is away', async () => {
  await login();
  answers['/account/logout'] = connectFailure;
  expect(await host.logout()).toEqual({ ok: true });
  expect(host.state()).toEqual({ authState: 'Unauthenticated', maskedPhone: null });
  expect(sent.at(-1)).toMatchObject({ path: '/account/logout', headers: { authorization: 'Bearer t1' } });
  // No session is left to sign out of, so the second call sends nothing and the count below stays
  // at one.
  await host.logout();
  expect(paths().filter((path) => path === '/account/logout')).toHaveLength(1);
});

// Only the boolean true counts as remembering. With 'yes' the session still ends after seven days,
// but without the notice.
it.each([
  [true, 'remember-expired'],
  ['yes', 'Unauthenticated'],
])('says so when the seven days end while the program runs (remember: %s)', async (remember, last) => {
  await login('t1', remember);
  // An age of exactly seven days, 604,800,000 ms, is already over. Nothing is published until the
  // next line reads the session, since that reading is what ends it.
  now += 7 * 24 * 3600 * 1000;
  expect(host.sessionForCardFlows()).toBeNull();
  expect(published).toEqual(['LoggingIn', 'Authenticated', last]);
});

it('resets a signed-in user’s password without leaving the signed-in state', async () => {
  await login();
  // Forgets what the sign-in published, so that the list shows only what the reset itself causes.
  published = [];
  const phone = '13800000001';
  answers['/account/recover-password/verify-sms'] = refusal(200, {
    recoveryTicket: 'r',
    expiresInSeconds: 60,
  });
  await host.verifyRecoverSms({ phone, smsCode: '123456' });
  expect(await host.resetPassword({ phone, newPassword: 'wxyz6789' })).toEqual({ ok: true });
  expect(published).toEqual([]);
  // Once signed out, the same two steps do move the state, to 'Recovering' and back.
  await host.logout();
  published = [];
  await host.verifyRecoverSms({ phone, smsCode: '123456' });
  await host.resetPassword({ phone, newPassword: 'wxyz6789' });
  expect(published).toEqual(['Recovering', 'Unauthenticated']);
});

// Follows one ticket through the ways it can end: use, another number, expiry and a new
// verification.
it('keeps the ticket of a verified number until it has served or is over', async () => {
  const phone = '13800000001';
  const register = (of = phone) => host.register({ phone: of, password: 'abcd1234' });
  const expired = { ok: false, reason: 'verification-expired' };
  answers['/account/register/verify-sms'] = refusal(200, { registrationTicket: 'r', expiresInSeconds: 60 });
  const verify = () => host.verifyRegisterSms({ phone, smsCode: ' 123456 ' });

  expect(await verify()).toEqual({ ok: true, expiresInSeconds: 60 });
  // A weak password leaves the ticket in place, so the next attempt succeeds without a new code.
  answers['/account/register'] = refusal(422, { code: 'F50_WEAK_PASSWORD' });
  expect(await register()).toMatchObject({ reason: 'weak-password' });
  answers['/account/register'] = sessionAnswer('t');
  expect(await register()).toEqual({ ok: true });
  // Marks the place in sent after the successful registration; the last expectation looks only at
  // what follows.
  const requests = sent.length;
  expect(await register()).toEqual(expired);

  await verify();
  // The array is evaluated in order: asking with another number drops the ticket, so the right
  // number finds none afterwards.
  expect([await register('13900000000'), await register()]).toEqual([expired, expired]);
  await verify();
  // The ticket lasts 60 seconds, and at exactly 60,000 ms it is already over.
  now += 60_000;
  expect(await register()).toEqual(expired);
  await verify();
  // The earlier ticket is still valid at this point, but a new verification discards it before its
  // own outcome is known.
  answers['/account/register/verify-sms'] = refusal(422, { code: 'F50_SMS_CODE_INVALID' });
  expect(await verify()).toMatchObject({ reason: 'code-invalid' });
  expect(await register()).toEqual(expired);
  // A 200 that lacks the ticket counts as a failure, not as a verified number.
  answers['/account/register/verify-sms'] = refusal(200, { expiresInSeconds: 60 });
  expect(await verify()).toEqual({ ok: false, reason: 'unknown' });
  // Five verifications went out and not one registration: without a ticket the host refuses before
  // it asks the service.
  expect(paths().slice(requests)).toEqual(Array(5).fill('/account/register/verify-sms'));
});

const PHONE = '13800000001';
const reset = () => host.resetPassword({ phone: PHONE, newPassword: 'wxyz6789' });
async function proveForRecovery() {
  answers['/account/recover-password/verify-sms'] = refusal(200, {
    recoveryTicket: 'r',
    expiresInSeconds: 60,
  });
  await host.verifyRecoverSms({ phone: PHONE, smsCode: '123456' });
}

// Each inner array is one argument list, so the last row passes an empty array as the body.
it.each([[undefined], [null], ['OK'], [[]]])(
  'takes a 200 with the body %j for no answer of the service',
  async (body) => {
    await login();
    await proveForRecovery();
    for (const path of ['send-sms', 'recover-password', 'password-reauth']) {
      answers[`/account/${path}`] = { status: 200, body };
    }
    const unknown = { ok: false, reason: 'unknown' };
    expect([await host.sendRecoverSms({ phone: PHONE }), await reset()]).toEqual([unknown, unknown]);
    // The reauth call hands back a bare proof and has no failure result, so here the error itself
    // reaches the caller.
    await expect(host.requestPasswordReauth('abc', 'pin-reset')).rejects.toThrow('without a JSON object');
  },
);

it('keeps the recovery ticket after a weak password, until it has served', async () => {
  await proveForRecovery();
  answers['/account/recover-password'] = refusal(422, { code: 'F50_WEAK_PASSWORD' });
  expect(await reset()).toMatchObject({ reason: 'weak-password' });
  answers['/account/recover-password'] = refusal(200, {});
  // The first reset uses up the ticket, and the second is refused for want of one.
  expect([await reset(), await reset()]).toEqual([
    { ok: true },
    { ok: false, reason: 'verification-expired' },
  ]);
});

// A shared probe serves only requests that overlap. The first 401 finds the session alive; the
// second must ask again and finds it gone.
it('asks anew whether the session holds at each later 401 that says nothing', async () => {
  await login();
  answers['/account/password-reauth'] = refusal(401);
  const states = [];
  for (const status of [200, 401]) {
    answers['/account/me'] = refusal(status, {});
    await expect(host.requestPasswordReauth('abc', 'pin-reset')).rejects.toThrow();
    states.push(host.state().authState);
  }
  expect(states).toEqual(['Authenticated', 'Unauthenticated']);
});
