import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { InstanceLock } from '@corvel/desktop/chromium/instance-lock';
import type { FastifyInstance } from 'fastify';
import { endpoints } from './endpoints';
import { serve } from './frame/http';
import type { Traffic } from './frame/traffic';
import { FolderInUse } from './why-not-started';
import { createWorld, type World, type WorldOptions } from './world';

/** One that nobody uses any more ends within this time. */
const FOLDER_PATIENCE_MS = 10_000;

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
  prepare?.(app);
  // The port first: of two starts at once, one ends here and leaves everything to the other.
  await app.listen({ port, host: '127.0.0.1' });
  const lock = await lockFolder(options.folder);
  world.store.open();
  // Before, no session is known, and whoever is refused for that never comes back.
  const endPush = world.push.serve(app.server);
  return {
    port: (app.server.address() as AddressInfo).port,
    world,
    close: async () => {
      endPush();
      await app.close();
      world.store.close();
      lock.release();
    },
  };
}

/** Any port can be started with any folder, but only one service may write it. */
async function lockFolder(folder: string): Promise<InstanceLock> {
  const lock = new InstanceLock(() => undefined);
  const latest = performance.now() + FOLDER_PATIENCE_MS;
  // On a full disk, say, none can be made, and so nobody holds one. What else is wrong there shows when the store opens.
  while (!(await lock.take(join(folder, 'lock'), []).catch(() => true))) {
    if (performance.now() > latest) throw new FolderInUse();
    await pause(500);
  }
  return lock;
}
