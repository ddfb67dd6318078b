import { type RefObject, useEffect, useRef } from 'react';

/**
 * A button that is disabled while its request runs drops the focus. Gives it back once the request has ended, unless
 * the focus has found another place by then.
 */
export function useKeptFocus(busy: boolean): RefObject<HTMLButtonElement | null> {
  const button = useRef<HTMLButtonElement>(null);
  const wasBusy = useRef(busy);
  useEffect(() => {
    if (wasBusy.current && !busy && document.activeElement === document.body) button.current?.focus();
    wasBusy.current = busy;
  }, [busy]);
  return button;
}
