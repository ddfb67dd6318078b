/*
 * Tests accounts, sessions, SMS codes, tickets and the push connection through the HTTP interface
 * of a real service. Each test gets a service of its own on an empty folder, with SMS codes caught
 * in `codes` and a clock that stands still at `now` until the test moves it. The helpers build on
 * each other: `ticket` asks for a code and trades it for a ticket, `register` trades that for a
 * session, and `headersOf` turns a session into the headers for further requests.
 */
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import type { AddressInfo, Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { WebSocket } from 'ws';
import { SESSION_LIFE_MS } from './account/sessions';
import { type Service, startService } from './service';

const PHONE = '13800000001';
const DEVICE = { installationId: 'installation', deviceLabel: 'computer' };

let folder: string;
let service: Service;
let codes: Map<string, string>;
let now: number;

/**
 * Uses the current `folder` and replaces `service`, so that a test can close the service and call
 * this again to get one with the same records.
 */
async function start() {
  service = await startService({
    folder,
    port: 0,
    // Read at each call, so that a later change of `now` reaches the running service.
    now: () => now,
    deliverSms: ({ phone, code }) => codes.set(phone, code),
  });
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'service-'));
  codes = new Map();
  now = Date.now();
  await start();
});
// The service is closed before its folder goes, and it is whichever one `service` holds by then: a
// test that starts another has to assign it there.
afterEach(async () => {
  await service.close();
  rmSync(folder, { recursive: true });
});

/**
 * Just the part of a session's answer that the tests read.
 */
interface SessionRecord {
  userId: string;
  token: string;
  accountDeviceSession: { accountDeviceId: string };
}
interface Answer {
  status: number;
  body: Record<string, unknown> & { code?: string; reason?: string };
}

async function send(
  method: string,
  path: string,
  body?: unknown,
  headers: Record<string, string> = {},
): Promise<Answer> {
  // The content type is sent only along with a body, so that a request without one, such as the
  // logout, doesn't announce JSON that isn't there.
  const answer = await fetch(`http://127.0.0.1:${service.port}/v1${path}`, {
    method,
    headers: { ...headers, ...(body === undefined ? {} : { 'content-type': 'application/json' }) },
    body: body === undefined ? undefined : JSON.stringify(body),
  });
  return { status: answer.status, body: (await answer.json()) as Answer['body'] };
}
const post = (path: string, body: unknown, headers?: Record<string, string>) =>
  send('POST', path, body, headers);
const headersOf = ({ body }: Answer) => {
  const { token, accountDeviceSession } = body as unknown as SessionRecord;
  return { authorization: `Bearer ${token}`, 'x-account-device-id': accountDeviceSession.accountDeviceId };
};

/**
 * Gives back the whole answer, not the ticket alone, so that a test can also look at a refusal, as
 * for a number that is already taken.
 */
async function ticket(purpose: 'register' | 'recover', phone = PHONE): Promise<Answer> {
  await post('/account/send-sms', { phone, purpose });
  const path = purpose === 'register' ? 'register' : 'recover-password';
  return post(`/account/${path}/verify-sms`, { phone, smsCode: codes.get(phone) });
}

async function register(phone = PHONE, password = 'abcd1234'): Promise<Answer> {
  const { registrationTicket } = (await ticket('register', phone)).body;
  return post('/account/register', { phone, password, registrationTicket, ...DEVICE });
}

/**
 * Another `installationId` makes it a sign-in from another device; the default is the one that
 * `register` used.
 */
const login = (password = 'abcd1234', installationId = 'installation') =>
  post('/account/login', { phone: PHONE, password, installationId, deviceLabel: 'computer' });
const me = (session: Answer) => send('GET', '/account/me', undefined, headersOf(session));

it('registers a number once, and keeps the ticket until it has served', async () => {
  await post('/account/send-sms', { phone: PHONE, purpose: 'register' });
  // Steps aside in the rare case that the code sent is '000000' itself.
  const wrong = codes.get(PHONE) === '000000' ? '000001' : '000000';
  expect(await post('/account/register/verify-sms', { phone: PHONE, smsCode: wrong })).toMatchObject({
    body: { code: 'F50_SMS_CODE_INVALID' },
  });
  const { registrationTicket } = (await ticket('register')).body;
  const attempt = (phone: string, password: string) =>
    post('/account/register', { phone, password, registrationTicket, ...DEVICE });
  // The ticket belongs to the number it was issued for, and neither this attempt nor the weak
  // passwords below may use it up.
  expect((await attempt('13900000000', 'abcd1234')).body.code).toBe('F50_REGISTRATION_EXPIRED');
  // One for each way to miss eight characters of both letters and digits: seven, nine, no digit,
  // no letter, and a sign among them.
  for (const weak of ['abcd123', 'abcd12345', 'abcdefgh', '12345678', 'abcd123!']) {
    expect((await attempt(PHONE, weak)).body.code).toBe('F50_WEAK_PASSWORD');
  }
  const session = await attempt(PHONE, 'abcd1234');
  expect(session).toMatchObject({
    status: 200,
    body: { phoneNumberMasked: '138****0001', accountDeviceSession: { issuedAt: now }, nickname: null },
  });
  expect(session.body).not.toHaveProperty('password');
  expect((await me(session)).body.handle).toMatch(/^\d{10}$/);
  // The same request as the one that succeeded: now the ticket has served.
  expect((await attempt(PHONE, 'abcd1234')).body.code).toBe('F50_REGISTRATION_EXPIRED');
  expect((await ticket('register')).body.code).toBe('F50_PHONE_TAKEN');
  expect((await ticket('recover', '13900000000')).body.code).toBe('F50_PHONE_NOT_REGISTERED');
});

it('takes the SMS code itself where there is no ticket', async () => {
  await post('/account/send-sms', { phone: PHONE, purpose: 'register' });
  const attempt = (smsCode?: string) =>
    post('/account/register', { phone: PHONE, password: 'abcd1234', smsCode, ...DEVICE });
  expect((await attempt()).body.code).toBe('F50_REGISTRATION_EXPIRED');
  expect((await attempt(codes.get(PHONE))).status).toBe(200);
  // The code is used up by the registration, just as a ticket would be.
  expect((await attempt(codes.get(PHONE))).body.code).toBe('F50_REGISTRATION_EXPIRED');
  await post('/account/send-sms', { phone: PHONE, purpose: 'recover' });
  const reset = { phone: PHONE, newPassword: 'wxyz6789', smsCode: codes.get(PHONE) };
  expect((await post('/account/recover-password', reset)).status).toBe(200);
  expect((await login('wxyz6789')).status).toBe(200);
});

it('signs in on a known device in place of its former session, under the same device id', async () => {
  const first = await register();
  const second = await login();
  expect(second.body.accountDeviceSession).toMatchObject({
    accountDeviceId: headersOf(first)['x-account-device-id'],
  });
  expect(await me(first)).toMatchObject({ status: 401, body: { reason: 'invalid' } });
  expect((await me(second)).status).toBe(200);
  const answers = [];
  // Eleven more devices try, and nine get in: with the one already signed in that makes ten, and
  // the last two are refused.
  for (let n = 2; n <= 12; n++) answers.push(await login('abcd1234', `other-${n}`));
  expect(answers.filter(({ status }) => status === 200)).toHaveLength(9);
  expect(answers.at(-1)?.body.code).toBe('F50_SESSION_CAP_EXCEEDED');
  // Works even at the limit, because a known device replaces its own session and adds none.
  expect((await login()).status).toBe(200);
});

it('answers the signed-in account about itself until it signs out', async () => {
  const session = await register();
  const headers = headersOf(session);
  const reauth = (password: string) =>
    post('/account/password-reauth', { password, reauthContext: 'pin-reset' }, headers);
  // A 401 too, but one that leaves the session alone.
  expect(await reauth('wrong123')).toMatchObject({ status: 401, body: { code: 'F40_BAD_CREDENTIALS' } });
  const proof = (await reauth('abcd1234')).body.passwordReauthProof as string;
  const { userId } = session.body as unknown as SessionRecord;
  // The proof holds for the context it was asked for and for no other.
  expect(service.world.tickets.holds(proof, 'pin-reset', userId)).toBe(true);
  expect(service.world.tickets.holds(proof, 'card-loss-recover', userId)).toBe(false);

  await send('PATCH', '/account/me', { nickname: '小明' }, headers);
  expect((await me(session)).body).toMatchObject({ nickname: '小明', avatarUrl: null });
  const renewed = await post('/account/refresh-token', undefined, headers);
  // Renewing gives a new token and ends the old one at once.
  expect([(await me(session)).status, (await me(renewed)).status]).toEqual([401, 200]);
  expect((await post('/account/logout', undefined, headersOf(renewed))).status).toBe(200);
  expect(await me(renewed)).toMatchObject({ status: 401, body: { reason: 'invalid' } });
});

it('ends every session when the password is reset, and all after seven days', async () => {
  const sessions = [await register(), await login('abcd1234', 'other')];
  const { recoveryTicket } = (await ticket('recover')).body;
  const reset = (newPassword: string) =>
    post('/account/recover-password', { phone: PHONE, newPassword, recoveryTicket });
  // A password that is refused leaves the ticket usable, which the next line relies on.
  expect((await reset('weak')).body.code).toBe('F50_WEAK_PASSWORD');
  expect((await reset('wxyz6789')).status).toBe(200);
  expect((await reset('wxyz6789')).body.code).toBe('F50_RECOVERY_EXPIRED');
  for (const session of sessions) {
    expect(await me(session)).toMatchObject({ status: 401, body: { reason: 'account-device-revoked' } });
  }
  expect(await login()).toMatchObject({ status: 401, body: { code: 'F50_BAD_CREDENTIALS' } });
  const last = await login('wxyz6789');
  // The last millisecond of a session's life still counts, and the next one doesn't. The request
  // in between also shows that use doesn't prolong a session.
  now += SESSION_LIFE_MS - 1;
  expect((await me(last)).status).toBe(200);
  now += 1;
  expect(await me(last)).toMatchObject({ status: 401, body: { reason: 'expired' } });
});

it('lets nobody in with the old password while it is being reset', async () => {
  await register();
  const { recoveryTicket } = (await ticket('recover')).body;
  // Not awaited yet, so that the sign-ins below run while the reset is under way.
  const reset = post('/account/recover-password', { phone: PHONE, newPassword: 'wxyz6789', recoveryTicket });
  const logins = await Promise.all([1, 2, 3, 4].map((n) => login('abcd1234', `computer ${n}`)));
  expect((await reset).status).toBe(200);
  const signedIn = logins.filter(({ status }) => status === 200);
  // A sign-in may still succeed if it comes before the reset, but its session must be dead once
  // the reset is done.
  expect(await Promise.all(signedIn.map(async (session) => (await me(session)).status))).not.toContain(200);
});

it('remembers accounts, sessions, codes and tickets over a restart, none of them in the clear', async () => {
  const session = await register();
  const { recoveryTicket } = (await ticket('recover')).body;
  // Closed first, since two services can't write the same folder.
  await service.close();
  await start();
  expect((await me(session)).status).toBe(200);
  expect(
    (await post('/account/recover-password', { phone: PHONE, newPassword: 'wxyz6789', recoveryTicket }))
      .status,
  ).toBe(200);
  const stored = readFileSync(join(folder, 'records.log'), 'utf8');
  for (const secret of ['abcd1234', session.body.token, recoveryTicket]) expect(stored).not.toContain(secret);
});

it('ends a push connection without a verdict for as long as it knows no session', async () => {
  const session = await register();
  const { userId } = session.body as unknown as SessionRecord;
  const headers = headersOf(session);
  const connect = (server: Server) => {
    const { port } = server.address() as AddressInfo;
    return new WebSocket(`ws://127.0.0.1:${port}/v1/push/connect`, { headers });
  };
  let server!: Server;
  // Not awaited, because it can't finish while the current service holds the folder.
  const next = startService({
    folder,
    port: 0,
    deliverSms: () => undefined,
    // Hands out the server before the start is complete. It has to run before `startService` first
    // waits, since `server` is used right after that call.
    prepare: (app) => {
      server = app.server;
    },
  });
  // Its port answers, while it waits for the folder.
  await once(server, 'listening');
  // Without a listener for 'error' the failed connection would throw and end the test.
  const early = connect(server).on('error', () => undefined);
  // 1006 is what a client reports when the connection broke off without a close frame, so it was
  // told nothing about its session.
  expect(await new Promise((closed) => early.on('close', closed))).toBe(1006);

  // Frees the folder, which lets the waiting service finish its start. The same headers then work
  // on the same port, as the session was read from the records.
  await service.close();
  service = await next;
  const socket = connect(server);
  await once(socket, 'open');
  service.world.push.tell([userId], 'profile-changed');
  // `once` gives the event's arguments as an array, and `String` joins them into text.
  expect(String(await once(socket, 'message'))).toContain('profile-changed');
});

it('slows down whoever guesses a password', async () => {
  await register();
  // Of twelve guesses at once ten are judged and two turned away. After that even the right
  // password is refused, until the clock has moved on by sixteen minutes.
  const guesses = await Promise.all(Array.from({ length: 12 }, () => login('wrong123')));
  expect(guesses.filter(({ status }) => status === 429)).toHaveLength(2);
  expect((await login()).body.code).toBe('F50_RATE_LIMITED');
  now += 16 * 60_000;
  expect((await login()).status).toBe(200);
});
