import type { DesktopPower } from '@corvel/desktop';
import { log } from '@corvel/log';
import type { MountedSpace } from '../space/client-space';

export interface PowerDeps {
  power: DesktopPower;
  space: MountedSpace;
  spaceHost: {
    /** Drops the PIN verification, so that it is asked for after waking. */
    onSuspend(): void;
  };
  /** Setup holds a PIN and a login of its own, with which it would open the drive after waking. */
  resetActivation: () => void;
  /** Reads card presence again. */
  resyncCard: () => void;
}

/** Closes the encrypted space when the computer goes to sleep, and what is left of it after waking. */
export function watchPower({ power, space, spaceHost, resetActivation, resyncCard }: PowerDeps): void {
  /** Not awaited: sleep doesn't wait. */
  const closeSpace = () => void space.close().catch(() => undefined);
  power.onSuspend(() => {
    const drive = space.drive();
    log.info(`[power] going to sleep · ${drive === null ? 'no space open' : `space open on ${drive}:`}`);
    if (drive !== null) closeSpace();
    spaceHost.onSuspend();
    resetActivation();
  });
  power.onResume(() => {
    log.info('[power] awake again');
    // Also with nothing recorded as mounted: a drive may have outlived its closing.
    closeSpace();
    resyncCard();
  });
}
