import type { SpaceStatus } from '#shared/space';
import type { PinPurpose } from '../kit';
import { type PinGate, usePinGate } from './use-pin-gate';

/** The states in which a PIN dialog has something to say. */
const ASKING: readonly SpaceStatus['kind'][] = ['pin-required', 'pin-locked', 'unknown'];

/** The card's PIN dialog where the card or its drive is looked at. It goes by itself once the PIN isn't needed any more. */
export function useHardwarePinDialog(
  { kind }: SpaceStatus,
  { purpose = 'view-hardware', onVerified }: { purpose?: PinPurpose; onVerified?: () => void } = {},
): PinGate {
  return usePinGate({
    purpose,
    verify: (pin) => cvlClient.space.verifyPin({ pin }),
    isNeeded: ASKING.includes(kind),
    onVerified,
  });
}
