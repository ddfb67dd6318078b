/*
 * Asks questions through the desktop's own dialog windows and answers them by mouse, by key or by
 * ending a process. Each test starts a dialog without awaiting it, has `questionWindow` find the
 * browser that shows it, acts there and then awaits the answer. All tests share one desktop and
 * depend on their order: the last closes the window itself.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { toWindows } from '@corvel/windows-files';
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

/**
 * Default and cancel button differ from each other and from the first, so the number alone tells
 * the ways apart: 0 for the click, 2 for Enter, 1 for Escape.
 */
const BOX = {
  kind: 'warning',
  title: '退出？',
  message: '还有任务在进行',
  buttons: ['退出', '取消', '稍后'],
  defaultButton: 2,
  cancelButton: 1,
} as const;

async function questionWindow(): Promise<Page> {
  // The window's own browser is number 0 and the question's, started later, number 1. `debugPort`
  // keeps trying until that one exists.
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
  // Compared again while the question is shown, which proves that nothing of it is put into the
  // page.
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

it('lets a file be found by going through the folders, and stays open over a name that is none', async () => {
  const start = join(open.folder, 'files');
  mkdirSync(join(start, '合同'), { recursive: true });
  // The name looks like markup. The option is found under it only if the list shows it as plain
  // text.
  writeFileSync(join(start, '合同', '<b>租约.txt'), '');
  const answer = open.desktop.dialogs.openFile({ defaultPath: toWindows(start) });
  const page = await questionWindow();
  await page.getByRole('textbox').fill('missing.txt');
  await page.keyboard.press('Enter');
  await page.getByRole('alert').getByText('无法读取').waitFor();
  await page.getByRole('option', { name: '合同' }).dblclick();
  await page.getByRole('option', { name: '<b>租约.txt' }).click();
  await page
    .getByRole('button', { name: '打开' })
    .click()
    .catch(() => undefined);
  expect(await answer).toBe(toWindows(join(start, '合同', '<b>租约.txt')));
});

it('takes the proposed name along into the folder in which to save', async () => {
  const start = join(open.folder, 'saved');
  mkdirSync(join(start, 'inner'), { recursive: true });
  const answer = open.desktop.dialogs.saveFile({ defaultPath: toWindows(join(start, 'a.txt')) });
  const page = await questionWindow();
  await page.getByRole('option', { name: 'inner' }).dblclick();
  // Enter must wait for the new folder's list, or it could still save into the old one.
  await page.getByText('这个文件夹是空的').waitFor();
  await page.keyboard.down('Enter').catch(() => undefined);
  expect(await answer).toBe(toWindows(join(start, 'inner', 'a.txt')));
});

it('keeps a window whose browser has ended away until its question is answered: it would cover that', async () => {
  const isBack = vi.fn();
  open.window.on('loaded', isBack);
  const answer = open.desktop.dialogs.message(BOX);
  const page = await questionWindow();
  process.kill(await processOf(open.page, 'browser'), 'SIGKILL');
  // Nothing signals that a window stays away, so the test gives it three seconds in which it could
  // wrongly return.
  await new Promise((done) => setTimeout(done, 3000));
  expect(isBack).not.toHaveBeenCalled();
  await page.keyboard.down('Escape').catch(() => undefined);
  await answer;
  await expect.poll(() => isBack.mock.calls.length).toBe(1);
});

it('counts a question as cancelled when the window that it belongs to closes', async () => {
  const answer = open.desktop.dialogs.saveFile({ defaultPath: 'a.txt' });
  await questionWindow();
  open.window.close();
  // A cancelled file dialog answers null, where a message gives the number of its cancel button.
  expect(await answer).toBeNull();
});
