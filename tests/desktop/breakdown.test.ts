/*
 * Kills or crashes the browser's processes behind a window and checks that the page returns while
 * the window itself stays open. The first three tests share one window and the counter
 * `greetings`. The page calls greet on each load, so the counter tells how often it has loaded,
 * and these tests depend on running in order. The others open a desktop of their own.
 */
import { readdirSync } from 'node:fs';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { type OpenDesktop, openDesktop, processOf, shownPage } from './open-desktop';

let open: OpenDesktop;
let greetings = 0;

beforeAll(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  open = await openDesktop({
    bridge: `bridgeHost.expose('client', { greet: () => bridgeHost.invoke('greet') });`,
    script: 'client.greet()',
    prepare: ({ channels }) => channels.handle('greet', async () => ++greetings),
  });
});
afterAll(() => open.stop());

it('loads the page again when its connection broke, without taking that for closing', async () => {
  const closing = vi.fn();
  const end = open.window.onClose(closing);
  await expect.poll(() => greetings).toBe(1);
  // Only the process for the network is killed. The browser and the page's own process live on, so
  // just the connection is lost.
  process.kill(await processOf(open.page, 'network.mojom.NetworkService'), 'SIGKILL');
  await expect.poll(() => greetings).toBe(2);
  expect(console.warn).toHaveBeenCalledWith(expect.stringContaining('lost its connection'));
  expect(closing).not.toHaveBeenCalled();
  end();
});

it('shows the page again after its process broke down, and keeps no report of what it held', async () => {
  const cdp = await open.page.context().newCDPSession(open.page);
  // The crash can cut off the answer to this very command, so a rejection is expected and dropped.
  cdp.send('Page.crash').catch(() => undefined);
  await expect.poll(() => greetings).toBe(3);
  const reports = () =>
    readdirSync(open.folder, { recursive: true }).filter((name) => `${name}`.endsWith('.dmp'));
  await expect.poll(reports).toEqual([]);
  expect(open.window.isDestroyed()).toBe(false);
});

it('opens the window again after the browser was killed', async () => {
  // The count goes to 4 after the first load and the two returns in the tests above.
  process.kill(await processOf(open.page, 'browser'), 'SIGKILL');
  await expect.poll(() => greetings).toBe(4);
  expect(open.window.isDestroyed()).toBe(false);
});

it.each<[string, (other: OpenDesktop) => void]>([
  ['a closing window', ({ window }) => window.close()],
  ['the window of a client that is about to quit', ({ desktop }) => desktop.app.holdSecondStarts()],
])('lets %s go when its browser ends first', async (_what, end) => {
  const other = await openDesktop({ bridge: '' });
  const browser = await processOf(other.page, 'browser');
  // The mock is shared, and earlier tests may have left the warning looked for below. Clearing
  // drops the recorded calls but keeps the console silent.
  vi.mocked(console.warn).mockClear();
  process.kill(browser, 'SIGKILL');
  // Follows the kill at once, so that the browser's end is met by a window already on its way out.
  end(other);
  await expect.poll(() => other.window.isDestroyed()).toBe(true);
  await other.stop();
  // Looked at only after stop(), so that a late restart would be seen too.
  expect(console.warn).not.toHaveBeenCalledWith(expect.stringContaining('started again'));
});

it('asks for a page that was closed before it could ask, and brings it back as often as somebody refuses', async () => {
  const other = await openDesktop({ bridge: '' });
  const refusal = other.window.onClose((event) => event.cancel());
  // A browser that breaks down so often isn't started again.
  for (let times = 1; times <= 6; times++) {
    // Listens before the page is closed, or the event could pass before anybody waits for it.
    const isBack = new Promise<void>((done) => other.window.on('loaded', done));
    // Asked for anew in each round, because the page of the round before is closed.
    const { page } = await shownPage(other.folder);
    // The library's closing doesn't ask the page, as a window's doesn't while the page is only loading.
    await page.close();
    await isBack;
  }
  // Takes the listener away before stopping, so that it cancels no further closing.
  refusal();
  await other.stop();
});
