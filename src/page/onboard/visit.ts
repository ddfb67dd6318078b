import { useCallback, useEffect, useRef } from 'react';

/** Does the work once when a page is entered, however often React tries its effects out. */
export function useOnEntry(work: () => unknown): void {
  const begun = useRef(false);
  useEffect(() => {
    if (begun.current) return;
    begun.current = true;
    work();
  });
}

/**
 * Passes an answer on only while the page that asked is shown. After that the wait never ends, so nothing behind its
 * `await` can lead the user away from wherever they are by then.
 */
export function useWhileShown(): <Answer>(asked: Promise<Answer>) => Promise<Answer> {
  const shown = useRef(true);
  useEffect(() => {
    shown.current = true;
    return () => {
      shown.current = false;
    };
  }, []);
  return useCallback(
    (asked) =>
      new Promise((resolve, reject) => asked.then((answer) => shown.current && resolve(answer), reject)),
    [],
  );
}
