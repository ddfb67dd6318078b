import { useCallback, useEffect, useRef } from 'react';

/** To be asked after every wait: an answer that finds its page gone must not lead the user anywhere. */
export function useIsOpen(): () => boolean {
  const open = useRef(true);
  useEffect(() => {
    open.current = true;
    return () => {
      open.current = false;
    };
  }, []);
  return useCallback(() => open.current, []);
}
