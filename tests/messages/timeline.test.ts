/*
 * Measures where messages stand on a long conversation in a browser, before and after the page
 * changes around them. The kit is shared and stopped at the end, if it ever started.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type OpenKit, openKit } from '../kit/open-kit';

let kit: OpenKit;
beforeAll(async () => {
  kit = await openKit();
});
afterAll(() => kit?.stop());

it('keeps the messages in place when older ones come, and the last in view above a growing field', async () => {
  const { page } = await kit.scene('conversations', 'long');
  const message = (seq: number) => page.getByText(`消息 ${seq}`, { exact: true });
  const topOf = async (seq: number) => {
    // The second callback runs after the first frame has been laid out, so the place is read once
    // scrolling has been corrected.
    await page.evaluate(
      () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))),
    );
    return (await message(seq).boundingBox())!.y;
  };
  const field = page.getByTestId('conv-compose-field');
  await field.fill('一行\n'.repeat(20));
  const fieldBox = (await field.boundingBox())!;
  expect(fieldBox.height).toBe(132);
  expect(fieldBox.y - (await topOf(5000))).toSatisfy((above: number) => above > 60 && above < 130);

  const older = page.getByTestId('conv-timeline-older');
  // Each round loads 50 more: with 4951 on top it waits for 4901, which the next round starts
  // from.
  for (const first of [4951, 4901, 4851]) {
    await older.focus();
    const before = await topOf(first);
    await page.keyboard.press('Enter');
    await message(first - 50).waitFor({ state: 'attached' });
    expect(Math.abs((await topOf(first)) - before)).toBeLessThan(2);
  }
});
