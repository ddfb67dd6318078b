import type { IpcEvent, IpcRequest } from '@corvel/shell-contract';
import { describe, expect, it } from 'vitest';
import { CLIENT_METHOD_ROUTES } from '../main/method-routes';
import { createClient } from './client';

function setUp(answer: unknown = { ok: true }) {
  const requests: IpcRequest[] = [];
  let receive: (event: unknown) => void = () => {};
  const client = createClient({
    invoke: async (_channel, value) => {
      requests.push(value as IpcRequest);
      return answer;
    },
    on: (_channel, listener) => {
      receive = listener;
    },
  });
  return { client, requests, receive: (event: unknown) => receive(event) };
}

function event(topic: string, seq: number, more: Partial<IpcEvent> = {}): IpcEvent {
  const sequenceScope = { kind: 'eventbus-instance', id: 'bus' } as const;
  return { v: 1, lane: 'data', kind: 'event', source: 'main', topic, seq, sequenceScope, ...more };
}

describe('calls', () => {
  it('offer exactly the methods of the route table', async () => {
    const { client, requests } = setUp();
    const { events: _events, ...families } = client;
    for (const family of Object.values(families)) {
      for (const call of Object.values(family)) await (call as () => Promise<unknown>)();
    }
    const methods = requests.map((request) => request.method);
    expect(methods.sort()).toEqual(Object.keys(CLIENT_METHOD_ROUTES).sort());
  });

  it('travel in numbered envelopes with their one argument', async () => {
    const { client, requests } = setUp({ ok: true, result: 'pong' });
    // A handler of a click may pass its event along.
    const ping = client.app.ping as (surplus?: unknown) => Promise<string>;
    expect(await ping({ type: 'click' })).toBe('pong');
    await client.space.verifyPin({ pin: '12345678' });
    await client.app.openSiteLink('help');
    await client.nav.request('vault', 4);
    expect(requests.map(({ id, ...rest }) => ({ ...rest, id: id.split('-')[0] }))).toEqual([
      { v: 1, lane: 'control', kind: 'request', id: 'r0', method: 'app.ping' },
      {
        v: 1,
        lane: 'control',
        kind: 'request',
        id: 'r1',
        method: 'space.verifyPin',
        params: { pin: '12345678' },
      },
      {
        v: 1,
        lane: 'control',
        kind: 'request',
        id: 'r2',
        method: 'app.openSiteLink',
        params: { key: 'help' },
      },
      {
        v: 1,
        lane: 'control',
        kind: 'request',
        id: 'r3',
        method: 'nav.request',
        params: { moduleId: 'vault', expectedSnapshotRevision: 4 },
      },
    ]);
  });

  it.each([
    [{ ok: false, error: { code: 'E_HANDLER', message: 'no card' } }, '[E_HANDLER] no card'],
    [{ ok: false, error: { code: 'E_HANDLER' } }, '[E_HANDLER] '],
    [{ ok: false }, '[E_UNKNOWN] IPC failed'],
  ])('fail with code and message: %j', async (answer, message) => {
    await expect(setUp(answer).client.app.ping()).rejects.toThrow(new Error(message));
  });
});

describe('events', () => {
  it('reach each listener once, until it leaves', () => {
    const { client, receive } = setUp();
    const heard: unknown[] = [];
    const listener = (payload: unknown, meta: unknown) => void heard.push([payload, meta]);
    client.events.subscribe('host.window.state', listener);
    const end = client.events.subscribe('host.window.state', listener);
    const first = event('host.window.state', 0, { payload: { maximized: true }, coalesceKey: 'x' });
    receive(first);
    receive(first);
    receive(null);
    receive(event('elsewhere', 1));
    const { topic, seq, sequenceScope } = first;
    expect(heard).toEqual([[{ maximized: true }, { topic, seq, sequenceScope }]]);
    end();
    receive(event('host.window.state', 2));
    expect(heard).toHaveLength(1);
  });

  it('count as seen from their first arrival, for the next 1024 events', () => {
    const { client, receive } = setUp();
    const heard: number[] = [];
    receive(event('host.tasks.state', 0));
    client.events.subscribe('host.tasks.state', (_payload, { seq }) => void heard.push(seq));
    receive(event('host.tasks.state', 0));
    for (let seq = 1; seq < 1024; seq++) receive(event('host.vault.status', seq));
    receive(event('host.tasks.state', 0));
    expect(heard).toEqual([]);
    receive(event('host.vault.status', 1024));
    receive(event('host.tasks.state', 0));
    const sequenceScope = { kind: 'eventbus-instance', id: 'bus', generationId: 'g2' } as const;
    receive(event('host.tasks.state', 0, { sequenceScope }));
    expect(heard).toEqual([0, 0]);
  });

  it('are refused outside the known topics', () => {
    const { client } = setUp();
    expect(() => client.events.subscribe('elsewhere' as 'host.window.state', () => {})).toThrow(
      '[cvl-client] topic not whitelisted: elsewhere',
    );
  });
});
