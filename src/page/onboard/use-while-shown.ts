import { useCallback } from 'react';
import { useIsOpen } from '../lib/use-is-open';

/**
 * Passes an answer on only while the page that asked is shown. After that the wait never ends, so nothing behind its
 * `await` can lead the user away from wherever they are by then.
 */
export function useWhileShown(): <Answer>(asked: Promise<Answer>) => Promise<Answer> {
  const isOpen = useIsOpen();
  return useCallback(
    (asked) => new Promise((resolve, reject) => asked.then((answer) => isOpen() && resolve(answer), reject)),
    [isOpen],
  );
}
