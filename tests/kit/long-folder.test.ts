/*
 * Checks the vault with long lists and tight cards: that few rows are in the document while the
 * keyboard still reaches all, that a card's facts fit, and that a double click opens a file. The
 * scenes come from one shared browser, and each test ends by closing its pages. `focusedRow` ties
 * the list test together, as it tells the row's number and whether it can really be seen.
 */
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest';
import { type OpenKit, openKit } from './open-kit';

let kit: OpenKit;
beforeAll(async () => {
  kit = await openKit();
});
afterEach(() => kit.closePages());
afterAll(() => kit.stop());

/** The focused row's place among all, if it can be seen whole. */
function focusedRow(page: Page) {
  return page.evaluate(() => {
    const row = document.activeElement!;
    const { top, bottom, left } = row.getBoundingClientRect();
    // Asks what lies on top just inside both edges, so a row that is covered or cut off counts as
    // out of view too.
    const seen = [top + 4, bottom - 4].every((y) => row.contains(document.elementFromPoint(left + 24, y)));
    // The row index counts the header as well: index 10,001 is row 10,000.
    return seen ? Number(row.ariaPosInSet ?? Number(row.ariaRowIndex) - 1) : 'out of view';
  });
}

it.each([
  ['卡片视图', 'asset-grid-card', 'ArrowLeft'],
  ['列表视图', 'asset-list-row', 'ArrowUp'],
])('%s draws few of 10,000 rows, and the keyboard reaches all', async (view, rowId, backwards) => {
  const { page, errors } = await kit.scene('vault', '10000-rows');
  await page.getByLabel(view).click();
  const rows = page.getByTestId(rowId);
  await rows.first().focus();
  await page.keyboard.press('End');
  await expect.poll(() => focusedRow(page)).toBe(10_000);
  for (let step = 0; step < 30; step++) await page.keyboard.press(backwards);
  await expect.poll(() => focusedRow(page)).toBe(9970);
  // Thirty steps back from 10,000 end at 9,970, yet the document holds fewer than 80 rows.
  expect(await rows.count()).toBeLessThan(80);

  // Away with the wheel: what is there is drawn, and the focus isn't lost.
  await page.mouse.move(600, 500);
  await page.mouse.wheel(0, -200_000);
  await expect.poll(() => focusedRow(page)).toBe('out of view');
  const underPointer = () =>
    page.evaluate(() => [500, 520].some((y) => document.elementFromPoint(500, y)?.closest('[data-kind]')));
  await expect.poll(underPointer).toBe(true);

  // The focused row is far out of view but still takes the key. Coming back has to show it again.
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: '返回' }).press('Enter');
  await expect.poll(() => focusedRow(page)).toBe(9970);
  expect(errors).toEqual([]);
});

it('shows the longest size and time whole on a card, in every window', async () => {
  const { page } = await kit.scene('vault', 'cards');
  const facts = page.locator('[data-kind="file"] .cvl-asset-card__facts').first();
  await facts.evaluate((element) => {
    element.textContent = '1004.44 MB · 2024年10月24日 04:44';
  });
  for (const [width, height] of [
    [1600, 1000],
    [1280, 672],
    [1200, 800],
    [800, 500],
    [600, 400],
  ] as const) {
    await page.setViewportSize({ width, height });
    // The pixels of text that don't fit; 0 means that nothing is cut off.
    const missing = () => facts.evaluate((element) => element.scrollWidth - element.clientWidth);
    await expect.poll(missing, { message: `${width} × ${height}` }).toBe(0);
  }
});

it('opens a file at the right edge with a double click, before the quick view can cover it', async () => {
  const { page } = await kit.scene('vault', '100-rows');
  await page.getByTestId('asset-grid-card').nth(3).dblclick({ delay: 40 });
  await page.getByTestId('vault-detail-delete').waitFor();
  expect(await page.getByTestId('asset-quick-view').count()).toBe(0);
});
