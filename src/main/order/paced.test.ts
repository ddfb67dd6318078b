/*
 * Requests progress every 5 ms on a fake clock and compares the times of telling.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { paced } from './paced';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each([
  ['at most ten times a second', 0, [0, 100, 200, 300, 400]],
  ['so seldom that it takes a twentieth of the time', 15, [0, 300, 600]],
])('tells %s, and the last request too', (_case, costMs, expected) => {
  const told: number[] = [];
  const begun = performance.now();
  const progress = paced(() => {
    told.push(performance.now() - begun);
    // Telling costs time here: 15 ms × 20 gives gaps of 300 ms.
    vi.advanceTimersByTime(costMs);
  });
  while (performance.now() - begun < 350) {
    progress.request();
    vi.advanceTimersByTime(5);
  }
  // Lets the last waiting request through, at 400 or 600 ms.
  vi.runAllTimers();
  expect(told).toEqual(expected);
});
