import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { useEffect } from 'react';
import { setNewPinDue } from '../kit';
import { useCardIndicator } from '../shell/card-indicator';

/** Keeps `useNewPinDue` true to what the card's status tells, also after a restart. */
export function useNewPinWatcher(): void {
  // It has had its PIN, be it in setup.
  const hadPin = useCardIndicator().role === 'ready';
  useEffect(() => {
    if (hadPin) setNewPinDue(false);
  }, [hadPin]);

  const isDue = useAtomSelector(
    useRuntime().atoms.get('space.status'),
    (status) => status.kind === 'pin-required' && status.newPinDue === true,
  );
  useEffect(() => {
    if (!isDue) return;
    setNewPinDue(true);
    return () => setNewPinDue(false);
  }, [isDue]);
}
