/**
 * The keyboard rule of every list that one can walk through: the arrows along its direction go round at the ends,
 * Home and End go to them. From no entry at all, forwards starts at the first and backwards at the last.
 */
export function listKeyTarget(
  key: string,
  direction: 'vertical' | 'horizontal',
  current: number,
  count: number,
): number | null {
  if (count === 0) return null;
  const [back, forth] =
    direction === 'vertical' ? ['ArrowUp', 'ArrowDown'] : (['ArrowLeft', 'ArrowRight'] as const);
  switch (key) {
    case forth:
      return (current + 1) % count;
    case back:
      return current <= 0 ? count - 1 : current - 1;
    case 'Home':
      return 0;
    case 'End':
      return count - 1;
    default:
      return null;
  }
}

const PAGE_ROWS = 10;

/** How many rows a key moves in a long table, which stops at its ends. */
export const ROW_KEY_STEPS: Readonly<Record<string, number>> = {
  ArrowUp: -1,
  ArrowDown: 1,
  PageUp: -PAGE_ROWS,
  PageDown: PAGE_ROWS,
  Home: -Infinity,
  End: Infinity,
};
