import { chromium, type Page } from 'playwright-core';
// @ts-expect-error Plain scripts, without types.
import { serveKit } from '../../scripts/kit.mjs';
// @ts-expect-error
import { findBrowser } from '../../scripts/setup.mjs';

export interface OpenKit {
  /** The kit page, freshly loaded. */
  page: (options?: { reducedMotion?: 'reduce' }) => Promise<Page>;
  stop: () => Promise<void>;
}

export async function openKit(): Promise<OpenKit> {
  const server: { url: string; close: () => Promise<void> } = await serveKit();
  const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] });
  return {
    page: async (options) => {
      const context = await browser.newContext({ viewport: { width: 1440, height: 900 }, ...options });
      const page = await context.newPage();
      await page.goto(server.url);
      await page.getByRole('heading', { level: 1 }).waitFor();
      return page;
    },
    stop: async () => {
      await browser.close();
      await server.close();
    },
  };
}
