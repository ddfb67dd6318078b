import { useEffect, useRef, useState } from 'react';
import { useIsOpen } from './use-is-open';

type Pick = { state: 'picked'; token: string } | { state: 'cancelled' | 'failed' };

export interface HeldToken {
  /** False once the page has gone: what answers after that is dropped. */
  isOpen: () => boolean;
  /** Gives the last token back, asks, and holds the new one. Null when the page has gone meanwhile. */
  pick: <Answer extends Pick>(ask: () => Promise<Answer>) => Promise<Answer | null>;
  holds: (token: string) => boolean;
  release: () => void;
  /** For a token that the main process has taken back itself, or that a job goes on with. */
  forget: () => void;
}

/** The one token for a picked path that a page holds. It is given back when the page goes. */
export function useHeldToken(giveBack: (params: { token: string }) => Promise<void>): HeldToken {
  const isOpen = useIsOpen();
  const token = useRef<string | null>(null);
  const [held] = useState((): HeldToken => {
    function release() {
      if (token.current !== null) giveBack({ token: token.current }).catch(() => undefined);
      token.current = null;
    }
    return {
      isOpen,
      release,
      async pick(ask) {
        release();
        const answer = await ask();
        const result: Pick = answer;
        if (result.state === 'picked') token.current = result.token;
        if (isOpen()) return answer;
        release();
        return null;
      },
      holds: (asked) => token.current === asked,
      forget() {
        token.current = null;
      },
    };
  });
  useEffect(() => held.release, [held]);
  return held;
}
