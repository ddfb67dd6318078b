import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, it } from 'vitest';
import { createHttpTransport } from './http-transport';

let server: Server | undefined;
afterEach(() => server?.closeAllConnections());

async function serverOf(listener: RequestListener): Promise<string> {
  server = createServer(listener).listen(0, '127.0.0.1');
  await new Promise((done) => server?.once('listening', done));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}//`;
}

it('sends JSON under the version, and a GET without its body', async () => {
  const baseUrl = await serverOf(async (request, response) => {
    const parts = [];
    for await (const part of request) parts.push(part);
    const { method, url, headers } = request;
    const type = headers['content-type'] ?? null;
    response.end(
      JSON.stringify({ method, url, type, own: headers.own, body: Buffer.concat(parts).toString() }),
    );
  });
  const send = createHttpTransport({ baseUrl });
  const request = { path: '/account/me', headers: { own: 'x' }, body: { a: 1 }, query: { q: 'a b' } };
  const seen = { url: '/v1/account/me?q=a+b', own: 'x' };
  expect(await send({ ...request, method: 'POST' })).toEqual({
    status: 200,
    body: { ...seen, method: 'POST', type: 'application/json', body: '{"a":1}' },
  });
  expect(await send({ ...request, method: 'GET' })).toEqual({
    status: 200,
    body: { ...seen, method: 'GET', type: null, body: '' },
  });
});

it.each([
  [500, '<html>broken</html>', {}],
  [302, '', { location: 'http://127.0.0.1:9/' }],
])('takes status %i as an answer like any other', async (status, text, headers) => {
  const baseUrl = await serverOf((_request, response) => response.writeHead(status, headers).end(text));
  const send = createHttpTransport({ baseUrl });
  expect(await send({ method: 'POST', path: '/x', headers: {}, body: {} })).toEqual({
    status,
    body: undefined,
  });
});

it('gives up on an answer that stops halfway', async () => {
  const baseUrl = await serverOf((_request, response) => void response.writeHead(200).write('{"a":'));
  const send = createHttpTransport({ baseUrl, timeoutMs: 200 });
  await expect(send({ method: 'GET', path: '/x', headers: {} })).rejects.toMatchObject({
    name: 'AbortError',
  });
});

it('hangs up on an answer without end', async () => {
  let hungUp: Promise<unknown> | undefined;
  const baseUrl = await serverOf((_request, response) => {
    hungUp = new Promise((done) => response.once('close', done));
    const more = () => response.write(Buffer.alloc(2 ** 16, ' '));
    response.on('drain', more);
    more();
  });
  const send = createHttpTransport({ baseUrl });
  await expect(send({ method: 'GET', path: '/x', headers: {} })).rejects.toThrow('longer than 1048576');
  await hungUp;
});
