// For a system that has no emoji of its own; elsewhere its files are never loaded.
import '@infolektuell/noto-color-emoji/index.css';
import interExtended from '@fontsource-variable/inter/files/inter-latin-ext-wght-normal.woff2?url';
import inter from '@fontsource-variable/inter/files/inter-latin-wght-normal.woff2?url';
import interRanges from '@fontsource-variable/inter/unicode.json';
import miSansCss from 'misans/lib/Normal/MiSans-Regular.min.css?raw';

/**
 * Latin letters and figures come from Inter, Chinese from MiSans, whose package cuts each weight into a hundred files
 * that load as their characters appear. Its own style sheets give the weights by MiSans' scale, on which 400 would be
 * drawn nearly bold, so each weight is declared here by the one of Inter that it matches to the eye.
 */
const MISANS_WEIGHTS = { Regular: '400', Demibold: '500', Semibold: '600 900' };

const misansFiles = import.meta.glob<string>(
  '../../../../node_modules/misans/lib/Normal/MiSans-{Regular,Demibold,Semibold}.*.woff2',
  { eager: true, query: '?url', import: 'default' },
);

/** The files with the commonest characters, in which nine tenths of the page's own texts are written. */
const COMMON_CHUNKS = ['115', '116', '117', '118', '119'];

const FIRST_DRAWING_WAITS_MS = 300;
const commonLoads: Promise<unknown>[] = [];

/**
 * The common files begin to load here, while the page is still starting. Meanwhile the system's font is shown, but never
 * for good, however late they come: it may have no Chinese.
 */
function add(family: string, url: string, weight: string, unicodeRange: string, common = false): void {
  const face = new FontFace(family, `url("${url}")`, { weight, unicodeRange, display: 'swap' });
  document.fonts.add(face);
  if (common) commonLoads.push(face.load().catch(() => undefined));
}

add('Inter', inter, '100 900', interRanges.latin, true);
add('Inter', interExtended, '100 900', interRanges['latin-ext']);

const chunkRanges = new Map(
  [...miSansCss.matchAll(/MiSans-Regular\.([\w-]+)\.woff2[^}]*unicode-range:([^;}]+)/g)].map((match) => [
    match[1],
    match[2],
  ]),
);
for (const [path, url] of Object.entries(misansFiles)) {
  const [, name, chunk] = /MiSans-(\w+)\.([\w-]+)\.woff2$/.exec(path) ?? [];
  const range = chunkRanges.get(chunk);
  const weight = MISANS_WEIGHTS[name as keyof typeof MISANS_WEIGHTS];
  if (chunk && range) add('MiSans', url, weight, range, COMMON_CHUNKS.includes(chunk));
}

/** The first drawing waits for this, or it would show boxes without much of their text. */
export const commonFontsReady: Promise<unknown> = Promise.race([
  Promise.all(commonLoads),
  new Promise((resolve) => setTimeout(resolve, FIRST_DRAWING_WAITS_MS)),
]);
