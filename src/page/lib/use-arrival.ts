import { type RefObject, useLayoutEffect, useRef } from 'react';
import { reveal } from './reveal';
import { scrollerOf } from './scroller';

/** What had the focus has gone with the page before, and the user hasn't put it anywhere since. */
export function isFocusLost(): boolean {
  const focused = document.activeElement;
  return focused === null || focused === document.body || focused.hasAttribute('data-arrival');
}

/** Never a button that confirms something: the key that led here may be pressed once more. */
const FIRST_STEPS = 'form input:not([readonly]), .cvl-source-card:enabled, .cvl-status-card__action';

/**
 * For the frame of a page that takes another's place, or changes its whole content with `place`: it starts at its top,
 * and a focus that was lost goes on at the next step, or at the page itself.
 */
export function useArrival(place?: string | null): {
  ref: RefObject<HTMLDivElement | null>;
  tabIndex: -1;
  'data-arrival': '';
} {
  const ref = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another place is another arrival
  useLayoutEffect(() => {
    const page = ref.current;
    if (page === null) return;
    scrollerOf(page)?.scrollTo({ top: 0 });
    if (!isFocusLost()) return;
    const step = page.querySelector<HTMLElement>(FIRST_STEPS);
    (step ?? page).focus({ preventScroll: true });
    reveal(step);
  }, [place]);
  return { ref, tabIndex: -1, 'data-arrival': '' };
}
