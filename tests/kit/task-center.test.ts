/*
 * Checks the task page in a browser, on one kit that is opened before the cases and stopped after
 * them. Each case loads the same scene afresh. The first follows the keyboard focus through a long
 * list while it counts the rows in the page; the second compares where the buttons stand at two
 * window widths.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { tabTo } from '../client/keyboard';
import { type OpenKit, openKit } from './open-kit';

let kit: OpenKit;
beforeAll(async () => {
  kit = await openKit();
});
afterAll(() => kit.stop());

it('draws few of 5,000 jobs, reaches all by keyboard, and makes room for a detail', async () => {
  const { page, errors } = await kit.scene('tasks', 'jobs');
  const rows = page.getByTestId('tasks-row');
  /** The name in the focused row, if the row can be seen there. */
  const seen = () =>
    page.evaluate(() => {
      const row = document.activeElement!;
      const { x, top, bottom } = row.getBoundingClientRect();
      // A point near the top edge and one near the bottom must both hit the row itself, so a row
      // that is scrolled away or covered gives false and the poll goes on.
      const inView = [top + 4, bottom - 4].every((y) => row.contains(document.elementFromPoint(x + 40, y)));
      return inView && row.querySelector('[title]')?.textContent;
    });
  await page.getByTestId('tab-finished').click();
  await tabTo(page, 'tasks-row');

  // The order matters, since each key starts from the row before: End reaches 5000, and PageUp
  // goes ten rows back from there, to 4990.
  for (const [key, name] of [
    ['End', 5000],
    ['PageUp', 4990],
    ['Home', 1],
    ['ArrowDown', 2],
  ] as const) {
    await page.keyboard.press(key);
    await expect.poll(seen).toBe(`资料 ${name}.pdf`);
    expect(await rows.count()).toBeLessThan(30);
  }

  await page.keyboard.press('Enter');
  const detail = (await page.getByTestId('tasks-detail').boundingBox())!;
  await expect
    .poll(async () => (await rows.nth(2).boundingBox())!.y)
    .toBeGreaterThan(detail.y + detail.height);
  expect(errors).toEqual([]);
});

it('brings what ends a job up where no other action has stood, enlarged too', async () => {
  const { page } = await kit.scene('tasks', 'jobs');
  for (const width of [1200, 600]) {
    await page.setViewportSize({ width, height: 800 });
    const places = await page.getByTestId('tasks-action').evaluateAll((buttons) =>
      buttons.map((button) => {
        const { left, right } = button.getBoundingClientRect();
        return { action: button.dataset.action!, left, right };
      }),
    );
    const isEnd = ({ action }: (typeof places)[number]) => action === 'end' || action === 'cancel';
    const others = places.filter((place) => !isEnd(place));
    expect(others.length).toBeGreaterThan(2);
    // Two spans overlap when each begins before the other ends. Touching edges pass: 100 to 140
    // beside 140 to 180 gives 140 < 140, which is false.
    for (const end of places.filter(isEnd))
      expect(others.filter(({ left, right }) => left < end.right && end.left < right)).toEqual([]);
  }
});
