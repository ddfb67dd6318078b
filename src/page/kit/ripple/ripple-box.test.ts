/*
 * Checks the circle's size and offset for presses with and without a point.
 */
import { expect, it } from 'vitest';
import { rippleBox } from './ripple-box';

// Without a point 40 by 30 gives the diagonal 50, so left is (40 - 50) / 2 = -5.
it.each([
  ['a round button from its middle', rippleBox(28, 28, null), { size: 28, left: 0, top: 0 }],
  ['a wide one by its diagonal', rippleBox(40, 30, null), { size: 50, left: -5, top: -10 }],
  [
    'to the farthest corner from the pressed point',
    rippleBox(100, 36, { x: 50, y: 18 }),
    { size: Math.hypot(102, 38), left: 50 - Math.hypot(102, 38) / 2, top: 18 - Math.hypot(102, 38) / 2 },
  ],
])('covers %s', (_case, box, expected) => expect(box).toEqual(expected));
