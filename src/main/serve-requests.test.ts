/*
 * Tests the request channel from the page's side: who is answered, and which window a request acts
 * on. The scripted desktop delivers each request under a page id, with a flag that can mark the
 * sender as foreign. Handlers are registered first; after that the tests look at the replies and
 * at the effect on the windows.
 */
import { ScriptedDesktop } from '@corvel/desktop/scripted';
import { RENDERER_SECURITY_BASELINE } from '@corvel/shell-contract';
import { expect, it } from 'vitest';
import { windowHandlers } from './handlers/window';
import { serveRequests } from './serve-requests';

const request = (method: string) => ({ v: 1, lane: 'control', kind: 'request', id: 'r0', method });

it('denies everything to a document that is not the client’s page, even before looking at it', async () => {
  const desktop = new ScriptedDesktop();
  let calls = 0;
  serveRequests(desktop.channels, { 'app.ping': () => calls++ });
  const denied = { ok: false, error: { code: 'E_CALLER_DENIED', category: 'protocol' } };
  expect(await desktop.request('cvl:invoke', request('app.ping'), 1, false)).toMatchObject({
    id: 'r0',
    ...denied,
  });
  // Null carries no id to echo, so the refusal comes back with an empty one.
  expect(await desktop.request('cvl:invoke', null, 1, false)).toMatchObject({ id: '', ...denied });
  expect(calls).toBe(0);
});

it('works the window that asks, and no other', async () => {
  const desktop = new ScriptedDesktop();
  const open = () =>
    desktop.windows.create({
      width: 1,
      height: 1,
      minWidth: 1,
      minHeight: 1,
      frameless: true,
      hidden: false,
      title: '',
      bridgeScript: '',
      security: RENDERER_SECURITY_BASELINE,
    });
  const [first, second] = [open(), open()];
  serveRequests(desktop.channels, windowHandlers(desktop.windows));
  const ask = (method: string, page: number) => desktop.request('cvl:invoke', request(method), page);
  // The second window asks, so a handler that simply took the first one would be caught.
  await ask('window.toggleMaximize', second.pageId);
  expect([first.isMaximized(), second.isMaximized()]).toEqual([false, true]);
  expect(await ask('window.state', second.pageId)).toMatchObject({ result: { maximized: true } });
  await ask('window.toggleMaximize', second.pageId);
  await ask('window.close', first.pageId);
  expect([first.isDestroyed(), second.isDestroyed(), second.isMaximized()]).toEqual([true, false, false]);
  // No window was opened for page 99, yet the query succeeds and reports it as not maximized.
  expect(await ask('window.state', 99)).toMatchObject({ ok: true, result: { maximized: false } });
});
