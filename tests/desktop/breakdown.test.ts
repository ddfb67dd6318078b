import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { type OpenDesktop, openDesktop } from './open-desktop';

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

it('shows the page again after its process broke down', async () => {
  const cdp = await open.page.context().newCDPSession(open.page);
  cdp.send('Page.crash').catch(() => undefined);
  await expect.poll(() => greetings, { timeout: 10_000 }).toBe(2);
  expect(open.window.isDestroyed()).toBe(false);
});

it('opens the window again after the browser was killed', async () => {
  process.kill(await browserOf(open), 'SIGKILL');
  await expect.poll(() => greetings, { timeout: 20_000 }).toBe(3);
  expect(open.window.isDestroyed()).toBe(false);
});

it('lets a closing window go when its browser ends first', async () => {
  const other = await openDesktop({ bridge: '' });
  const browser = await browserOf(other);
  vi.mocked(console.warn).mockClear();
  process.kill(browser, 'SIGKILL');
  other.window.close();
  await expect.poll(() => other.window.isDestroyed(), { timeout: 10_000 }).toBe(true);
  await other.stop();
  expect(console.warn).not.toHaveBeenCalledWith(expect.stringContaining('started again'));
});

async function browserOf({ page }: OpenDesktop): Promise<number> {
  const cdp = await page.context().browser()?.newBrowserCDPSession();
  const { processInfo = [] } = (await cdp?.send('SystemInfo.getProcessInfo')) ?? {};
  const id = processInfo.find(({ type }) => type === 'browser')?.id;
  if (!id) throw new Error('the browser has no process');
  return id;
}
