/*
 * Hands the page's space requests to the space host and the capacity service. While the space is
 * under maintenance, a request to open starts nothing and returns the present status without
 * asking for a PIN. The explorer option counts as on unless it is exactly false.
 */
import { fieldOf, strOf } from '../fields';
import type { SpaceCapacityService } from '../space/capacity-service';
import type { WiredSpace } from '../space/wiring';
import type { Handlers } from './frame';

interface SpaceHosts {
  space: Pick<WiredSpace, 'host' | 'isUnderMaintenance'>;
  capacity: Pick<SpaceCapacityService, 'info' | 'submit'>;
}

export function spaceHandlers({ space, capacity }: SpaceHosts): Handlers<'space'> {
  const { host } = space;
  return {
    'space.status': () => host.status(),
    'space.recheckConnection': () => host.recheckConnection(),
    'space.recheckStatus': () => host.recheckStatus(),
    'space.verifyPin': (params) => host.verifyPin(strOf(params, 'pin')),
    'space.checkSession': () => host.checkSession(),
    'space.open': (params) =>
      space.isUnderMaintenance()
        ? { needsPin: false, status: host.status() }
        : host.open({ explorer: fieldOf(params, 'explorer') !== false }),
    'space.capacity': () => capacity.info(),
    'space.growCapacity': (params) => {
      const target = fieldOf(params, 'targetGiB');
      // Number() would turn null into 0 and true into 1, so other types become NaN here. The text
      // "20" still becomes 20.
      const isNumeric = typeof target === 'number' || typeof target === 'string';
      return capacity.submit({ targetGiB: isNumeric ? Number(target) : Number.NaN });
    },
  };
}
