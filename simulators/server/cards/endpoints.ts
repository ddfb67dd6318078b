/*
 * Builds the endpoints of each card workflow from the same `World` and joins them into one flat
 * list. A new workflow needs its function added to the array to be served with the others.
 */
import type { Endpoint } from '../frame/endpoint';
import type { World } from '../world';
import { activationEndpoints } from './activation-endpoints';
import { bindingEndpoints } from './binding-endpoints';
import { computerEndpoints } from './computer-endpoints';
import { lossEndpoints } from './loss-endpoints';
import { pinResetEndpoints } from './pin-reset-endpoints';

/** A card's life, from its binding to an account on. */
export function cardEndpoints(world: World): Endpoint[] {
  const workflows = [
    bindingEndpoints,
    activationEndpoints,
    computerEndpoints,
    lossEndpoints,
    pinResetEndpoints,
  ];
  return workflows.flatMap((endpointsOf) => endpointsOf(world));
}
