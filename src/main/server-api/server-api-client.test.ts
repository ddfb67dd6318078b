/*
 * Runs calls of `ServerApiClient` through to their results: which bytes and headers leave, which
 * calls are refused before any request, and how answers and failures turn into a reason. Most
 * tests go through `clientWith`, whose fake fetch records each request before it answers. The
 * redirect test uses a real local HTTP server and the global fetch, since following a redirect is
 * fetch's own work. The download test runs on fake timers, so that its waits of many seconds pass
 * at once.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { CardSigRequest } from '@corvel/contract';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ServerApiClient, type ServerApiClientOptions } from './server-api-client';

/**
 * Makes the protected `call` public for the tests. The field holds the method of the base class,
 * and `client.call(...)` still gives it the right `this`.
 */
class Client extends ServerApiClient {
  override call = super.call;
}

const session = { authToken: 'token', accountDeviceId: 'device', userId: 'li' };
const signCard = { sign: async () => 'signature' };
const fields = (json: unknown) => json;

/** A client whose requests end up in `sent`, each answered by `answer`. */
function clientWith(answer: typeof fetch, options: Partial<ServerApiClientOptions> = {}) {
  const sent: [url: unknown, init: RequestInit | undefined][] = [];
  const fetchImpl: typeof fetch = (url, init) => {
    sent.push([url, init]);
    return answer(url, init);
  };
  // The two slashes at the end must go in the constructor, or the joined URL would contain "//v1".
  const baseUrl = 'https://service.example//';
  // `options` come last, so that a test can replace a default such as `session` or `signCard`.
  return { client: new Client({ baseUrl, session: () => session, signCard, fetchImpl, ...options }), sent };
}

// `void` keeps the hook from returning the spy: Vitest takes a returned function for a clean-up
// and calls it.
beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it('sends the bytes that the card has signed, with the credentials of the session', async () => {
  const signed: CardSigRequest[] = [];
  const sign = async (request: CardSigRequest) => {
    signed.push(request);
    return 'signature';
  };
  const { client, sent } = clientWith(async () => Response.json({ a: 1 }), { signCard: { sign } });
  const answer = await client.call('POST', '/v1/notes?sort=name', { text: '你好' }, true, fields);
  expect(answer).toEqual({ ok: true, value: { a: 1 } });
  // JSON leaves the two Chinese characters as they are, and UTF-8 gives each three bytes: 13
  // characters become 17 bytes.
  const bodyBytes = new TextEncoder().encode('{"text":"你好"}');
  // The signature covers the path without its query, whereas the URL below keeps `?sort=name`.
  expect(signed).toEqual([{ method: 'POST', path: '/v1/notes', bodyBytes }]);
  expect(sent).toEqual([
    [
      'https://service.example/v1/notes?sort=name',
      expect.objectContaining({
        body: bodyBytes,
        headers: {
          authorization: 'Bearer token',
          'x-account-device-id': 'device',
          'content-type': 'application/json',
          'x-card-sig': 'signature',
        },
      }),
    ],
  ]);
});

// The cases stop at three successive points: before the headers are made, while signing, and after
// a successful signature, when the signal is found aborted.
it.each<[string, Partial<ServerApiClientOptions>, AbortSignal | undefined]>([
  ['unauthenticated', { session: () => null }, undefined],
  ['card-signature', { signCard: { sign: () => Promise.reject(new Error('no card')) } }, undefined],
  ['unknown', {}, AbortSignal.abort()],
])('sends nothing when the reason is "%s"', async (reason, options, signal) => {
  const { client, sent } = clientWith(async () => Response.json({}), options);
  const answer = await client.call('GET', '/v1/notes', null, true, fields, false, { signal });
  expect([answer, sent]).toEqual([{ ok: false, reason }, []]);
});

// The last path is caught because the query is cut off first: what remains, "/v1/notes/", ends in
// an empty segment.
it.each(['/v1/notes/..', '/v1/notes/./text', '/v1/notes//text', '/v1/notes/?rev=1'])(
  'sends nothing to %s, where an id leads away from its endpoint',
  async (path) => {
    const { client, sent } = clientWith(async () => Response.json({}));
    expect(await client.call('DELETE', path, null, false, fields)).toEqual({
      ok: false,
      reason: 'not-found',
    });
    expect(sent).toEqual([]);
  },
);

it('knows whether the service may have acted on an answer that it cannot read', async () => {
  const { client } = clientWith(async () => new Response('<html>'));
  // "<html>" holds no JSON, so `parse` gets undefined and throws when it reads `id`.
  const parse = (json: unknown) => (json as { id: string }).id;
  expect(await client.call('POST', '/v1/notes', {}, false, parse)).toEqual({ ok: false, reason: 'failed' });
  // The same unreadable answer as above; being signed alone turns "failed" into "unknown".
  expect(await client.call('POST', '/v1/notes', {}, true, parse)).toEqual({ ok: false, reason: 'unknown' });
});

it('takes no credentials to where the service points, and tells a service that is not there', async () => {
  const paths: unknown[] = [];
  const server = createServer((request, response) => {
    paths.push(request.url);
    response.writeHead(307, { location: '/elsewhere' }).end();
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // No `fetchImpl` here, so the client's default, the global fetch, is what gets tested.
  const client = new Client({ baseUrl, session: () => session, signCard });
  const ask = () => client.call('GET', '/v1/notes', null, false, fields);
  expect(await ask()).toEqual({ ok: false, reason: 'failed' });
  // One path means that "/elsewhere" was not asked for, so the token didn't go there.
  expect(paths).toEqual(['/v1/notes']);
  // Connections kept alive would otherwise hold up `server.close`.
  server.closeAllConnections();
  await new Promise((done) => server.close(done));
  expect(await ask()).toEqual({ ok: false, reason: 'network' });
});

it('gives a download as long as it takes, but not when nothing arrives, or more than was expected', async () => {
  vi.useFakeTimers();
  const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));
  const download = (gaps: number[]): typeof fetch => {
    return async (_url, init) =>
      new Response(
        new ReadableStream({
          async start(stream) {
            // Real fetch breaks off the body on an abort; without this the reader would wait on a
            // stream that gets no more bytes.
            init?.signal?.addEventListener('abort', () => stream.error(init.signal?.reason));
            for (const [index, gap] of gaps.entries()) {
              await pause(gap);
              // An errored stream throws on `enqueue` and `close`, hence the check after each
              // pause.
              if (!init?.signal?.aborted) stream.enqueue(Uint8Array.of(index));
            }
            if (!init?.signal?.aborted) stream.close();
          },
        }),
      );
  };
  const fetched = async (gaps: number[]) => {
    const { client } = clientWith(download(gaps), { stallMs: 15_000 });
    const answer = client.call('GET', '/v1/file', null, false, (bytes) => [...bytes], true, { maxBytes: 3 });
    // A minute is longer than the gaps of any case below, so the call has settled by then.
    await vi.advanceTimersByTimeAsync(60_000);
    return answer;
  };
  // 30 s in all, twice the stall limit, but each gap of 10 s stays below 15 s.
  expect(await fetched([10_000, 10_000, 10_000])).toEqual({ ok: true, value: [0, 1, 2] });
  // The fourth byte exceeds `maxBytes`, which is 3.
  expect(await fetched([1, 1, 1, 1])).toEqual({ ok: false, reason: 'unknown' });
  // The byte at 10 s restarts the timer, which fires at 25 s, one second before the next byte.
  expect(await fetched([10_000, 16_000])).toEqual({ ok: false, reason: 'unknown' });
});
