import { useEffect } from 'react';
import { setNewPinDue } from '../kit';
import { useCardIndicator } from '../shell/card-indicator';
import { useCardStatus } from './use-card-status';

/** Keeps `useNewPinDue` true to what the card's status tells, also after a restart. */
export function useNewPinWatcher(): void {
  // It has had its PIN, be it in setup.
  const hadPin = useCardIndicator().role === 'ready';
  useEffect(() => {
    if (hadPin) setNewPinDue(false);
  }, [hadPin]);

  const card = useCardStatus();
  const isDue = card.kind === 'pin-required' && card.newPinDue === true;
  useEffect(() => {
    if (!isDue) return;
    setNewPinDue(true);
    return () => setNewPinDue(false);
  }, [isDue]);
}
