import { fieldOf, strOf } from '../fields';
import type { SpaceCapacityService } from '../space/capacity-service';
import type { SpaceHost } from '../space/space-host';
import type { Handlers } from './frame';

interface SpaceHosts {
  host: SpaceHost;
  capacity: Pick<SpaceCapacityService, 'info' | 'submit' | 'isUnderMaintenance'>;
}

export function spaceHandlers({ host, capacity }: SpaceHosts): Handlers<'space'> {
  return {
    'space.status': () => host.status(),
    'space.recheckConnection': () => host.recheckConnection(),
    'space.recheckStatus': () => host.recheckStatus(),
    'space.verifyPin': (params) => host.verifyPin(strOf(params, 'pin')),
    'space.checkSession': () => host.checkSession(),
    'space.open': (params) =>
      capacity.isUnderMaintenance()
        ? { needsPin: false, status: host.status() }
        : host.open({ explorer: fieldOf(params, 'explorer') !== false }),
    'space.capacity': () => capacity.info(),
    'space.growCapacity': (params) => {
      const target = fieldOf(params, 'targetGiB');
      const isNumeric = typeof target === 'number' || typeof target === 'string';
      return capacity.submit({ targetGiB: isNumeric ? Number(target) : Number.NaN });
    },
  };
}
