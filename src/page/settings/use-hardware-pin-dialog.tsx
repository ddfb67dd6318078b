import { type ReactNode, useEffect } from 'react';
import type { SpaceStatus } from '#shared/space';
import { type PinPurpose, PinVerifyDialog, usePinDialog } from '../kit';

/** The states in which a PIN dialog has something to say. */
const ASKING: readonly SpaceStatus['kind'][] = ['pin-required', 'pin-locked', 'unknown'];

/** The card's PIN dialog where the card or its drive is looked at. It goes by itself once the PIN isn't needed any more. */
export function useHardwarePinDialog(
  { kind }: SpaceStatus,
  { purpose = 'view-hardware', onVerified }: { purpose?: PinPurpose; onVerified?: () => void } = {},
): { openPin: () => void; pinDialog: ReactNode } {
  const { show, hide, open, dialog } = usePinDialog({
    verify: (pin) => cvlClient.space.verifyPin({ pin }),
    recheck: () => cvlClient.space.checkSession(),
    onSettled: ({ ok }) => ok && onVerified?.(),
  });
  useEffect(() => {
    if (open && !ASKING.includes(kind)) hide();
  }, [open, kind, hide]);
  return { openPin: show, pinDialog: <PinVerifyDialog {...dialog} purpose={purpose} /> };
}
