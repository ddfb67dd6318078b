/*
 * Checks that a window below its smallest size is enlarged to it, and that a work area 672 high
 * lowers the minimum height of 800 to 672.
 */
import { expect, it } from 'vitest';
import { WindowFrame } from './window-frame';

it.each([
  ['a large screen', { width: 1920, height: 1040 }, { width: 1200, height: 800 }],
  ['a laptop at 150%', { width: 1280, height: 672 }, { width: 1200, height: 672 }],
])('gives a window that is too small the smallest size that fits on %s', async (_screen, room, size) => {
  const bounds = { left: 0, top: 0, width: 900, height: 600, windowState: 'normal' };
  const options = { width: 1600, height: 1000, minWidth: 1200, minHeight: 800, hidden: false };
  const frame = new WindowFrame(
    options,
    async (_method, params) => ({ bounds: Object.assign(bounds, params?.bounds) }),
    () => undefined,
  );
  await frame.look({ ...room, scale: 1 });
  expect(bounds).toMatchObject(size);
});
