const FORMAT_ALIASES = new Map([
  ['jpeg', 'jpg'],
  ['tiff', 'tif'],
  ['htm', 'html'],
  ['markdown', 'md'],
  ['yml', 'yaml'],
]);

/** Whether a file with the one extension may replace the content of an asset with the other. */
export function sameFormat(a: string, b: string): boolean {
  return formatOf(a) === formatOf(b);
}

function formatOf(ext: string): string {
  const lower = ext.toLowerCase();
  return FORMAT_ALIASES.get(lower) ?? lower;
}
