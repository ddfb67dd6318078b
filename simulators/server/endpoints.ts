/*
 * Joins the endpoints of the service's areas into one flat list, each area building its own from
 * the same world.
 */
import { accountEndpoints } from './account/endpoints';
import { cardEndpoints } from './cards/endpoints';
import { cloudEndpoints } from './cloud/endpoints';
import { conversationEndpoints } from './conversations/endpoints';
import type { Endpoint } from './frame/endpoint';
import { keyEndpoints } from './keys/endpoints';
import { recoveryEndpoints } from './recovery/endpoints';
import { updateEndpoints } from './updates/endpoints';
import type { World } from './world';

/** Everything that the service answers, one line for each area. */
export function endpoints(world: World): Endpoint[] {
  // No two areas may describe the same method and path: Fastify refuses to register a route twice.
  return [
    ...accountEndpoints(world),
    ...updateEndpoints(world),
    ...cardEndpoints(world),
    ...keyEndpoints(world),
    ...conversationEndpoints(world),
    ...recoveryEndpoints(world),
    ...cloudEndpoints(world),
  ];
}
