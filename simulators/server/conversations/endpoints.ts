/*
 * Joins the endpoints for contacts, messages and profiles into one list, all working on the same
 * world.
 */
import type { Endpoint } from '../frame/endpoint';
import type { World } from '../world';
import { contactEndpoints } from './contact-endpoints';
import { messageEndpoints } from './message-endpoints';
import { profileEndpoints } from './profile-endpoints';

export function conversationEndpoints(world: World): Endpoint[] {
  return [...contactEndpoints(world), ...messageEndpoints(world), ...profileEndpoints(world)];
}
