import { chromium, type Page } from 'playwright-core';
// @ts-expect-error Plain scripts, without types.
import { serveKit } from '../../scripts/kit.mjs';
// @ts-expect-error
import { findBrowser } from '../../scripts/setup.mjs';

export interface OpenKit {
  /** The kit page, freshly loaded: one section, which is faster, or all. */
  page: (section: string, options?: { reducedMotion?: 'reduce' }) => Promise<Page>;
  /** A scene in the smallest window, and the errors that it throws. In a page of an earlier one it loads faster. */
  scene: (section: string, scene: string, page?: Page) => Promise<{ page: Page; errors: string[] }>;
  /** What a page animates costs the next test time. */
  closePages: () => Promise<void>;
  stop: () => Promise<void>;
}

export async function openKit(): Promise<OpenKit> {
  const server: { url: string; close: () => Promise<void> } = await serveKit();
  const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] });
  return {
    page: async (section, options) => {
      const context = await browser.newContext({ viewport: { width: 1440, height: 900 }, ...options });
      const page = await context.newPage();
      await page.goto(section === 'all' ? server.url : `${server.url}?section=${section}`);
      await page.getByRole('heading', { level: 2 }).first().waitFor();
      return page;
    },
    scene: async (section, scene, used) => {
      const page =
        used ?? (await browser.newPage({ viewport: { width: 1200, height: 800 }, reducedMotion: 'reduce' }));
      const errors: string[] = [];
      page.removeAllListeners('pageerror').on('pageerror', (error) => errors.push(error.message));
      await page.goto(`${server.url}?${new URLSearchParams({ section, scene })}`);
      await page.locator('body[data-staged]').waitFor({ state: 'attached' });
      return { page, errors };
    },
    closePages: async () => {
      for (const context of browser.contexts()) await context.close();
    },
    stop: async () => {
      await browser.close();
      await server.close();
    },
  };
}
