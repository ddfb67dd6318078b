/*
 * Checks the pace in each situation against a clock set by hand.
 */
import { expect, it } from 'vitest';
import { PollFrequencyGovernor } from './poll-governor';

it('paces itself by what is expected, and holds the quick pace for a while', () => {
  let now = 0;
  const governor = new PollFrequencyGovernor({}, () => now);
  const paces = [governor.intervalMs()];
  governor.setMinimizedOrLocked(true);
  paces.push(governor.intervalMs());
  governor.setSensitive(true);
  paces.push(governor.intervalMs());
  governor.setSensitive(false);
  // The quick pace was dropped at 0: at 1999 it still holds, at 2000 it is over.
  now = 1999;
  paces.push(governor.intervalMs());
  now = 2000;
  paces.push(governor.intervalMs());
  expect(paces).toEqual([1000, 5000, 200, 200, 5000]);
});
