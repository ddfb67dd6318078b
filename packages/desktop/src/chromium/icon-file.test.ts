/*
 * Takes the flat list from iconPixels apart again and checks the sizes and three pixels of the
 * largest picture.
 */
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { iconPixels } from './icon-file';

it('reads the client’s icon in the usual sizes, upright and in its colours', () => {
  const values = iconPixels(readFileSync(new URL('../../../../src/main/icon.ico', import.meta.url)));
  const pictures = new Map<number, number[]>();
  // Each round removes two sizes and width × height pixels, so the list ends up empty.
  while (values.length > 0) {
    const [width = 0, height = 0] = values.splice(0, 2);
    pictures.set(width, values.splice(0, width * height));
  }
  expect([...pictures.keys()]).toEqual([16, 20, 24, 32, 40, 48, 64]);
  // On a little-endian machine an ARGB value lies in memory as blue, green, red, alpha.
  const pixel = (x: number, y: number) => {
    const [blue = 0, , red = 0, alpha] = new Uint8Array(
      Uint32Array.of(pictures.get(64)?.[y * 64 + x] ?? 0).buffer,
    );
    return { blue, red, alpha };
  };
  // The top must be bluer than the bottom, which fails if the rows come out upside down.
  const [corner, top, bottom] = [pixel(0, 0), pixel(32, 6), pixel(32, 57)];
  expect([corner.alpha, top.alpha]).toEqual([0, 255]);
  expect(top.blue).toBeGreaterThan(top.red);
  expect(top.blue).toBeGreaterThan(bottom.blue);
});
