import { type RefObject, useEffect } from 'react';
import { focusableIn } from '../kit/layers/focusable';
import { reveal } from '../lib/reveal';
import { isFocusLost } from '../lib/use-arrival';

const PAGE_BODY = '.cvl-page__body';

/** To the first control of the item that the pane shows. */
export function focusPane(pane: HTMLElement): void {
  focusInside(pane.querySelector<HTMLElement>(PAGE_BODY) ?? pane);
}

function focusInside(region: HTMLElement): void {
  const first = focusableIn(region)[0];
  if (!first) region.tabIndex = -1;
  (first ?? region).focus();
}

/**
 * Whoever comes by a button elsewhere goes on at the item that it named. Most buttons here, too, vanish with the step
 * that they begin. The focus then goes to the first control of the same section, or of the item: so whatever stands
 * first in a step must be safe to press.
 */
export function usePaneFocus(ref: RefObject<HTMLElement | null>, item?: string): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: another item is another arrival
  useEffect(() => {
    if (isFocusLost()) focusPane(ref.current!);
  }, [ref, item]);

  useEffect(() => {
    const pane = ref.current!;
    let last: { control: Element; section: HTMLElement | null } | null = null;
    const remember = ({ target }: FocusEvent) => {
      last = { control: target as Element, section: (target as Element).closest('section') };
    };
    const observer = new MutationObserver(() => {
      if (last === null || last.control.isConnected) return;
      const { section } = last;
      last = null;
      if (document.activeElement !== document.body) return;
      if (section === null || !pane.contains(section)) return focusPane(pane);
      // The whole step, with its warning and its buttons, as far as it fits.
      reveal(section);
      focusInside(section);
    });
    pane.addEventListener('focusin', remember);
    observer.observe(pane, { childList: true, subtree: true });
    return () => {
      pane.removeEventListener('focusin', remember);
      observer.disconnect();
    };
  }, [ref]);
}
