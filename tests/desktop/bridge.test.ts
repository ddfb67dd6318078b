import { afterAll, beforeAll, expect, it } from 'vitest';
import { type OpenDesktop, openDesktop } from './open-desktop';

let open: OpenDesktop;

beforeAll(async () => {
  open = await openDesktop({
    bridge: `
      const heard = new Set();
      bridgeHost.on('news', (value) => { for (const listener of heard) listener(value); });
      bridgeHost.expose('client', {
        ask: (value) => bridgeHost.invoke('ask', value),
        news: {
          subscribe(listener) {
            if (typeof listener !== 'function') throw new Error('not a listener');
            heard.add(listener);
            return () => heard.delete(listener);
          },
        },
        flag: true,
      });`,
    script: 'window.seenAtStart = typeof client?.ask + client.flag;',
  });
  open.desktop.channels.handle('ask', async (value) => value);
});
afterAll(() => open.stop());

it('puts the exposed objects there before any script of the page', async () => {
  expect(await open.page.evaluate('seenAtStart')).toBe('functiontrue');
});

it('carries dates, maps and bytes to the main process and back', async () => {
  const kinds =
    await open.page.evaluate(`client.ask({ at: new Date(5), map: new Map([[1, new Uint8Array([7])]]) })
    .then(({ at, map }) => [at instanceof Date, at.getTime(), map instanceof Map, map.get(1) instanceof Uint8Array, map.get(1)[0]])`);
  expect(kinds).toEqual([true, 5, true, true, 7]);
});
