import { useEffectEvent, useLayoutEffect, useRef } from 'react';

/**
 * Runs `opened` when something opens and what it returned when that closes or goes.
 *
 * An effect's own clean-up would come too early for moving the focus: React still puts it back afterwards to where it
 * was before the change, into the thing that has just closed.
 */
export function useOpening(open: boolean, opened: () => () => void): void {
  const close = useRef<(() => void) | null>(null);
  const begin = useEffectEvent(opened);
  const end = useRef(() => {
    close.current?.();
    close.current = null;
  }).current;

  useLayoutEffect(() => {
    if (open) close.current = begin();
    else end();
  }, [open, end]);
  useLayoutEffect(() => end, [end]);
}
