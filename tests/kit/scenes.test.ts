/*
 * Opens every scene of the gallery and fails on errors it throws or on accessibility faults. The
 * sections run side by side and share one browser, while the scenes of a section follow one
 * another in a single reused page.
 */
import { readdirSync, readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, it } from 'vitest';
import { faults } from './accessibility';
import { type OpenKit, openKit } from './open-kit';

const SCREENS = new URL('../../src/page/gallery/screens/', import.meta.url);
const SECTIONS = readdirSync(SCREENS)
  .filter((file) => /\bscenes\b/.test(readFileSync(new URL(file, SCREENS), 'utf8')))
  .map((file) => file.replace(/\.tsx$/, ''));

let kit: OpenKit;
beforeAll(async () => {
  kit = await openKit();
});
// Pages aren't closed after each test, as that would close those of sections still running.
afterAll(() => kit.stop());

it.concurrent.for(SECTIONS)(
  'no scene of %s throws, or holds anything nameless or too pale',
  { timeout: 600_000 },
  async (section, { expect }) => {
    const list = await kit.page(section);
    const scenes = await list.locator('a[data-scene]').allTextContents();
    await list.close();
    // An empty list would pass without checking anything.
    expect(scenes).not.toEqual([]);
    let used: Page | undefined;
    for (const scene of scenes) {
      const { page, errors } = await kit.scene(section, scene, used);
      used = page;
      await page.getByRole('heading').first().waitFor({ state: 'attached' });
      // Soft, so that one bad scene doesn't hide the next.
      expect.soft([...(await faults(page)), ...errors], scene).toEqual([]);
    }
    await used?.close();
  },
);
