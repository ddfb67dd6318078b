/*
 * Builds the coordination on the client's event bus, with the bus id as runtime id and both epoch
 * and channel generation fixed at 1.
 */
import type { ClientContext } from '../context';
import { OverlayCoordination } from './overlay-coordination';

export function createOverlays({ events }: Pick<ClientContext, 'events'>): OverlayCoordination {
  return new OverlayCoordination({
    publish: (topic, payload, options) => events.publish(topic, payload, options),
    runtimeId: events.busId,
    authorityEpoch: 1,
    channelGeneration: 1,
  });
}
