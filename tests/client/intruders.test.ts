/*
 * Tries to reach a running client's page and bridge from outside. The setup reads origin and port
 * from the page's own address, and all tests share them and the one client. The first group
 * connects from Node with paths, headers and protocols of its choice; the second runs scripts
 * inside the window and then checks that the page is still the same.
 */
import { request } from 'node:http';
import { connect } from 'node:net';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import WebSocket from 'ws';
import { type Client, startClient } from './start-client';

let client: Client;
let origin: string;
let port: number;
beforeAll(async () => {
  client = await startClient();
  const url = new URL(client.page.url());
  origin = url.origin;
  port = Number(url.port);
});
afterAll(() => client.stop());

/** The status of an answer, or "cut off" when the connection ended without a byte. */
function get(path: string, headers: Record<string, string> = {}): Promise<number | string> {
  return new Promise((done) => {
    // `request` sends the path as it stands, whereas `fetch` would resolve `..` before sending and
    // the climbing paths would never reach the server.
    request({ host: '127.0.0.1', port, path, headers }, (response) => {
      response.resume();
      done(response.statusCode ?? 0);
    })
      .on('error', () => done('cut off'))
      .end();
  });
}

function openSocket(headers: Record<string, string>, protocols: string[]): Promise<string> {
  return new Promise((done) => {
    const socket = new WebSocket(`ws://127.0.0.1:${port}/`, protocols, { headers });
    socket.on('open', () => done('open'));
    socket.on('error', () => done('refused'));
  });
}

describe('other programs on this computer', () => {
  it('get the page’s files and nothing beside them', async () => {
    expect(await get('/index.html')).toBe(200);
    const others = [
      '/../main/index.js',
      '/%2e%2e/main/index.js',
      '/..%2fmain%2findex.js',
      '//etc/passwd',
      '/',
    ];
    expect(await Promise.all(others.map((path) => get(path)))).toEqual(others.map(() => 404));
  });

  it('are cut off when they come under another name or from another page', async () => {
    expect(await get('/index.html', { host: `corvel.example:${port}` })).toBe('cut off');
    expect(await get('/index.html', { origin: 'https://elsewhere.example' })).toBe('cut off');
  });

  it('cannot reach the bridge without its secret', async () => {
    // The origin is right here and in the next line, so the refusal must come from the missing or
    // wrong secret; the third try has a foreign origin too.
    expect(await openSocket({ origin }, [])).toBe('refused');
    expect(await openSocket({ origin }, ['corvel', 'a'.repeat(64)])).toBe('refused');
    expect(await openSocket({ origin: 'https://elsewhere.example' }, ['corvel'])).toBe('refused');
  });

  it('find nobody on this computer’s outer addresses', async () => {
    const refused = new Promise((done) => {
      const socket = connect(port, '127.0.0.2');
      socket.on('connect', () => done(false));
      socket.on('error', () => done(true));
    });
    expect(await refused).toBe(true);
  });
});

describe('other documents in the window', () => {
  it('never take the place of the client’s page', async () => {
    const before = client.page.url();
    await client.page.evaluate(() => {
      location.href = 'data:text/html,elsewhere';
      location.href = 'https://elsewhere.example/';
      location.href = '/assets/';
      return window.open('https://elsewhere.example/') === null;
    });
    // Assigning `location.href` only starts a navigation, so the address needs time to change
    // before it is compared.
    await client.page.waitForTimeout(300);
    expect(client.page.url()).toBe(before);
    expect(client.page.context().pages()).toHaveLength(1);
    expect(await client.page.evaluate(() => cvlClient.app.ping())).toBe('pong');
  });

  it('get no bridge as frames', async () => {
    const found = await client.page.evaluate(async () => {
      const frame = document.createElement('iframe');
      frame.src = '/index.html';
      document.body.append(frame);
      await new Promise((done) => setTimeout(done, 300));
      const inner = frame.contentWindow as (Window & { cvlClient?: unknown }) | null;
      try {
        // Reading a property across origins throws, which counts as no bridge, just like a frame
        // without the property.
        return typeof inner?.cvlClient;
      } catch {
        return 'out of reach';
      } finally {
        frame.remove();
      }
    });
    expect(['undefined', 'out of reach']).toContain(found);
  });

  it('cannot be fetched from elsewhere', async () => {
    // `localhost` leads to the same port but is another origin for the browser. `fetch` resolves
    // even with an error status, so `refused` means that no answer was handed over at all.
    const outcome = await client.page.evaluate(
      (other) =>
        fetch(other).then(
          () => 'fetched',
          () => 'refused',
        ),
      `http://localhost:${port}/index.html`,
    );
    expect(outcome).toBe('refused');
  });
});
