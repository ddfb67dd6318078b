import type { AddressInfo } from 'node:net';
import type { FastifyInstance } from 'fastify';
import { endpoints } from './endpoints';
import { serve } from './frame/http';
import type { Traffic } from './frame/traffic';
import { createWorld, type World, type WorldOptions } from './world';

export interface ServiceOptions extends WorldOptions {
  /** 0 for any free one. */
  port: number;
  /** For tests: sees every request. */
  traffic?: Traffic;
  /** Adds what isn't an endpoint, before the service starts. */
  prepare?(app: FastifyInstance): void;
}

export interface Service {
  readonly port: number;
  readonly world: World;
  /** Ends every connection at once. */
  close(): Promise<void>;
}

export async function startService({ port, traffic, prepare, ...options }: ServiceOptions): Promise<Service> {
  const world = createWorld(options);
  const app = serve(endpoints(world), world, traffic);
  const endPush = world.push.serve(app.server);
  prepare?.(app);
  // The port first: whoever holds it is the one who may write the folder.
  await app.listen({ port, host: '127.0.0.1' });
  world.store.open();
  return {
    port: (app.server.address() as AddressInfo).port,
    world,
    close: async () => {
      endPush();
      await app.close();
      world.store.close();
    },
  };
}
