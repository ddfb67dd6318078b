/*
 * Builds one core and passes it to every group of operations, so they share one card host, one
 * login and one polling timer. Soft-recovery mounts join the volume group only when recovery
 * dependencies are given.
 */
import { createMac } from './computers';
import { AdapterCore, type CardAdapterOptions } from './core';
import { createEnvelope, createGm, createKey } from './keys';
import { createPin, createUnlock } from './pin';
import { createSession } from './session';
import { createSoftRecovery } from './soft-recovery';
import { createVolume } from './volume';

export type CardAdapter = ReturnType<typeof createCardAdapter>;

/** The one object through which the main process uses the card. Every failure is a `CardAdapterError`. */
export function createCardAdapter(options: CardAdapterOptions) {
  const core = new AdapterCore(options);
  core.startPolling();
  return {
    session: createSession(core),
    volume: { ...createVolume(core), ...(options.recoveryDeps && createSoftRecovery(core)) },
    pin: createPin(core),
    unlock: createUnlock(core),
    key: createKey(core),
    envelope: createEnvelope(core),
    mac: createMac(core),
    gm: createGm(core),
    destroy: () => core.destroy(),
    // A getter, because a plain property would keep the value from creation, false, even after
    // `destroy`.
    get destroyed() {
      return core.destroyed;
    },
  };
}
