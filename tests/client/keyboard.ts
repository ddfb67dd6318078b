import type { Page } from 'playwright-core';

const ENOUGH = 40;

/** Goes on with the Tab key until what is meant, by its test id or its "#id", holds the focus. */
export async function tabTo(page: Page, target: string): Promise<void> {
  const selector = target.startsWith('#') ? target : `[data-testid="${target}"]`;
  for (let tabs = 0; tabs < ENOUGH; tabs++) {
    const there = await page.evaluate((wanted) => document.activeElement?.closest(wanted) != null, selector);
    if (there) return;
    await page.keyboard.press('Tab');
  }
  throw new Error(`the Tab key does not reach ${target}`);
}

export async function pressButton(page: Page, testId: string): Promise<void> {
  await tabTo(page, testId);
  await page.keyboard.press('Enter');
}
