import { type ReactNode, useEffect, useRef, useState } from 'react';

/** `exiting` is the time in which something already closed may still be seen leaving. */
export type Presence = 'open' | 'exiting' | 'gone';

export function usePresence(open: boolean, exitMs: number): Presence {
  const [lingering, setLingering] = useState(open);
  if (open && !lingering) setLingering(true);

  useEffect(() => {
    if (open || !lingering) return;
    const timer = setTimeout(() => setLingering(false), exitMs);
    return () => clearTimeout(timer);
  }, [open, lingering, exitMs]);

  if (open) return 'open';
  return lingering ? 'exiting' : 'gone';
}

/** The content, and while it leaves, the last one: whoever closes something often empties it in the same moment. */
export function useLastContent(presence: Presence, content: ReactNode): ReactNode {
  const last = useRef<ReactNode>(null);
  if (presence !== 'exiting') last.current = presence === 'open' ? content : null;
  return last.current;
}
