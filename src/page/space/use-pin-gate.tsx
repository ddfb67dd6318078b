import { type ReactNode, useEffect } from 'react';
import type { SpacePinResult } from '#shared/space';
import { type PinPurpose, PinVerifyDialog, usePinDialog } from '../kit';
import { useCardWay } from './card-way';
import { useNewPinDue } from './use-card-status';

export interface PinGateOptions {
  purpose: PinPurpose;
  /** The module's own request. */
  verify: (pin: string) => Promise<SpacePinResult>;
  /** An open dialog goes by itself once this is false. */
  isNeeded: boolean;
  onVerified?: () => void;
}

export interface PinGate {
  openPin: () => void;
  pinDialog: ReactNode;
}

/** The card's PIN dialog in front of whatever needs card access. */
export function usePinGate({ purpose, verify, isNeeded, onVerified }: PinGateOptions): PinGate {
  const { show, hide, open, dialog } = usePinDialog({
    verify,
    recheck: () => cvlClient.space.checkSession(),
    onSettled: ({ ok }) => ok && onVerified?.(),
  });
  const newPinDue = useNewPinDue();
  const way = useCardWay();
  // The card has the factory PIN while a new one is due: any that its owner entered would cost a try.
  const mayStay = isNeeded && !newPinDue;
  useEffect(() => {
    if (open && !mayStay) hide();
  }, [open, mayStay, hide]);

  return {
    openPin: newPinDue && way ? way.onClick : show,
    pinDialog: <PinVerifyDialog {...dialog} purpose={purpose} />,
  };
}
