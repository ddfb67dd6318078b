// Draws the 40 avatars of the profile editor into src/page/kit/avatars/pictures. They are made and kept; run this only
// to change one. The drawings' sources are large and nothing else needs them, so fetch them just for the run:
//   npm install --no-save @dicebear/core@9.4.3 @dicebear/collection@9.4.3 @iconify-json/fluent-emoji@1.2.7
//   node scripts/avatars.mjs
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { chromium } from 'playwright-core';
import { findBrowser } from './setup.mjs';

const SIZE = 256;
/**
 * Resolved from the script's own place, so the working folder doesn't matter. The closing slash is
 * needed: without it, a file name resolved against this URL would replace "pictures" rather than
 * land in it.
 */
const target = new URL('../src/page/kit/avatars/pictures/', import.meta.url);

/** Grounds, lighter at the top left. */
const GROUNDS = {
  sky: ['#e3f0ff', '#a9ccff'],
  mint: ['#e0f8ec', '#9fe0c0'],
  peach: ['#ffeee2', '#ffc7a1'],
  lilac: ['#f0eaff', '#cbb8ff'],
  rose: ['#ffe9ee', '#ffb6c6'],
  sand: ['#fff6dc', '#ffdd8f'],
  aqua: ['#dff7fa', '#95dde6'],
  mist: ['#eef2f6', '#c3cfdb'],
  blue: ['#6ea2ff', '#2f66dc'],
  teal: ['#4cc7bd', '#128a83'],
  coral: ['#ff9d85', '#ea5d48'],
  violet: ['#a98bff', '#6d43d6'],
  amber: ['#ffcb66', '#f09a1c'],
  green: ['#7bd38f', '#2f9a55'],
  pink: ['#ff9fc0', '#e0578b'],
  night: ['#5b6f93', '#27334f'],
};

// Friends drawn in a bold line
const peep = (ground, head, face, clothing, more) => [
  ground,
  'openPeeps',
  {
    head: [head],
    face: [face],
    clothingColor: [clothing],
    skinColor: ['ffdbb4'],
    facialHairProbability: 0,
    accessoriesProbability: 0,
    maskProbability: 0,
    ...more,
  },
];
/**
 * Goes in as `more`, which is spread last in `peep`, so the 100 here overrides the 0 there and the
 * accessory is certain to be drawn.
 */
const wearing = (accessory) => ({ accessories: [accessory], accessoriesProbability: 100 });

// Black and white on a strong ground
const sketch = (ground, hair, body, lips, more) => [
  ground,
  'notionists',
  {
    hair: [hair],
    body: [body],
    lips: [lips],
    eyes: ['variant05'],
    brows: ['variant09'],
    nose: ['variant10'],
    beardProbability: 0,
    glassesProbability: 0,
    gestureProbability: 0,
    bodyIconProbability: 0,
    ...more,
  },
];

// Quiet portraits without lines
const portrait = (ground, top, clothing, colour, more) => [
  ground,
  'avataaars',
  {
    top: [top],
    clothing: [clothing],
    clothesColor: [colour],
    hairColor: ['2c1b18'],
    skinColor: ['f2c9a5'],
    mouth: ['twinkle'],
    eyes: ['default'],
    eyebrows: ['defaultNatural'],
    facialHairProbability: 0,
    accessoriesProbability: 0,
    ...more,
  },
];

/**
 * Replaces the mouth and eyes that `portrait` sets by default.
 */
const laughing = { mouth: ['smile'], eyes: ['happy'] };

/**
 * Here the third item is an icon's name, not an object of options; `drawing` tells the two apart
 * by the style.
 */
const emoji = (ground, name) => [ground, 'emoji', name];

/**
 * Each key becomes the name of a file, "e1" giving e1.webp, so renaming a key writes a new picture
 * and leaves the old one in the folder. Each value is a ground, a style and its detail.
 */
const PICTURES = {
  'f1-m': peep('sky', 'short5', 'smile', '8fa7df'),
  'f2-m': peep('sand', 'pomp', 'smile', 'e78276', wearing('glasses')),
  'f3-m': peep('mint', 'hatBeanie', 'calm', 'fdea6b', { headContrastColor: ['c93305'] }),
  'f4-m': peep('peach', 'short2', 'smile', '9ddadb', { skinColor: ['edb98a'] }),
  'f1-f': peep('rose', 'mediumBangs3', 'smile', 'ffcf77'),
  'f2-f': peep('aqua', 'bun', 'cute', 'e279c7', { headContrastColor: ['f59797'] }),
  'f3-f': peep('lilac', 'medium3', 'smile', '78e185', wearing('glasses3')),
  'f4-f': peep('mist', 'bangs', 'calm', 'e78276', { headContrastColor: ['724133'] }),

  'g1-m': sketch('blue', 'variant13', 'variant05', 'variant17'),
  'g2-m': sketch('coral', 'variant35', 'variant11', 'variant10'),
  'g3-m': sketch('teal', 'variant53', 'variant08', 'variant23'),
  'g4-m': sketch('night', 'variant05', 'variant19', 'variant17'),
  'g1-f': sketch('pink', 'variant41', 'variant24', 'variant17'),
  'g2-f': sketch('amber', 'variant48', 'variant15', 'variant23'),
  'g3-f': sketch('violet', 'variant10', 'variant21', 'variant10'),
  'g4-f': sketch('green', 'variant47', 'variant02', 'variant17'),

  'h1-m': emoji('night', 'man-astronaut-light'),
  'h2-m': emoji('sky', 'man-pilot-light'),
  'h3-m': emoji('sand', 'man-detective-light'),
  'h4-m': emoji('peach', 'man-mechanic-light'),
  'h1-f': emoji('lilac', 'woman-artist-light'),
  'h2-f': emoji('mint', 'woman-scientist-light'),
  'h3-f': emoji('rose', 'woman-cook-light'),
  'h4-f': emoji('aqua', 'woman-superhero-light'),

  'i1-m': portrait('mint', 'shortFlat', 'blazerAndShirt', '3c4f5c'),
  'i2-m': portrait('peach', 'shortWaved', 'hoodie', '65c9ff', laughing),
  'i3-m': portrait('lilac', 'theCaesarAndSidePart', 'collarAndSweater', '5199e4'),
  'i4-m': portrait('sand', 'shaggy', 'shirtCrewNeck', 'ff5c5c', laughing),
  'i1-f': portrait('sky', 'straight01', 'blazerAndSweater', '3c4f5c'),
  'i2-f': portrait('rose', 'bob', 'shirtScoopNeck', 'ff488e', laughing),
  'i3-f': portrait('aqua', 'bun', 'collarAndSweater', '5199e4'),
  'i4-f': portrait('mist', 'miaWallace', 'overall', '25557c', laughing),

  e1: emoji('peach', 'panda'),
  e2: emoji('mint', 'fox'),
  e3: emoji('sky', 'cat-face'),
  e4: emoji('aqua', 'dog-face'),
  e5: emoji('rose', 'koala'),
  e6: emoji('lilac', 'owl'),
  e7: emoji('sand', 'whale'),
  e8: emoji('mist', 'tiger-face'),
};

/** Where each kind of drawing stands on its ground, in parts of the picture: the head in the middle of a circle. */
const PLACES = {
  openPeeps: { x: 0.04, y: 0.1, size: 0.92 },
  notionists: { x: -0.1, y: 0.02, size: 1.2 },
  avataaars: { x: 0, y: 0.04, size: 1 },
  person: { x: 0.08, y: 0.12, size: 0.88 },
  animal: { x: 0.14, y: 0.14, size: 0.72 },
};

const { createAvatar } = await import('@dicebear/core');
const collection = await import('@dicebear/collection');
/**
 * Resolving by package name finds the icons wherever node finds the package; the file is then read
 * as plain JSON.
 */
const emojis = JSON.parse(
  readFileSync(createRequire(import.meta.url).resolve('@iconify-json/fluent-emoji/icons.json'), 'utf8'),
);

/**
 * Gives the picture as SVG text for either source. The fixed seed makes options that an entry
 * leaves open come out the same on each run.
 */
function drawing(style, detail) {
  if (style !== 'emoji') return createAvatar(collection[style], { seed: 'corvel', ...detail }).toString();
  // An icon states its width or height only where it differs from the set's, so the set's values
  // fill in.
  const { body, width = emojis.width, height = emojis.height } = emojis.icons[detail];
  return `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" viewBox="0 0 ${width} ${height}">${body}</svg>`;
}

const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] });
const page = await browser.newPage();
mkdirSync(target, { recursive: true });
for (const [id, [ground, style, detail]] of Object.entries(PICTURES)) {
  // "emoji" has no entry in PLACES, so the icon's name decides: "woman-cook-light" is placed as a
  // person, "panda" as an animal.
  const place = PLACES[style] ?? (/^(wo)?man-/.test(detail) ? PLACES.person : PLACES.animal);
  // The function runs inside the browser page and sees none of this script's variables. What it
  // needs goes in as the second argument, and the picture comes back as text, since only
  // serializable values cross over.
  const picture = await page.evaluate(
    async ({ svg, colours, place, size }) => {
      const image = new Image();
      // Encoding is needed because a bare "#", as in a colour, would end the data URL there.
      image.src = `data:image/svg+xml;utf8,${encodeURIComponent(svg)}`;
      // Drawing before the image is decoded could leave the ground empty.
      await image.decode();
      const canvas = Object.assign(document.createElement('canvas'), { width: size, height: size });
      const context = canvas.getContext('2d');
      const gradient = context.createLinearGradient(0, 0, size, size);
      // The index serves as the position, 0 for the first colour and 1 for the second. A ground
      // with a third colour would ask for position 2, which the canvas rejects.
      for (const [at, colour] of colours.entries()) gradient.addColorStop(at, colour);
      context.fillStyle = gradient;
      context.fillRect(0, 0, size, size);
      // The parts are scaled to pixels: openPeeps starts at 10.24 and 25.6 and is 235.52 wide.
      // notionists starts at -25.6 and is 307.2 wide, so the canvas cuts off what reaches past its
      // edges.
      context.drawImage(image, place.x * size, place.y * size, place.size * size, place.size * size);
      // Drops the "data:image/webp;base64," in front, leaving only the part that is decoded for
      // writing.
      return canvas.toDataURL('image/webp', 0.88).split(',')[1];
    },
    { svg: drawing(style, detail), colours: GROUNDS[ground], place, size: SIZE },
  );
  // Overwrites a picture of the same name.
  writeFileSync(new URL(`${id}.webp`, target), Buffer.from(picture, 'base64'));
}
await browser.close();
