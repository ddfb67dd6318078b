/*
 * Turns requests for the encrypted volume into driver calls and tells the core what was mounted or
 * dismounted. Calls that change something pass their argument checks first, then the sensitive
 * gate, then, except for a forced dismount, the login fence, and reach the driver last. The two
 * queries go to the driver without gate or fence. Mounts and dismounts are reported to the core
 * only after the driver call has succeeded.
 */
import type { DriverVolumeState } from '@corvel/native-card';
import { checkAllocSize, checkDeviceIndex, checkNewSize, checkPath } from './checks';
import type { AdapterCore } from './core';

/** The device index of the card's space volume. */
export const CARD_VOLUME_DEVICE_INDEX = 1;

/**
 * The position is the driver's state number, so the order must stay: state 2 reads 'ready'.
 */
const STATE_LABELS = [
  'not-mounted',
  'opening',
  'ready',
  'closing',
  'removed',
  'stopping',
  'not-ready',
] as const;
export type VolumeStateLabel = (typeof STATE_LABELS)[number] | 'unknown';

/**
 * A number outside the list, such as 7 or -1, finds no entry and becomes 'unknown' instead of
 * failing.
 */
export const volumeStateLabel = (state: number): VolumeStateLabel => STATE_LABELS[state] ?? 'unknown';

export interface VolumeState extends DriverVolumeState {
  label: VolumeStateLabel;
}

export interface VolumeTarget {
  fileName: string;
  deviceIndex: number;
  /** One letter, see `asDriveLetter`. */
  driveLetter: string;
}

/** The encrypted volume file that the driver shows as a drive letter. */
export function createVolume(core: AdapterCore) {
  // Shared by both ways to dismount, which do their own gating before it. If the driver call
  // fails, no dismount is announced.
  const unmount = async (driveLetter: string, bForce: boolean) => {
    await core.rawCall({ fn: 'QCRDDismountVolume', driveLetter, bForce }, 'volume', core.mountTimeoutMs);
    core.emitDismount(driveLetter);
  };
  return {
    /** Creates and formats the file. */
    async format(param: VolumeTarget & { allocSize: bigint }): Promise<void> {
      // A bad argument fails here, before the gate is asked or the card is touched.
      checkAllocSize(param.allocSize);
      checkDeviceIndex(param.deviceIndex);
      checkPath('fileName', param.fileName);
      await core.runSensitiveGate('format');
      await core.ensureLoginFence();
      await core.rawCall({ fn: 'QCRDFormatVolume', param }, 'volume');
    },

    async mountCardVolume(param: VolumeTarget): Promise<void> {
      checkDeviceIndex(param.deviceIndex);
      checkPath('fileName', param.fileName);
      await core.runSensitiveGate('mountCardVolume');
      // Comes after the gate, which is awaited: the login has to hold when the driver is called,
      // not just when the request came in.
      await core.ensureLoginFence();
      // `bSoft: false` mounts without a key reference; the soft recovery mount uses the same
      // driver function with `true` and a leased key.
      await core.rawCall({ fn: 'QCRDMountVolume', param, bSoft: false }, 'volume', core.mountTimeoutMs);
      core.recordMount(param.driveLetter, 'card', 'mounted');
    },

    async queryState(deviceIndex: number): Promise<VolumeState> {
      checkDeviceIndex(deviceIndex);
      const state = await core.rawCall({ fn: 'QCRDQueryVolumeState', deviceIndex }, 'read');
      // Keeps the driver's own fields, the raw number included, and adds the label.
      return { ...state, label: volumeStateLabel(state.state) };
    },

    async dismount(driveLetter: string, force = false): Promise<void> {
      await core.runSensitiveGate('dismount');
      await core.ensureLoginFence();
      await unmount(driveLetter, force);
    },

    /** Also without a verified PIN, for a card that is gone. */
    async forceDismount(driveLetter: string): Promise<void> {
      // Uses the same gate name as the normal dismount; only the login fence is left out.
      await core.runSensitiveGate('dismount');
      await unmount(driveLetter, true);
    },

    /** Bit 0: the file can be grown. */
    async queryCapabilities(): Promise<number> {
      return (await core.rawCall({ fn: 'QCRDQueryCapabilities' }, 'read')).flags;
    },

    // Grows only the file. A mounted volume takes up the new room through `extendMounted`, so that
    // call comes second.
    async expandFile(fileName: string, newSize: bigint): Promise<void> {
      checkPath('fileName', fileName);
      checkNewSize(newSize);
      await core.runSensitiveGate('expandFile');
      await core.ensureLoginFence();
      await core.rawCall({ fn: 'QCRDExpandVolumeFile', fileName, newSize }, 'volume');
    },

    /** Lets the mounted volume fill the file it lies in. */
    async extendMounted(driveLetter: string): Promise<void> {
      await core.runSensitiveGate('extendMounted');
      await core.ensureLoginFence();
      await core.rawCall({ fn: 'QCRDExtendMountedVolume', driveLetter }, 'volume');
    },
  };
}
