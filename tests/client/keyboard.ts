import type { Locator, Page } from 'playwright-core';
import { eventually } from './eventually';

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

export const hasFocus = (target: Locator) => target.evaluate((element) => element === document.activeElement);

/** Presses a key, such as Tab or an arrow, until the target holds the focus. */
export async function keyTo(target: Locator, key: string): Promise<void> {
  await eventually(async () => {
    if (!(await target.isEnabled())) throw new Error(`${target} is disabled`);
  });
  for (let presses = 0; !(await hasFocus(target)); presses++) {
    if (presses === ENOUGH) throw new Error(`${key} does not reach ${target}`);
    await target.page().keyboard.press(key);
  }
}
