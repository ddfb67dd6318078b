import { lookup } from '@corvel/i18n';
import type { ReactNode } from 'react';
import { openActivationWizard, requestSettingsItem, StatusCard } from '../kit';
import { useNavigate } from '../navigation/nav-intent';
import { cardStatusView } from '../settings/card-status-view';
import { drawerActionOf, useCardIndicator } from '../shell/card-indicator';
import { isNewPinDue, useCardStatus } from './use-card-status';

export interface CardWay {
  label: string;
  onClick: () => void;
}

/** Where that is done which the card needs first; null where nothing is needed, or it is done on the spot. */
export function useCardWay(): CardWay | null {
  const action = drawerActionOf(useCardIndicator());
  const navigate = useNavigate();
  const toSettings = (item: string) => () => {
    requestSettingsItem(item);
    void navigate('settings');
  };
  switch (action?.kind) {
    case 'activate':
      return { label: lookup(action.label), onClick: openActivationWizard };
    case 'set-pin':
      return { label: lookup(action.label), onClick: toSettings('pin') };
    case 'recovery':
      return { label: lookup(action.label), onClick: toSettings('loss') };
    default:
      return null;
  }
}

interface CardNeedProps {
  /** Of the panel, where that doesn't always tell of the card. */
  state?: string;
  icon: ReactNode;
  children: ReactNode;
}

/** Around a module's panel, which gives way to what the card needs first. */
export function CardNeed({ state, icon, children }: CardNeedProps) {
  const card = useCardStatus();
  const way = useCardWay();
  if (!way || (state && !state.startsWith(card.kind))) return children;
  const { title, desc, tone } = cardStatusView(card);
  return (
    <StatusCard
      state={isNewPinDue(card) ? 'new-pin' : card.kind}
      tone={tone}
      icon={icon}
      title={lookup(title)}
      description={desc ? lookup(desc) : undefined}
      action={way}
    />
  );
}
