import { chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { debugPort, type OpenDesktop, openDesktop, processOf } from './open-desktop';

// As on a computer that has no dialog program.
vi.mock('../../packages/desktop/src/chromium/run-program', async (original) => ({
  ...(await original<object>()),
  findProgram: () => null,
}));

let open: OpenDesktop;

beforeAll(async () => {
  open = await openDesktop({ bridge: '' });
});
afterAll(() => open.stop());

const BOX = {
  kind: 'warning',
  title: '退出？',
  message: '还有任务在进行',
  buttons: ['退出', '取消', '稍后'],
  defaultButton: 2,
  cancelButton: 1,
} as const;

async function questionWindow(): Promise<Page> {
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${await debugPort(open.folder, 1)}`);
  const page = await vi.waitUntil(() => browser.contexts()[0]?.pages()[0], { timeout: 20_000 });
  page.on('dialog', () => undefined);
  await page.getByRole('alertdialog').waitFor();
  return page;
}

it.each<[string, number, (page: Page) => Promise<unknown>]>([
  ['a click', 0, (page) => page.getByRole('button', { name: '退出' }).click()],
  ['Enter', 2, (page) => page.keyboard.down('Enter')],
  ['Escape', 1, (page) => page.keyboard.down('Escape')],
  ['the end of its process', 1, async (page) => process.kill(await processOf(page, 'browser'), 'SIGKILL')],
])('asks out of the page’s reach, and takes %s for button %i', async (_how, button, act) => {
  const before = await open.page.content();
  const answer = open.desktop.dialogs.message(BOX);
  const page = await questionWindow();
  expect(await page.getByRole('alertdialog').textContent()).toContain('还有任务在进行');
  expect(await open.page.content()).toBe(before);
  // The window may be gone before the browser library hears that it was done.
  await act(page).catch(() => undefined);
  expect(await answer).toBe(button);
  expect(open.window.isDestroyed()).toBe(false);
});

it('counts a question as cancelled when the window that it belongs to closes', async () => {
  const answer = open.desktop.dialogs.saveFile({ defaultPath: 'a.txt' });
  await questionWindow();
  open.window.close();
  expect(await answer).toBeNull();
});
