/*
 * Asks the card driver for its decrypt session, volume state and capabilities, and has it grow the
 * space file and the mounted volume. Each call takes the adapter that is there when it starts, so
 * the host may come and go between calls. Session and state queries are raced against the
 * `givenUp` signal, while both growing calls queue on `runVolumeOp` and don't watch it.
 */
import { asDriveLetter, CARD_VOLUME_DEVICE_INDEX } from '@corvel/card-adapter';
import { WorkspaceVolumeError } from '@corvel/client-workflows';
import { type ProbeDeps, probeDriveReadable } from './drive-probes';
import { stripColon } from './layout';
import { describeVolumeError, resolveActiveDecryptSession, type VolumePortDeps } from './volume-port';

export const WAIT_VOLUME_SURFACE_READY_MS = 8000;
export const WAIT_VOLUME_SURFACE_FALLBACK_MS = 45_000;

export interface VolumeDriverDeps extends Pick<VolumePortDeps, 'getAdapter' | 'runVolumeOp'>, ProbeDeps {
  /** Raised when nobody waits for the driver's answer any more. */
  givenUp(): AbortSignal | undefined;
}

/** What the space asks of the driver besides formatting, mounting and dismounting. Reads go past the volume chain. */
export class VolumeDriver {
  constructor(private readonly deps: VolumeDriverDeps) {}

  /** Mounted without one, a space shows as a raw volume. */
  async hasFreshSession(): Promise<boolean> {
    const adapter = this.deps.getAdapter();
    if (!adapter) return false;
    const { active, authority } = await this.unlessGivenUp(resolveActiveDecryptSession(adapter));
    // Compared only when the driver itself answered, as a "projection" already comes from
    // `getActiveSession`. The driver's word stands: with `active` true and no login, this logs the
    // difference and still returns true.
    if (authority === 'sdk' && active !== ((await adapter.session.getActiveSession()) !== null)) {
      this.deps.log(`decrypt session: the driver says ${active}, the adapter's login the opposite`);
    }
    return active;
  }

  async isVolumeReady(): Promise<boolean> {
    return (await this.volumeState())?.ready === true;
  }

  async waitVolumeReady(drive: string): Promise<boolean> {
    const begun = Date.now();
    // A failed query leaves `state` undefined, just as a missing adapter does, and the drive
    // itself is then probed.
    const state = await this.volumeState().catch((error: unknown) => {
      this.deps.log(`QCRDQueryVolumeState FAILED · ${describeVolumeError(error)}`);
    });
    // With these labels the answer comes at once, without probing the drive.
    if (state?.label === 'not-mounted' || state?.label === 'removed') return false;
    // Only a volume that the driver calls ready gets the 8 seconds; a state that isn't ready, or
    // isn't known, gets 45.
    const limitMs = state?.ready ? WAIT_VOLUME_SURFACE_READY_MS : WAIT_VOLUME_SURFACE_FALLBACK_MS;
    const readable = await probeDriveReadable(stripColon(drive), this.deps, limitMs);
    this.deps.log(`[timing] ${drive} readable=${readable} after ${Date.now() - begun}ms`);
    return readable;
  }

  /** Null when they can't be read. */
  async capabilities(): Promise<number | null> {
    return (
      (await this.deps
        .getAdapter()
        ?.volume.queryCapabilities()
        .catch(() => null)) ?? null
    );
  }

  async expandFile(fileName: string, newSize: bigint): Promise<void> {
    const adapter = this.deps.getAdapter();
    if (!adapter) throw new WorkspaceVolumeError('COMM_FAIL', 'expand not supported');
    this.deps.log(`QCRDExpandVolumeFile file=${fileName} bytes=${newSize}`);
    await this.deps.runVolumeOp(() => adapter.volume.expandFile(fileName, newSize));
  }

  async extendMounted(drive: string): Promise<void> {
    const adapter = this.deps.getAdapter();
    if (!adapter) throw new WorkspaceVolumeError('COMM_FAIL', 'extend not supported');
    await this.deps.runVolumeOp(() => adapter.volume.extendMounted(asDriveLetter(stripColon(drive))));
  }

  private async volumeState() {
    const adapter = this.deps.getAdapter();
    if (!adapter) return undefined;
    const state = await this.unlessGivenUp(adapter.volume.queryState(CARD_VOLUME_DEVICE_INDEX));
    this.deps.log(`QCRDQueryVolumeState ${state.label} (${state.state})`);
    return state;
  }

  /** Quitting waits for an opening to end, and must not wait out a driver that is silent. */
  private unlessGivenUp<T>(answer: Promise<T>): Promise<T> {
    const signal = this.deps.givenUp();
    if (!signal) return answer;
    // Only the waiting ends here: the driver's call runs on, and its late answer changes nothing
    // in a promise that is already settled.
    return new Promise((resolve, reject) => {
      const giveUp = () => reject(signal.reason);
      signal.addEventListener('abort', giveUp);
      answer.then(resolve, reject).finally(() => signal.removeEventListener('abort', giveUp));
      // A signal raised earlier sends no `abort` event to a new listener, so it has to be looked
      // at once by hand.
      if (signal.aborted) giveUp();
    });
  }
}
