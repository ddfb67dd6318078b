/*
 * Table test of the walk through a list: wrapping at both ends, starting from no entry, and keys
 * that lead nowhere.
 */
import { expect, it } from 'vitest';
import { listKeyTarget } from './list-keys';

// From -1, ArrowDown gives 0 and ArrowUp 2 in a list of 3.
it.each([
  ['ArrowDown', 'vertical', 2, 3, 0],
  ['ArrowUp', 'vertical', 0, 3, 2],
  ['ArrowDown', 'vertical', -1, 3, 0],
  ['ArrowUp', 'vertical', -1, 3, 2],
  ['ArrowLeft', 'horizontal', -1, 3, 2],
  ['ArrowRight', 'horizontal', 0, 1, 0],
  ['ArrowRight', 'vertical', 0, 3, null],
  ['End', 'horizontal', 0, 3, 2],
  ['Home', 'horizontal', 0, 0, null],
  ['a', 'vertical', 0, 3, null],
] as const)('%s in a %s list at %d of %d leads to %s', (key, direction, current, count, target) =>
  expect(listKeyTarget(key, direction, current, count)).toBe(target),
);
