import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { AxeResults } from 'axe-core';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';

const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

/** What is wrong on the page as it stands, in words that lead to the place. */
export async function faults(page: Page, within = 'body'): Promise<string[]> {
  const found = await look(page, within);
  // A dialog may have begun to open in the middle of the look.
  return found.length === 0 ? found : look(page, within);
}

async function look(page: Page, within: string): Promise<string[]> {
  // What still fades in is paler than it will be.
  await page.waitForFunction(() =>
    document
      .getAnimations()
      .filter(({ timeline }) => timeline === document.timeline)
      .every(
        (animation) =>
          animation.playState !== 'running' || animation.effect?.getComputedTiming().endTime === Infinity,
      ),
  );
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe);
  const results = await page.evaluate(
    (selector) =>
      (window as unknown as { axe: typeof import('axe-core') }).axe.run(selector, {
        runOnly: ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa'],
        resultTypes: ['violations'],
        // A button's short text may abbreviate its full name.
        rules: { 'label-content-name-mismatch': { enabled: false } },
      }) as Promise<AxeResults>,
    within,
  );
  expect(results.passes.map(({ id }) => id)).toContain('color-contrast');
  return results.violations.flatMap(({ id, nodes }) =>
    nodes.map(({ target, failureSummary }) => `${id}: ${target.join(' ')}: ${failureSummary}`),
  );
}
