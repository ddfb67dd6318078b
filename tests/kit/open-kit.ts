import { chromium, type Page } from 'playwright-core';
// @ts-expect-error Plain scripts, without types.
import { serveKit } from '../../scripts/kit.mjs';
// @ts-expect-error
import { findBrowser } from '../../scripts/setup.mjs';

export interface OpenKit {
  /** One section of the kit page, freshly loaded. */
  page: (section: string, options?: { reducedMotion?: 'reduce' }) => Promise<Page>;
  /** The addresses of all sections. */
  sections: () => Promise<string[]>;
  /** What a page animates costs the next test time. */
  closePages: () => Promise<void>;
  stop: () => Promise<void>;
}

export async function openKit(): Promise<OpenKit> {
  const server: { url: string; close: () => Promise<void> } = await serveKit();
  const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] });
  const open: OpenKit['page'] = async (section, options) => {
    const context = await browser.newContext({ viewport: { width: 1440, height: 900 }, ...options });
    const page = await context.newPage();
    await page.goto(`${server.url}?section=${section}`);
    await page.getByRole('heading', { level: 1 }).waitFor();
    return page;
  };
  return {
    page: open,
    sections: async () => {
      const page = await open('none');
      const links = await page.getByRole('navigation', { name: 'Sections' }).getByRole('link').all();
      return Promise.all(links.map((link) => link.evaluate((node) => (node as HTMLAnchorElement).href)));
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
