/*
 * Formats, mounts and dismounts the card's volume, and turns what goes wrong into the error kinds
 * that the workflows know. The three operations share `onChain`, which queues the work, fetches
 * the adapter when its turn comes, and logs a failure before mapping it. The session check and the
 * error description stand apart from the class, because `VolumeDriver` uses them too.
 */
import {
  asDriveLetter,
  type CardAdapter,
  CardAdapterError,
  type CardAdapterErrorCode,
} from '@corvel/card-adapter';
import {
  type VolumeErrorKind,
  type VolumeMount,
  WorkspaceVolumeError,
  type WorkspaceVolumePort,
} from '@corvel/client-workflows';
import type { SerialChain } from '../order/serial-chain';
import { diagnoseMountOutcome, type ProbeDeps } from './drive-probes';
import { rootOf, stripColon, toWin32Path } from './layout';

/** What the space uses of the card. */
export type VolumeAdapter = Pick<CardAdapter, 'session' | 'volume'>;

export interface VolumePortDeps extends Omit<ProbeDeps, 'pause'> {
  /** Null while the card host isn't up. */
  getAdapter(): VolumeAdapter | null;
  /** The one chain of all volume operations. */
  runVolumeOp: SerialChain;
}

/**
 * A code without an entry here becomes `CARD_ERR` in `mapVolumeError`.
 */
const KIND_OF_CODE: Partial<Record<CardAdapterErrorCode, VolumeErrorKind>> = {
  COMM_FAIL: 'COMM_FAIL',
  ADAPTER_TIMEOUT: 'TIMEOUT',
  DEV_ERR: 'DEV_ERR',
  ROM_ERR: 'ROM_ERR',
  INVALID_PARAM: 'INVLID_PARAM',
  SPACE_INSUFFICIENT: 'SPACE_INSUFFICIENT',
  NOT_EXIST: 'NOT_EXIST',
  DRIVER_VERSION_MISMATCH: 'DRIVER_VERSION_MISMATCH',
  // What became of the call is not known.
  ADAPTER_NATIVE_CRASH: 'COMM_FAIL',
  ADAPTER_DISCONNECTED: 'COMM_FAIL',
  ADAPTER_UNKNOWN_QCRD_STATUS: 'COMM_FAIL',
};

/**
 * Anything but a `CardAdapterError` becomes `COMM_FAIL`, an abort reason included. For a code
 * outside the table the kind no longer tells which it was, so the code is put before the message,
 * as in "CODE: message".
 */
export function mapVolumeError(error: unknown): WorkspaceVolumeError {
  if (!(error instanceof CardAdapterError)) {
    return new WorkspaceVolumeError('COMM_FAIL', error instanceof Error ? error.message : String(error));
  }
  const kind = KIND_OF_CODE[error.code];
  return new WorkspaceVolumeError(
    kind ?? 'CARD_ERR',
    kind ? error.message : `${error.code}: ${error.message}`,
  );
}

export function describeVolumeError(error: unknown): string {
  if (!(error instanceof CardAdapterError)) return String(error);
  // Compared with undefined, so that a raw status of 0 is still written.
  const status = error.qcrdRaw === undefined ? '' : ` qcrdRaw=${error.qcrdRaw}`;
  const details = error.details ? ` details=${JSON.stringify(error.details)}` : '';
  return `CardAdapterError code=${error.code}${status} msg=${error.message}${details}`;
}

export interface DecryptSessionCheck {
  active: boolean;
  /** "projection": the driver gave no answer, so this is the login that the adapter knows of. */
  authority: 'sdk' | 'projection';
}

export async function resolveActiveDecryptSession({ session }: VolumeAdapter): Promise<DecryptSessionCheck> {
  try {
    // The `await` must stay inside the `try`: a promise returned bare would reject past the
    // `catch`, and the login would not be asked.
    return { active: await session.queryDecryptSessionState(), authority: 'sdk' };
  } catch {
    // A login that can't be read counts as none.
    return { active: (await session.getActiveSession().catch(() => null)) !== null, authority: 'projection' };
  }
}

const targetOf = ({ lpFileName, deviceIndex, driveLetter }: VolumeMount) => ({
  fileName: toWin32Path(lpFileName),
  deviceIndex,
  driveLetter: asDriveLetter(stripColon(driveLetter)),
});

const describeTarget = ({ lpFileName, deviceIndex, driveLetter }: VolumeMount) =>
  `file=${toWin32Path(lpFileName)} dev=${deviceIndex} drive=${driveLetter}`;

export class RealWorkspaceVolumePort implements WorkspaceVolumePort {
  constructor(private readonly deps: VolumePortDeps) {}

  format(volume: VolumeMount & { allocSizeBytes: bigint }): Promise<void> {
    this.deps.log(`QCRDFormatVolume ${describeTarget(volume)} bytes=${volume.allocSizeBytes}`);
    return this.onChain(
      (adapter) => adapter.volume.format({ ...targetOf(volume), allocSize: volume.allocSizeBytes }),
      () => 'QCRDFormatVolume FAILED · ',
    );
  }

  /** Mounts nothing once `givenUp` is raised, even when it already waits on the chain. */
  async mount(volume: VolumeMount, givenUp?: AbortSignal): Promise<void> {
    const { log, files, getAdapter } = this.deps;
    // Asked for the log line only, before the work is queued; a failed query shows as `n/a` and
    // the mount goes on.
    const info = await getAdapter()
      ?.session.queryCardInfo()
      .catch(() => null);
    log(`QCRDMountVolume ${describeTarget(volume)} · cardLoggedIn=${info?.status.loggedIn ?? 'n/a'}`);

    // Taken before the work is queued, so the logged times include any wait on the chain.
    const begun = Date.now();
    const letter = stripColon(volume.driveLetter);
    const skipped = await this.onChain(
      async (adapter) => {
        // Looked at when the turn has come, since the signal may be raised during the wait. Once
        // `mountCardVolume` has begun, the signal no longer stops it.
        givenUp?.throwIfAborted();
        if (!files.existsSync(rootOf(letter))) {
          await adapter.volume.mountCardVolume(targetOf(volume));
          return false;
        }
        // Any drive may have come to stand there since the letter was chosen.
        if (!(await adapter.volume.queryState(volume.deviceIndex)).ready) {
          // Thrown as an adapter error so that the caller gets the kind `INVLID_PARAM`; a plain
          // `Error` would be mapped to `COMM_FAIL`.
          throw new CardAdapterError('INVALID_PARAM', `${letter}: is another drive`);
        }
        log(`QCRDMountVolume SKIPPED（幂等：${letter}: 已在场 · 未重复 Mount）`);
        return true;
      },
      () => `QCRDMountVolume FAILED（${Date.now() - begun}ms）· `,
    );
    const how = skipped ? '（幂等跳过）' : '（纯驱动挂载 · 不含 settle/ready-probe）';
    log(`[timing] QCRDMountVolume 驱动调用 ${Date.now() - begun}ms${how}`);
    // Reached after a skipped mount as well, but not after a failed one, which has thrown by now.
    diagnoseMountOutcome(letter, this.deps);
  }

  /** Forced, it needs neither card nor login. */
  async dismount(driveLetter: string, force: boolean): Promise<void> {
    const letter = asDriveLetter(stripColon(driveLetter));
    this.deps.log(`QCRDDismountVolume drive=${driveLetter} force=${force}${force ? ' (fence-bypass)' : ''}`);
    // A forced dismount also goes through the chain and needs the adapter: while the card host is
    // down it fails with `COMM_FAIL`.
    await this.onChain(
      ({ volume }) => (force ? volume.forceDismount(letter) : volume.dismount(letter, false)),
      () => 'QCRDDismountVolume FAILED · ',
    );
  }

  /**
   * `failed` is a function because the mount's text holds the time passed, which is known only at
   * the failure.
   */
  private async onChain<T>(work: (adapter: VolumeAdapter) => Promise<T>, failed: () => string): Promise<T> {
    try {
      return await this.deps.runVolumeOp(() => {
        // Fetched inside the queued work, as the host may have gone or been replaced during the
        // wait.
        const adapter = this.deps.getAdapter();
        if (!adapter) throw new WorkspaceVolumeError('COMM_FAIL', 'native-host adapter unavailable');
        return work(adapter);
      });
    } catch (error) {
      // Logged before the mapping, which keeps neither the raw driver status nor the details.
      this.deps.log(failed() + describeVolumeError(error));
      throw mapVolumeError(error);
    }
  }
}
