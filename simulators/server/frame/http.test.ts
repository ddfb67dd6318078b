/*
 * Runs a real server on a free local port, with a fresh world in a temporary folder, and checks
 * the rules that `serve` adds around endpoints: repeats under one id, waiting for the flush,
 * refusals, spoiled answers and card signatures. Two small endpoints stand for the areas. Both
 * note their work in `done`, so a test can tell what was handled from what was merely answered.
 * The set-up is made anew before each test, so counts begin at 1.
 */
import { createHash } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { get } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { sm2KeyPair, sm2Sign } from '@corvel/gm-crypto';
import type { FastifyInstance } from 'fastify';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { z } from 'zod';
import { createWorld, type World } from '../world';
import { endpoint } from './endpoint';
import { serve } from './http';
import { type Mishap, Traffic } from './traffic';

let folder: string;
let world: World;
let app: FastifyInstance;
let base: string;
let traffic: Traffic;
let done: string[];

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'frame-'));
  world = createWorld({ folder, deliverSms: () => undefined, report: () => undefined });
  traffic = new Traffic();
  done = [];
  const answer = z.object({ count: z.number() });
  const body = z.object({
    what: z.string(),
    requestId: z.string().optional(),
    parts: z.array(z.object({ size: z.number() })).optional(),
  });
  // `push` gives the new length, so the first work done answers 1, and a repeat that ran again
  // would answer 2.
  const work = (what: string) => ({ count: done.push(what) });
  const endpoints = [
    endpoint({
      method: 'POST',
      path: '/work',
      needs: 'nothing',
      body,
      answer,
      requestId: (request) => request.body.requestId,
      handle: (request) => work(request.body.what),
    }),
    endpoint({
      method: 'POST',
      path: '/signed',
      needs: 'card',
      body,
      answer,
      handle: (request) => work(`${request.card.serial} ${request.body.what}`),
    }),
  ];
  app = serve(endpoints, world, traffic);
  // Port 0 lets the system choose a free one, which is read back below for `base`.
  await app.listen({ port: 0, host: '127.0.0.1' });
  world.store.open();
  base = `http://127.0.0.1:${(app.server.address() as AddressInfo).port}/v1`;
});
afterEach(async () => {
  // The server goes first, so that no new request meets a closed store, and the folder last, after
  // the store has let go of it.
  await app.close();
  world.store.close();
  rmSync(folder, { recursive: true });
});

const post = (path: string, body: unknown, headers: Record<string, string> = {}) =>
  fetch(base + path, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...headers },
    body: JSON.stringify(body),
  });

it('does a request once, however often it is sent under the same id', async () => {
  // The work is done but its answer is lost, the case that request ids are for.
  traffic.fault({ path: '/work', how: 'cut-after' });
  const request = { what: 'a', requestId: 'r1' };
  await expect(post('/work', request)).rejects.toThrow();
  for (let n = 0; n < 2; n++) expect(await (await post('/work', request)).json()).toEqual({ count: 1 });
  expect(done).toEqual(['a']);
  // The same id with another body is no repeat: the hashes differ.
  expect((await post('/work', { ...request, what: 'b' })).status).toBe(409);
  // Without an id it runs, and 2 shows that neither repeat was counted.
  expect(await (await post('/work', { what: 'b' })).json()).toEqual({ count: 2 });
});

it('answers once all that it can tell of is on the disk', async () => {
  let flushed = () => {};
  const flushing = new Promise<void>((done) => {
    flushed = done;
  });
  vi.spyOn(world.store, 'flushed').mockReturnValue(flushing);
  const answers: number[] = [];
  // The second one is refused.
  const requests = [post('/work', { what: 'a' }), post('/signed', {})].map(async (request) =>
    answers.push((await request).status),
  );
  // By then both requests have been dealt with and only wait for the flush.
  await vi.waitFor(() => expect(world.store.flushed).toHaveBeenCalledTimes(2));
  // Time for an answer that didn't wait to show itself.
  await pause(50);
  expect([done, answers]).toEqual([['a'], []]);
  flushed();
  await Promise.all(requests);
  expect(answers.sort()).toEqual([200, 401]);
});

it('says of a full disk that the request may succeed later, and of a failed flush that its outcome is open', async () => {
  const fail = (code?: string) => () => {
    throw Object.assign(new Error('no room'), { code });
  };
  // Fails inside the work, as a write to a full disk would; nothing is noted in `done`.
  vi.spyOn(done, 'push').mockImplementationOnce(fail('ENOSPC'));
  expect((await post('/work', { what: 'a' })).status).toBe(503);
  // Here the work is already done when the flush fails, so the answer must be 500 rather than 503.
  vi.spyOn(world.store, 'flushed').mockImplementationOnce(async () => fail()());
  expect((await post('/work', { what: 'a' })).status).toBe(500);
  expect((await post('/work', { what: 'a' })).status).toBe(200);
});

it.each([
  ['/work', { what: 'a', wath: 'a' }, {}, 400, 'body.wath'],
  ['/work', { what: 'a', parts: [{ size: 1, name: 'a' }] }, {}, 400, 'body.parts.0.name'],
  ['/work?page=2', { what: 'a' }, {}, 400, 'query.page'],
  ['/work', { what: 'a' }, { 'content-type': 'text/plain' }, 415, 'application/json'],
])('refuses what is not as described: %s %j %j', async (path, body, headers, status, words) => {
  const answer = await post(path, body, headers);
  // The empty `done` shows that the refusal came before the endpoint's own code.
  expect([answer.status, await answer.text(), done]).toEqual([status, expect.stringContaining(words), []]);
});

it('answers nobody who asks under a foreign name', async () => {
  const status = await new Promise((heard) => {
    // There is no GET under this path, so 421 instead of 404 shows that the name is checked first.
    // `resume` lets the unread answer end.
    get(`${base}/work`, { headers: { host: 'other.example' } }, (answer) =>
      heard(answer.resume().statusCode),
    );
  });
  expect(status).toBe(421);
});

it.each<[Mishap, { handled: boolean; status: number; seen: unknown }]>([
  ['cut-before', { handled: false, status: 0, seen: 'no answer' }],
  ['cut-after', { handled: true, status: 0, seen: 'no answer' }],
  ['half', { handled: true, status: 200, seen: 'no answer' }],
  [{ status: 503 }, { handled: false, status: 503, seen: '' }],
  [
    { status: 409, code: 'BUSY' },
    { handled: false, status: 409, seen: '{"code":"BUSY","message":"BUSY"}' },
  ],
])('spoils the second matching request: %j', async (how, { handled, status, seen }) => {
  traffic.fault({ method: 'POST', path: '/v1/work', call: 2, how });
  const attempt = async () => {
    try {
      // The bare question mark checks that the fault and the log go by the path without the query.
      return await (await post('/work?', { what: 'a' })).text();
    } catch {
      return 'no answer';
    }
  };
  // Has another path, so it doesn't count towards `call: 2`, though the log shows it.
  await post('/signed', {});
  expect(await attempt()).toBe('{"count":1}');
  expect(await attempt()).toBe(seen);
  expect(done).toHaveLength(handled ? 2 : 1);
  // The fault is spent after one use.
  expect(await attempt()).toContain('count');
  const statuses = [401, 200, status, 200];
  expect(traffic.log()).toEqual(
    statuses.map((was, index) => ({ method: 'POST', path: index ? '/v1/work' : '/v1/signed', status: was })),
  );
});

it('lets pass only what the own card has signed, once', async () => {
  // One key pair for both cards, so that the foreign card fails for its owner alone, not for its
  // signature.
  const keys = sm2KeyPair();
  const hex = (key: Uint8Array) => Buffer.from(key).toString('hex');
  const register = (serial: string, userId: string) =>
    world.cards.register({ serial, userId, signKey: hex(keys.publicKey), encKey: '' }).cardId;
  const [own, foreign] = [register('A1', 'li'), register('B2', 'wu')];
  const { token, accountDeviceSession } = world.sessions.open('li', 'installation', 'computer');
  const deviceId = accountDeviceSession.accountDeviceId;
  const sha = (data: string) => createHash('sha256').update(data).digest('base64url');
  const sign = (cardId: string, what: string, nonce: string, ts = Math.floor(Date.now() / 1000)) => {
    const headersHash = sha(`x-account-device-id:${deviceId}\n`);
    const body = sha(JSON.stringify({ what }));
    const lines = ['POST', '/v1/signed', body, nonce, `${ts}`, 'x-account-device-id', headersHash].join('\n');
    // What is signed is the hex text of the lines with a zero byte behind it, not the lines
    // themselves.
    const signature = sm2Sign(keys.privateKey, Buffer.from(`${Buffer.from(lines).toString('hex')}\0`));
    return (
      `suite=SM2-SM3-sm2p256v1-raw64-za-default-v1;cardId=${cardId};keyEpoch=0;nonce=${nonce};ts=${ts};` +
      `signedHeaders=x-account-device-id;sig=${Buffer.from(signature).toString('base64url')}`
    );
  };
  const session = { authorization: `Bearer ${token}`, 'x-account-device-id': deviceId };
  const codeFor = async (what: string, signature?: string) => {
    const headers = signature ? { ...session, 'x-card-sig': signature } : session;
    return ((await (await post('/signed', { what }, headers)).json()) as { code?: string }).code;
  };
  // Used three times below: with another body it fails without using up its nonce, then it passes
  // once, then it counts as replayed.
  const good = sign(own, 'a', 'n1');
  expect(await codeFor('a')).toBe('F50_CARD_SIGNATURE_MISSING');
  expect(await codeFor('b', good)).toBe('F50_CARD_SIGNATURE_INVALID');
  expect(await codeFor('a', sign(foreign, 'a', 'n2'))).toBe('F50_CARD_NOT_OWNED');
  expect(await codeFor('a', sign(own, 'a', 'n3', 1000))).toBe('F50_CARD_SIGNATURE_EXPIRED');
  expect(await codeFor('a', good)).toBeUndefined();
  expect(await codeFor('a', good)).toBe('F50_CARD_SIGNATURE_REPLAYED');
  expect(done).toEqual(['A1 a']);
});
