/** What can't be proved is "unknown", and counts against entry. */
export type TriState = 'true' | 'false' | 'unknown';

export type Quantifier = 'exists' | 'all' | 'exactly-one';

export function triState(value: boolean): TriState {
  return value ? 'true' : 'false';
}

export function not(value: TriState): TriState {
  // Negating a missing proof proves nothing, so "unknown" stays.
  if (value === 'unknown') return value;
  return triState(value === 'false');
}

export function all(values: readonly TriState[]): TriState {
  // One "false" settles it, even beside an "unknown". An empty list gives "true".
  if (values.includes('false')) return 'false';
  return values.includes('unknown') ? 'unknown' : 'true';
}

export function any(values: readonly TriState[]): TriState {
  // One "true" outweighs "unknown"; an empty list gives "false".
  if (values.includes('true')) return 'true';
  return values.includes('unknown') ? 'unknown' : 'false';
}

export function applyQuantifier<Item>(
  quantifier: Quantifier,
  items: readonly Item[],
  passes: (item: Item) => boolean,
): TriState {
  const passing = items.filter(passes).length;
  switch (quantifier) {
    case 'exactly-one':
      // None or several matches are "unknown", never "false", so negating the answer can't open
      // anything.
      return passing === 1 ? 'true' : 'unknown';
    case 'all':
      // No items prove nothing.
      return items.length === 0 ? 'unknown' : triState(passing === items.length);
    case 'exists':
      return triState(passing > 0);
    default:
      return 'unknown';
  }
}
