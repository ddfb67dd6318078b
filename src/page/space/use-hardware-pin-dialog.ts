import type { SpaceStatus } from '#shared/space';
import type { PinPurpose } from '../kit';
import { useCardStatus } from './use-card-status';
import { type PinGate, usePinGate } from './use-pin-gate';

/** The states in which a PIN dialog has something to say. */
const ASKING: readonly SpaceStatus['kind'][] = ['pin-required', 'pin-locked', 'unknown'];

/** The card's PIN dialog where the card or its drive is looked at. It goes by itself once the PIN isn't needed any more. */
export function useHardwarePinDialog({
  purpose = 'view-hardware',
  onVerified,
}: {
  purpose?: PinPurpose;
  onVerified?: () => void;
} = {}): PinGate {
  const { kind } = useCardStatus();
  return usePinGate({
    purpose,
    verify: (pin) => cvlClient.space.verifyPin({ pin }),
    isNeeded: ASKING.includes(kind),
    onVerified,
  });
}
