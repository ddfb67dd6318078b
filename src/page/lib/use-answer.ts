import { useEffect, useEffectEvent, useState } from 'react';

/** Null while there is none yet; "failed" for a call that was rejected. */
export type Answer<Value> = Value | 'failed' | null;

/**
 * Asks anew whenever `occasion` changes, and keeps the last answer until the next is there; one that comes too late is
 * dropped. While `occasion` is null nothing is asked and nothing is known.
 */
export function useAnswer<Value>(
  occasion: string | number | null,
  ask: () => Promise<Value | 'failed'>,
): Answer<Value> {
  const [answer, setAnswer] = useState<Answer<Value>>(null);
  const askNow = useEffectEvent(ask);
  if (occasion === null && answer !== null) setAnswer(null);

  useEffect(() => {
    if (occasion === null) return;
    let wanted = true;
    askNow()
      .catch(() => 'failed' as const)
      .then((value) => wanted && setAnswer(value));
    return () => {
      wanted = false;
    };
  }, [occasion]);
  return occasion === null ? null : answer;
}
