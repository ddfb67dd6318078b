import { useEffect, useRef, useState } from 'react';
import { openDataRecovery } from '../kit';

/**
 * The check of its data is what lets a replacement card read the earlier one's vault and conversations. Whoever didn't
 * get that far is led to it, once after a sign-in. Where only its end is missing, without which the service takes no
 * further application, that waits for the drive: one that the card can't open would fail the check each time.
 */
export function useWayToDataCheck(signedIn: boolean, isSetUp: boolean, driveOpen: boolean): void {
  const looked = useRef(false);
  const [lacksEnd, setLacksEnd] = useState(false);
  useEffect(() => {
    if (!signedIn) {
      looked.current = false;
      setLacksEnd(false);
    }
    if (!signedIn || !isSetUp || looked.current) return;
    looked.current = true;
    cvlClient.recovery.entry().then(
      (entry) => {
        if (entry.state !== 'verify') return;
        if (entry.materials === 'pending') openDataRecovery();
        // Also whoever leaves it, to have a forgotten PIN reset, say, comes back to it with the drive.
        setLacksEnd(true);
      },
      () => undefined,
    );
  }, [signedIn, isSetUp]);
  useEffect(() => {
    if (!lacksEnd || !driveOpen) return;
    setLacksEnd(false);
    openDataRecovery();
  }, [lacksEnd, driveOpen]);
}
