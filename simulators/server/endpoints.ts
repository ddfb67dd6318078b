import { accountEndpoints } from './account/endpoints';
import type { Endpoint } from './frame/endpoint';
import { keyEndpoints } from './keys/endpoints';
import type { World } from './world';

/** Everything that the service answers, one line for each area. */
export function endpoints(world: World): Endpoint[] {
  return [...accountEndpoints(world), ...keyEndpoints(world)];
}
