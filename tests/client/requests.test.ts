/*
 * Starts one client and checks its answers, events and log from three sides: whole envelopes
 * through `client.send`, the `cvlClient` object inside the page, and the helpers `invoke`,
 * `events` and `power`. All tests share this client, which starts before the first and stops after
 * the last. What one of them opens, toggles or logs therefore stays visible to those after it.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { type Client, startClient } from './start-client';

let client: Client;
beforeAll(async () => {
  client = await startClient();
});
afterAll(() => client.stop());

/**
 * A ping that is answered with `pong`, unless `more` changes it. The spread comes last, so `{ id:
 * 5 }` replaces `x1` and leaves the other fields as they are.
 */
const request = (more: object) => ({
  v: 1,
  lane: 'control',
  kind: 'request',
  id: 'x1',
  method: 'app.ping',
  ...more,
});
const refusal = (id: string, code: string, message: string) => ({
  v: 1,
  lane: 'control',
  kind: 'response',
  source: 'main',
  id,
  ok: false,
  error: { code, category: 'protocol', retriable: false, message },
});

describe('requests on the page’s channel', () => {
  // The refusal repeats the id wherever the envelope has one that is a text, even if the envelope
  // itself is not valid: version `'1'` still gets `x1` back, while the id 5 gets an empty one.
  it.each<[string, unknown, object]>([
    ['nothing', undefined, refusal('', 'E_NOT_ENVELOPE', 'not a valid IPC envelope')],
    ['bytes', new Uint8Array(3), refusal('', 'E_NOT_ENVELOPE', 'not a valid IPC envelope')],
    ['a number as id', request({ id: 5 }), refusal('', 'E_NOT_ENVELOPE', 'not a valid IPC envelope')],
    ['a text as version', request({ v: '1' }), refusal('x1', 'E_NOT_ENVELOPE', 'not a valid IPC envelope')],
    ['a family alone', request({ method: 'vault' }), refusal('x1', 'E_UNKNOWN_METHOD', 'unknown method')],
    [
      'an inherited name',
      request({ method: 'constructor' }),
      refusal('x1', 'E_UNKNOWN_METHOD', 'unknown method'),
    ],
  ])('are refused for %s', async (_case, envelope, expected) => {
    expect(await client.send(envelope)).toStrictEqual(expected);
  });

  it('answer in any lane, under their own id', async () => {
    // The request goes out in the lane `data`, yet its answer comes in `control`; the id is what
    // ties the two together.
    expect(await client.send(request({ lane: 'data' }))).toStrictEqual({
      v: 1,
      lane: 'control',
      kind: 'response',
      source: 'main',
      id: 'x1',
      ok: true,
      result: 'pong',
    });
  });

  it('reach the page’s own scripts as results and errors', async () => {
    const seen = await client.page.evaluate(() =>
      Promise.all([
        cvlClient.app.getVersion(),
        cvlClient.app.openSiteLink('toString' as 'help'),
        cvlClient.app.openSiteLink('help'),
      ]),
    );
    expect(seen).toEqual([expect.stringMatching(/^\d+\.\d+\.\d+$/), false, true]);
    // The whole list is compared, so the refused name has opened nothing.
    expect(client.opened).toEqual([expect.stringMatching(/^https:.*\/support$/)]);
  });
});

it('tells the page when its window is maximised or restored', async () => {
  const states = () => client.events('host.window.state').map((event) => event.payload);
  expect((await client.invoke('window.state')).ok).toBe(true);
  // Events pile up over the client's life. Slicing from this count leaves only those that the
  // toggles below cause.
  const before = states().length;
  await client.invoke('window.toggleMaximize');
  await expect.poll(() => states().slice(before)).toEqual([{ maximized: false }]);
  expect(await client.invoke('window.state')).toMatchObject({ result: { maximized: false } });
  await client.invoke('window.toggleMaximize');
  await expect.poll(() => states().slice(before)).toEqual([{ maximized: false }, { maximized: true }]);
});

it('hears when the computer goes to sleep and wakes', async () => {
  client.power.suspend();
  client.power.resume();
  await expect
    .poll(() => client.log.filter((text) => text.startsWith('[power]')))
    .toEqual(['[power] going to sleep · no space open', '[power] awake again']);
});
