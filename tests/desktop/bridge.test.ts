/*
 * Checks, on one real window, what passes between a page and the main process: which names the
 * page finds, which values survive, how errors arrive and in which order. A request runs from
 * `client` in the page through `bridgeHost.invoke` to the handler for 'ask', and events come back
 * as broadcasts on 'news'. The 50 MiB exchange takes place while the window is being opened, so
 * its own test only looks at what that left in `returned`.
 */
import { randomFillSync } from 'node:crypto';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type OpenDesktop, openDesktop } from './open-desktop';

let open: OpenDesktop;
let returned: { data: Uint8Array; sizes: number[] } | undefined;
/**
 * Random content, so that a lost, moved or repeated block cannot compare as equal, as it could
 * among zeros.
 */
const big = randomFillSync(new Uint8Array(50 * 2 ** 20));

beforeAll(async () => {
  let exchanged: () => void = () => undefined;
  const alone = new Promise<void>((done) => {
    exchanged = done;
  });
  open = await openDesktop({
    alone,
    bridge: `
      const heard = new Set();
      bridgeHost.on('news', (value) => { for (const listener of heard) listener(value); });
      bridgeHost.expose('client', {
        ask: (value) => bridgeHost.invoke('ask', value),
        news: {
          subscribe(listener) {
            if (typeof listener !== 'function') throw new RangeError('not a listener');
            heard.add(listener);
            return () => { heard.delete(listener); };
          },
          count: () => heard.size,
        },
        flag: true,
      });`,
    script: `
      window.seenAtStart = typeof client?.ask + client.flag + typeof bridgeHost;
      client.ask('big').then(({ data }) => client.ask({ data, sizes: [data.length, data.buffer.byteLength] }));`,
    // The handler must be there before the page loads, because the page's script asks for 'big' as
    // soon as it runs.
    prepare: ({ channels }) =>
      channels.handle('ask', async (value) => {
        if (value === 'fail') throw new Error('no such thing');
        if (value === 'big') return { name: 'big', data: big };
        // All three events are sent before the answer is returned; the last test rests on that
        // order.
        if (value === 'news') for (const number of [0, 1, 2]) channels.broadcast('news', number);
        if (value instanceof Object && 'sizes' in value) {
          returned = value as typeof returned;
          exchanged();
          return true;
        }
        return value;
      }),
  });
});
afterAll(() => open.stop());

it('puts what the bridge exposes, and nothing else, there before any script of the page', async () => {
  expect(await open.page.evaluate('seenAtStart')).toBe('functiontrueundefined');
  // Strict mode is needed: elsewhere an assignment to a read-only property fails without an error.
  expect(await open.page.evaluate("'use strict'; try { client.ask = 1 } catch (error) { error.name }")).toBe(
    'TypeError',
  );
});

it('carries dates, maps and bytes to the main process and back', async () => {
  // The view covers one byte of a two-byte buffer. Only 7 may arrive; a 6 would mean that the
  // whole buffer had been sent.
  const kinds = await open.page.evaluate(`
    client.ask({ at: new Date(5), map: new Map([[1, new Uint8Array([6, 7]).subarray(1)]]) })
      .then(({ at, map }) => [at instanceof Date, +at, map instanceof Map, map.get(1).constructor.name, ...map.get(1)])`);
  expect(kinds).toEqual([true, 5, true, 'Uint8Array', 7]);
});

it('carries 50 MiB to the page and back unharmed', () => {
  expect(returned?.sizes).toEqual([big.length, big.length]);
  // If nothing came back, the comparison runs against a copy one byte short and fails.
  expect(Buffer.compare(big, returned?.data ?? big.subarray(1))).toBe(0);
});

it('throws in the page what the bridge throws at once, and rejects what fails later', async () => {
  const outcomes = await open.page.evaluate(async () => {
    const client = Reflect.get(window, 'client');
    const told = (error: Error) => `${error instanceof Error} ${error.name} ${error.message}`;
    const seen: string[] = [];
    try {
      client.news.subscribe(5);
    } catch (error) {
      seen.push(told(error as Error));
    }
    try {
      // Not awaited, so only an error thrown at once lands in `seen`; a rejection would leave the
      // list one entry short.
      client.ask(document.body);
    } catch (error) {
      seen.push(told(error as Error));
    }
    await client.ask('fail').catch((error: Error) => seen.push(told(error)));
    return seen;
  });
  expect(outcomes).toEqual([
    'true RangeError not a listener',
    'true TypeError a HTMLBodyElement cannot be sent',
    'true Error no such thing',
  ]);
});

it('keeps a listener the same listener, until it is taken away', async () => {
  const counts = await open.page.evaluate(() => {
    const { news } = Reflect.get(window, 'client');
    const listener = () => undefined;
    const counts = [];
    const end = news.subscribe(listener);
    // The second subscription counts as none only if the bridge is handed the same function both
    // times, since it keeps its listeners in a Set.
    news.subscribe(listener);
    counts.push(news.count());
    end();
    end();
    counts.push(news.count());
    return counts;
  });
  expect(counts).toEqual([1, 0]);
});

it('delivers events and answers in the order in which they were sent', async () => {
  const seen = await open.page.evaluate(async () => {
    const { ask, news } = Reflect.get(window, 'client');
    const seen: unknown[] = [];
    const end = news.subscribe((value: unknown) => seen.push(value));
    await ask('news').then((answer: unknown) => seen.push(answer));
    end();
    return seen;
  });
  expect(seen).toEqual([0, 1, 2, 'news']);
});
