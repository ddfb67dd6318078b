import { useState } from 'react';
import type { SpacePinResult } from '#shared/space';
import { Button, PinVerifyDialog, usePinDialog } from '../../kit';
import type { Section } from '../section';
import { Show } from '../show';

/** Stands for the card: what it says to each PIN. */
const ANSWERS: Record<string, SpacePinResult> = {
  '11111111': { ok: false, reason: 'wrong' },
  '22222222': { ok: false, reason: 'wrong', remaining: 2 },
  '33333333': { ok: false, reason: 'locked' },
  '44444444': { ok: false, reason: 'unknown' },
};

function PinSection() {
  const [verified, setVerified] = useState(0);
  const pin = usePinDialog({
    // The wait of 300 ms leaves time to see the dialog while it is checking.
    verify: async (value) => {
      await new Promise((resolve) => setTimeout(resolve, 300));
      // Only the listed PINs fail: '22222222' is wrong with two tries left, while '12345678' isn't
      // in the table and so is accepted.
      return ANSWERS[value] ?? { ok: true };
    },
    recheck: async () => ({ verified: false }),
    // Adds to the latest count and not to the one this render saw, so a callback kept from an
    // earlier render still counts right.
    onSettled: () => setVerified((times) => times + 1),
  });
  return (
    <Show name="11111111 wrong, 22222222 two tries left, 33333333 locked, 44444444 unsettled, others right">
      <Button variant="filled" data-testid="ask-pin" onClick={pin.show}>
        验证PIN
      </Button>
      <span data-testid="pin-verified">已验证 {verified} 次</span>
      <PinVerifyDialog purpose="open-space" {...pin.dialog} />
    </Show>
  );
}

export const section: Section = { title: 'Card PIN', Content: PinSection };
