/** In UTF-16 units; longer only where a character would be cut. */
const PIECE_LENGTH = 100;
/** Longer than a piece. At blanks, and between Chinese characters, the browser shapes no further anyway. */
const ENDLESS_WORD = /(?:^|[\s\u2e80-\u9fff])[^\s\u2e80-\u9fff]{100}/;
const characters = new Intl.Segmenter();

/**
 * Somebody's text that may hold an endless word. In a run of joined or kerned letters the browser shapes all that
 * follows anew for each line, up to the end of the element: in one element, 5,000 letters would take it seconds. The
 * pieces join, break and are copied like one text. Any other text stays whole: a large file would take 20,000 pieces.
 */
export function LongText({ children: text }: { children: string }) {
  if (!ENDLESS_WORD.test(text)) return text;
  const segments = characters.segment(text);
  const pieces = [];
  for (let from = 0, to: number; from < text.length; from = to) {
    const last = segments.containing(from + PIECE_LENGTH - 1);
    to = last ? last.index + last.segment.length : text.length;
    pieces.push(<span key={from}>{text.slice(from, to)}</span>);
  }
  return pieces;
}
