/*
 * Checks the arithmetic that turns a drag into new bounds: which sides follow the pointer, and
 * that the opposite edge stays put when the smallest size stops the window.
 */
import { expect, it } from 'vitest';
import { type Bounds, draggedBounds } from './window-grip';

const START = { left: 100, top: 50, width: 1600, height: 1000 };
const MIN = { minWidth: 1200, minHeight: 800 };

// The right edge lies at 1700, so a width held at 1200 stops left at 500.
it.each<[string, string, number, number, Partial<Bounds>]>([
  ['the title bar', '', 10, -20, { left: 110, top: 30 }],
  ['the right edge', 'e', -100, 30, { width: 1500 }],
  ['the left edge', 'w', -100, 30, { left: 0, width: 1700 }],
  ['the top left corner', 'nw', 10, 20, { left: 110, top: 70, width: 1590, height: 980 }],
  ['the left edge, past the smallest size', 'w', 900, 0, { left: 500, width: 1200 }],
  ['the lower edge, past the smallest size', 's', 0, -900, { height: 800 }],
])('follows %s', (_case, edges, dx, dy, changed) =>
  expect(draggedBounds(START, edges, dx, dy, MIN)).toEqual({ ...START, ...changed }),
);
