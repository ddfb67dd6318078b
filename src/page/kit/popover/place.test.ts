/*
 * Checks the two placement functions as plain arithmetic, without a DOM. Each row of a table gives
 * a panel size and an anchor box in a fixed 1000 by 600 view, and names just the fields that
 * matter to its case.
 */
import { expect, it } from 'vitest';
import { placeBelow, placeLeft } from './place';

const VIEW = { width: 1000, height: 600 };
const box = (left: number, top: number, width: number, height: number) =>
  ({ left, top, width, height, right: left + width, bottom: top + height }) as DOMRect;

// Above: the room below is 600 - 16 - 544 = 40, too little for 200, while 500 - 4 - 200 = 296
// keeps the margin. Cut: above would be -294, so it stays below with 600 - 16 - 344 = 240.
it.each([
  [
    'under its anchor',
    { width: 100, height: 200 },
    box(100, 100, 300, 40),
    { left: 100, top: 144, originY: 0 },
  ],
  [
    'above it, near the bottom',
    { width: 100, height: 200 },
    box(100, 500, 300, 40),
    { top: 296, originY: 200 },
  ],
  [
    'below after all, cut to the room there, when it fits nowhere',
    { width: 100, height: 590 },
    box(100, 300, 300, 40),
    { top: 344, maxHeight: 240 },
  ],
  ['16 px from the right edge', { width: 250, height: 50 }, box(900, 100, 80, 40), { left: 734 }],
])('opens %s', (_case, panel, anchor, expected) =>
  expect(placeBelow(panel, anchor, VIEW)).toMatchObject({ minWidth: anchor.width, ...expected }),
);

// At the left edge 80 - 150 is negative, so the margin of 16 wins.
it.each([
  [
    'to the left of its anchor',
    { width: 150, height: 200 },
    box(500, 100, 28, 28),
    { left: 350, top: 100, originX: 150 },
  ],
  ['over the anchor at the left edge', { width: 150, height: 200 }, box(80, 100, 28, 28), { left: 16 }],
  ['16 px from the bottom', { width: 150, height: 200 }, box(500, 560, 28, 28), { top: 384 }],
])('opens a row menu %s', (_case, panel, anchor, expected) =>
  expect(placeLeft(panel, anchor, VIEW)).toMatchObject(expected),
);
