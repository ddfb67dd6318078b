// Draws src/main/icon.ico from the logo. It is made and kept; run this only when the logo changes.
import { readFileSync, writeFileSync } from 'node:fs';
import { chromium } from 'playwright-core';
import { findBrowser } from './setup.mjs';

/** What title bars, taskbars and window switchers ask for, from 100% to 200%. The largest is kept as PNG. */
const SIZES = [16, 20, 24, 32, 40, 48, 64, 256];

const svg = readFileSync(new URL('../src/page/assets/logo.svg', import.meta.url), 'utf8');
const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] });
const page = await browser.newPage();

function draw(size) {
  return page.evaluate(
    async ({ svg, size }) => {
      const image = new Image();
      image.src = `data:image/svg+xml,${encodeURIComponent(svg)}`;
      await image.decode();
      const canvas = Object.assign(document.createElement('canvas'), { width: size, height: size });
      const context = canvas.getContext('2d');
      context.drawImage(image, 0, 0, size, size);
      return {
        rgba: [...context.getImageData(0, 0, size, size).data],
        png: canvas.toDataURL().split(',')[1],
      };
    },
    { svg, size },
  );
}

/** Header, rows from the bottom as BGRA, and a mask that hides nothing. */
function bitmap(size, rgba) {
  const bytes = Buffer.alloc(40 + size * size * 4 + size * Math.ceil(size / 32) * 4);
  bytes.writeUInt32LE(40, 0);
  bytes.writeInt32LE(size, 4);
  bytes.writeInt32LE(size * 2, 8);
  bytes.writeUInt16LE(1, 12);
  bytes.writeUInt16LE(32, 14);
  for (let pixel = 0; pixel < size * size; pixel++) {
    const [red, green, blue, alpha] = rgba.slice(pixel * 4, pixel * 4 + 4);
    const row = size - 1 - Math.floor(pixel / size);
    bytes.set([blue, green, red, alpha], 40 + (row * size + (pixel % size)) * 4);
  }
  return bytes;
}

const directory = Buffer.alloc(6 + SIZES.length * 16);
directory.writeUInt16LE(1, 2);
directory.writeUInt16LE(SIZES.length, 4);
let file = Buffer.alloc(0);
for (const [index, size] of SIZES.entries()) {
  const { rgba, png } = await draw(size);
  const picture = size === 256 ? Buffer.from(png, 'base64') : bitmap(size, rgba);
  const entry = directory.subarray(6 + index * 16);
  entry.set([size % 256, size % 256, 0, 0, 1, 0, 32, 0]);
  entry.writeUInt32LE(picture.length, 8);
  entry.writeUInt32LE(directory.length + file.length, 12);
  file = Buffer.concat([file, picture]);
}
await browser.close();
writeFileSync(new URL('../src/main/icon.ico', import.meta.url), Buffer.concat([directory, file]));
