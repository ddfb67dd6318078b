import { useEffect, useRef } from 'react';

/** Runs once for a page, also where its effects are run twice: a system dialog must not open a second time. */
export function useEntry(enter: () => unknown): void {
  const entered = useRef(false);
  useEffect(() => {
    if (entered.current) return;
    entered.current = true;
    enter();
  });
}
