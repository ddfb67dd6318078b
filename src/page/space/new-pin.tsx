import { lookup } from '@corvel/i18n';
import type { ReactNode } from 'react';
import { requestSettingsItem, StatusCard } from '../kit';
import { useNavigate } from '../navigation/nav-intent';
import { useNewPinDue } from './use-card-status';

/** The way to the form for the new PIN, from wherever the old one would be asked for. */
export function useWayToNewPin(): () => void {
  const navigate = useNavigate();
  return () => {
    requestSettingsItem('pin');
    void navigate('settings');
  };
}

/** Around a module's panel. One that asks for the PIN gives way while the card waits for a new one. */
export function PinRequest({
  asks,
  icon,
  children,
}: {
  asks: boolean;
  icon: ReactNode;
  children: ReactNode;
}) {
  const newPinDue = useNewPinDue();
  const setNewPin = useWayToNewPin();
  if (!asks || !newPinDue) return children;
  return (
    <StatusCard
      state="new-pin"
      tone="warning"
      icon={icon}
      title={lookup('settings.rpin.forced.title')}
      description={lookup('settings.rpin.forced.body')}
      action={{ label: lookup('settings.rpin.forced.title'), onClick: setNewPin }}
    />
  );
}
