import { lookup, type TextKey } from '@corvel/i18n';
import { useEffect, useState } from 'react';

const PATIENCE_MS = 5000;

/** Stands beside work for as long as that goes on: after some seconds it says why it can take longer. */
export function LongWait({ text }: { text: TextKey }) {
  const [isLong, setIsLong] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setIsLong(true), PATIENCE_MS);
    return () => clearTimeout(timer);
  }, []);
  return (
    isLong && (
      <p className="cvl-long-wait" data-testid="long-wait">
        {lookup(text)}
      </p>
    )
  );
}
