// Takes the outlines of the page's glyphs from an icon package into src/page/kit/icons/outlines.ts. Run it only after
// changing the table; nothing else needs the package, so fetch it just for the run:
//   npm install --no-save @iconify-json/solar@1.2.15
//   node scripts/icon-outlines.mjs
// What a glyph does with its outline, and the glyphs drawn by hand, stand in src/page/kit/icons/index.tsx.
import { readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';

const OUTLINES = {
  bell: 'bell-bing-bold-duotone',
  cardStick: 'flash-drive-bold-duotone',
  shield: 'shield-minimalistic-bold',
  shieldCheck: 'shield-check-bold',
  clipboardClock: 'clipboard-clock-bold-duotone',
  briefcase: 'case-bold-duotone',
  gear: 'settings-bold-duotone',
  circleExclamation: 'danger-circle-bold',
  circleCheck: 'check-circle-bold',
  triangleExclamation: 'danger-triangle-bold',
  hexagonExclamation: 'danger-bold',
  padlockDots: 'lock-password-bold-duotone',
  laptop: 'laptop-minimalistic-bold-duotone',
  database: 'database-bold-duotone',
  drive: 'ssd-square-bold-duotone',
  person: 'user-rounded-bold-duotone',
  textLines: 'document-text-bold-duotone',
  pencil: 'pen-2-bold-duotone',
  folderArrow: 'move-to-folder-bold-duotone',
  folderPlus: 'add-folder-bold-duotone',
  wasteBin: 'trash-bin-trash-bold-duotone',
  pagePadlock: 'file-lock-bold-duotone',
  smile: 'smile-circle-bold-duotone',
  paperPlane: 'plain-2-bold-duotone',
  people: 'users-group-rounded-bold-duotone',
  personCheck: 'user-check-rounded-bold-duotone',
  paneOpen: 'panel-right-open-outline',
  paneClose: 'panel-right-close-outline',
};

const { icons, aliases = {} } = JSON.parse(
  readFileSync(createRequire(import.meta.url).resolve('@iconify-json/solar/icons.json'), 'utf8'),
);

/** A hundredth of the 24-unit box is finer than any screen shows. */
const rounded = (path) =>
  path.replace(/\d*\.\d+/g, (number, at) => {
    const follows = /\d/.test(path[at - 1] ?? '') ? ' ' : '';
    return follows + Number(Number(number).toFixed(2));
  });

/** The path of a path, circle or ellipse element. */
function pathOf(tag) {
  const value = (name) => new RegExp(` ${name}="([^"]+)"`).exec(tag)?.[1];
  if (tag.startsWith('<path')) return rounded(value('d'));
  if (!/^<(circle|ellipse)/.test(tag)) throw new Error(`No outline can be taken from ${tag}`);
  const [cx, cy, rx, ry] = ['cx', 'cy', 'rx', 'ry'].map((name) => Number(value(name) ?? value('r')));
  return `M${cx - rx} ${cy}a${rx} ${ry} 0 1 0 ${2 * rx} 0a${rx} ${ry} 0 1 0 ${-2 * rx} 0Z`;
}

/** The package's drawing as its two layers: paths at reduced opacity, alone or in a group, are the faded one. */
function layers(name) {
  const icon = icons[name] ?? icons[aliases[name]?.parent];
  if (!icon) throw new Error(`The icon package has no ${name}`);
  const faded = [];
  const full = [];
  let groupFaded = false;
  for (const [tag] of icon.body.matchAll(/<[^>]+>/g)) {
    if (tag.startsWith('<g')) groupFaded = tag.includes(' opacity=');
    else if (tag === '</g>') groupFaded = false;
    else if (!tag.startsWith('</'))
      (groupFaded || tag.includes(' opacity=') ? faded : full).push(pathOf(tag));
  }
  return { faded, full };
}

const entries = Object.entries(OUTLINES).map(([key, name]) => {
  const { faded, full } = layers(name);
  const list = (paths) => `[${paths.map((path) => `\n      '${path}',`).join('')}\n    ]`;
  return `  ${key}: {\n    faded: ${faded.length ? list(faded) : '[]'},\n    full: ${list(full)},\n  },\n`;
});
const target = new URL('../src/page/kit/icons/outlines.ts', import.meta.url);
writeFileSync(
  target,
  `// Written by scripts/icon-outlines.mjs from Solar Icons by 480 Design (CC BY 4.0), cut in two layers and rounded.

/** The paths of a drawing in a 24-unit box: its secondary layer and its primary one. */
export interface Outline {
  faded: readonly string[];
  full: readonly string[];
}

export const outlines = {
${entries.join('')}} as const satisfies Record<string, Outline>;
`,
);
