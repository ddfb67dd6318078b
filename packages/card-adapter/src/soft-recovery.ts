import type { SoftMountOutcome } from '@corvel/native-card';
import { checkBytes, checkDeviceIndex, checkPath, checkSoftKey, SOFT_KEY_BYTES } from './checks';
import type { AdapterCore, CardAdapterOptions } from './core';
import { CardAdapterError, lostAnswer } from './errors';
import type { VolumeTarget } from './volume';

export const SOFT_MOUNT_DEADLINE_MS = 30_000;
export const SOFT_MOUNT_MAX_ATTEMPTS = 3;

/** Lends its bytes for one step, and keeps them otherwise. */
export interface SoftDecryptKey {
  readonly byteLength: number;
  lend<T>(use: (rawKey: Uint8Array) => Promise<T>): Promise<T>;
}

/** Opens a volume whose card is lost, with a key from outside the card. */
export function createSoftRecovery(core: AdapterCore) {
  return {
    async mountSoftRecoveryVolume(param: VolumeTarget, key: SoftDecryptKey): Promise<void> {
      checkDeviceIndex(param.deviceIndex);
      checkPath('fileName', param.fileName);
      checkSoftKey(key);
      await core.runSensitiveGate('mountSoftRecoveryVolume');
      const lease = await key.lend(async (rawKey) => {
        checkBytes('soft decrypt key', rawKey, SOFT_KEY_BYTES);
        return core.activeBinding().createNativeSecureKeyLease(rawKey);
      });
      try {
        const { nativeKeyRef } = lease;
        const mount = { fn: 'QCRDMountVolume', param, bSoft: true, nativeKeyRef } as const;
        await core.rawCall(mount, 'recovery', SOFT_MOUNT_DEADLINE_MS);
        core.recordMount(param.driveLetter, 'softRecovery', 'mounted');
      } catch (error) {
        const unanswered = error instanceof CardAdapterError && error.code === 'ADAPTER_TIMEOUT';
        if (unanswered) await core.convergeSoftMountTimeout(param.fileName);
        throw error;
      } finally {
        // Its card host may be gone, and the key with it.
        await lease.dispose().catch(() => undefined);
      }
    },
  };
}

/** Ends the card host that holds the key, has the mount judged, and goes on with a new card host. */
export async function convergeSoftMountTimeout(
  core: AdapterCore,
  { bindingFactory, recoveryDeps }: CardAdapterOptions,
  target: string,
): Promise<never> {
  if (recoveryDeps === undefined) {
    throw new CardAdapterError('ADAPTER_RECOVERY_UNSAFE', 'soft-mount timeout without recovery deps');
  }
  let outcome: SoftMountOutcome;
  try {
    await core.activeBinding().dispose();
    const supervisor = bindingFactory.createRecoverySupervisor(recoveryDeps);
    core.bumpGeneration();
    outcome = await supervisor.proveSoftMountSafe({
      target,
      deadlineMs: SOFT_MOUNT_DEADLINE_MS,
      maxAttempts: SOFT_MOUNT_MAX_ATTEMPTS,
      generation: core.currentGeneration(),
    });
  } catch (error) {
    // Without a proof nothing is known to be safe.
    throw new CardAdapterError('ADAPTER_RECOVERY_UNSAFE', (error as Error).message, lostAnswer('recovery'));
  } finally {
    // Whatever came out: the other card operations need a card host.
    if (!core.destroyed) core.recreateBinding();
  }

  const { incident, delivery } = outcome;
  if (incident !== undefined && delivery !== undefined) {
    throw new CardAdapterError('ADAPTER_RECOVERY_UNSAFE', 'soft mount recovery unsafe', {
      recoveryIncident: incident,
      incidentDelivery: delivery,
      ...(delivery.deliveryStatus === 'not-persisted' && { requiresProcessFailClosed: true }),
    });
  }
  const message = `soft mount ${target} timed out; converged safe`;
  throw new CardAdapterError('ADAPTER_TIMEOUT', message, lostAnswer('recovery'));
}
