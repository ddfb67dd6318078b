/** By code unit, for ids and ISO times: the same order in every language. */
export function compareTexts(a: string, b: string): number {
  return a < b ? -1 : Number(a > b);
}
