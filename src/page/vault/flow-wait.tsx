import { lookup, type TextKey } from '@corvel/i18n';
import type { ReactNode } from 'react';
import { StatusCard, VaultModuleIcon } from '../kit';

export const VAULT_FIGURE = <VaultModuleIcon size={56} />;

export interface FlowWaitProps {
  title: TextKey;
  description: string;
  icon?: ReactNode;
  children?: ReactNode;
}

/** A step that waits: for a system dialog, for the drive or for the card. */
export function FlowWait({ title, description, icon = VAULT_FIGURE, children }: FlowWaitProps) {
  return (
    <StatusCard state="waiting" busy icon={icon} title={lookup(title)} description={description}>
      {children}
    </StatusCard>
  );
}
