/*
 * Reports the size of the card's space with the sizes it could grow to, and carries out a growth
 * as a job of the task center. `submit` checks the request and stores an intent; the task center
 * later runs it through `executor`, which leads to `grow`. A job closes the drive, enlarges the
 * file, opens the drive and extends the file system. Its checkpoint and the measured file size
 * decide where a resumed job enters this sequence. The card can change during any await, so its
 * serial is compared again before steps that depend on it.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { log } from '@corvel/log';
import { windowsPath } from '@corvel/windows-files';
import type { CardAccess, Drive, SpaceCapacityInfo, SpaceGrowResult } from '#shared/space';
import { GIB } from '#shared/storage-sizes';
import { isFinished } from '#shared/tasks';
import { serialChain } from '../order/serial-chain';
import {
  executorOf,
  needsAction,
  type TaskCenter,
  type TaskContext,
  type TaskExecutor,
  type TaskOutcome,
  type TaskReason,
} from '../task/task-executor';
import type { SpaceLocation } from '../user-files/import-source';
import type { MaintenanceClose } from '../workspace/mounted-drive';
import type { SpaceTarget } from '../workspace/workspace-lifecycle';
import { growAllowed, growTargets, hasReached, isGrowTarget } from './growth-rules';

const BUSY_POLL_MS = 2000;
/**
 * A bit in the driver's flags: 1 and 3 contain it, 2 does not.
 */
const CAN_GROW = 1;

export interface SpaceCapacityDeps {
  access(): CardAccess;
  spaceTarget(serial: string): SpaceTarget | null;
  /** Null when they can't be read. */
  driverCapabilities(): Promise<number | null>;
  /** Whether the drive could be opened again now. */
  canReopen(): Promise<boolean>;
  /** Not forced. Card access stays what it is, and the drive counts as standing until it is opened again. */
  closeForMaintenance(serial: string): Promise<MaintenanceClose>;
  /** It won't be opened again by this job. */
  endMaintenance(): void;
  /**
   * `newSize` is the whole size in bytes, not the increase. A rejection doesn't prove that the
   * file stayed as it was.
   */
  expandSpaceFile(serial: string, newSize: bigint): Promise<void>;
  extendMountedSpace(drive: string): Promise<void>;
  /** Gives the drive; null when it didn't open. */
  reopen(): Promise<Drive | null>;
  /** "M:"; "uncertain" while it opens, or when nobody knows. */
  openDrive(): SpaceLocation;
  refreshSpace(): void;
  /** Whether a job is running that uses the drive. */
  spaceBusy(): boolean;
  /** What other jobs are still going to put on the disk that holds the space file. */
  reservedBytes(): Promise<number>;
  tasks: Pick<TaskCenter, 'submit' | 'listIsRead' | 'intentsOf'>;
  freeBytes(folder: string): Promise<number>;
  fileSize(path: string): Promise<number>;
  /** Null when it can't be read. */
  driveTotalBytes(drive: string): number | null;
  busyPollMs?: number;
}

/**
 * Fixed when the job is submitted. Since the job may run much later, it measures the file again
 * and takes just the target from here.
 */
export interface SpaceGrowIntent {
  serial: string;
  fileName: string;
  driveLetter: string;
  fromBytes: number;
  targetBytes: number;
}

/**
 * "expanded": the file has its new size. "extended": the file system has been told to fill it.
 * With either one the drive is not closed again.
 */
type Checkpoint = { stage: 'expanded' | 'extended' };
type Growth = TaskContext<SpaceGrowIntent, Checkpoint>;

const REMOVED = needsAction('tasks.reason.space-removed');

/**
 * The type demands a reason for each result other than "closed", so a new result won't compile
 * without one.
 */
const NOT_CLOSED: Readonly<Record<Exclude<MaintenanceClose, 'closed'>, TaskReason>> = {
  busy: 'tasks.reason.space-busy',
  'disk-full': 'tasks.reason.space-grow-disk',
  failed: 'tasks.reason.failed',
};

/** Tells how large the card's space is and could be, and grows it: closed, enlarged, opened again, extended. */
export class SpaceCapacityService {
  private readonly submissions = serialChain();

  constructor(private readonly deps: SpaceCapacityDeps) {}

  /**
   * Size and free space become null when they can't be read, and the answer is still "ready", with
   * no size on offer as possible.
   */
  async info(): Promise<SpaceCapacityInfo> {
    const access = this.deps.access();
    if (access.kind !== 'verified') {
      return { state: 'not-ready', reason: access.kind === 'blocked' ? 'no-card' : 'pin-required' };
    }
    const target = this.deps.spaceTarget(access.serial);
    if (!target) return { state: 'not-ready' };
    const [supported, size, room] = await Promise.all([
      this.supported(),
      this.sizeOf(target.fileName),
      this.roomBeside(target.fileName),
    ]);
    // The card may have been pulled or exchanged during the reads, and the sizes would then belong
    // to another space.
    if (this.serial() !== access.serial) return { state: 'not-ready' };

    // Each size is judged by what other jobs leave free: with a file of 40 GiB and 20 GiB usable,
    // 50 is possible and 60 is not. Without a known free space none is.
    const optionsFrom = (bytes: number) =>
      growTargets(bytes).map((targetGiB) => ({
        targetGiB,
        ok: room !== null && growAllowed(bytes, targetGiB * GIB, room.usable),
      }));
    const drive = this.deps.openDrive();
    return {
      state: 'ready',
      supported,
      configuredBytes: size,
      fsTotalBytes: this.totalOfOpenDrive(),
      spaceState: drive === null ? 'closed' : drive === 'uncertain' ? drive : 'open',
      hostFreeBytes: room?.free ?? null,
      options: supported && size !== null ? optionsFrom(size) : [],
      taskId: this.pendingJob(),
    };
  }

  /** One after the other: each must find the job of the one before. */
  submit({ targetGiB }: { targetGiB: number }): Promise<SpaceGrowResult> {
    return this.submissions(async () => {
      const serial = this.serial();
      const target = serial === null ? null : this.deps.spaceTarget(serial);
      if (serial === null || !target) return { state: 'failed', reason: 'not-ready' };
      if (!isGrowTarget(targetGiB)) return { state: 'failed', reason: 'invalid' };
      // Must come before the search for a pending job, which would find nothing in a list that is
      // still being read.
      if (!(await this.deps.tasks.listIsRead())) return { state: 'failed', reason: 'not-ready' };
      if (this.pendingJob() !== null) return { state: 'failed', reason: 'pending' };
      if (!(await this.supported())) return { state: 'failed', reason: 'unsupported' };

      const { fileName, driveLetter } = target;
      const fromBytes = await this.sizeOf(fileName);
      const targetBytes = targetGiB * GIB;
      if (fromBytes === null) return { state: 'failed', reason: 'not-ready' };
      // A permitted size can still lie at or below the present one, such as 50 GiB for a file of
      // 50 GiB; the file is not made smaller.
      if (targetBytes <= fromBytes) return { state: 'failed', reason: 'invalid' };
      if (!(await this.hasRoom(fileName, fromBytes, targetBytes)))
        return { state: 'failed', reason: 'disk-space' };
      // The job would go into the list of another card.
      if (this.serial() !== serial) return { state: 'failed', reason: 'not-ready' };

      const intent: SpaceGrowIntent = { serial, fileName, driveLetter, fromBytes, targetBytes };
      const taskId = await this.deps.tasks.submit({ kind: 'space-grow', name: `${targetGiB} GiB`, intent });
      return taskId === null ? { state: 'failed', reason: 'not-ready' } : { state: 'submitted', taskId };
    });
  }

  executor(): TaskExecutor<SpaceGrowIntent, Checkpoint> {
    return executorOf<SpaceGrowIntent, Checkpoint>('space-grow', {
      run: (job) => this.grow(job),
      // The size of the file alone is not enough: the job may have stopped before the file system
      // was extended into it.
      checkResult: async ({ intent }) =>
        (await this.hasGrown(intent)) && hasReached(this.totalOfOpenDrive(), intent.targetBytes)
          ? 'completed'
          : 'not-done',
      // What the job did after its card had gone is on no record.
      onLoaded: async (job) => {
        // Without "extended" the record may be behind the file. If the file has its target size,
        // the stage is moved on to reopening, which is where a resumed job goes on.
        const mayLag = job.checkpoint?.stage !== 'extended';
        if (mayLag && (await this.hasGrown(job.intent))) job.progress('space-reopening', 0, 1);
      },
    });
  }

  /**
   * A new job from 40 to 50 GiB closes, expands and extends. If the file already has 50 GiB, or a
   * checkpoint exists, it goes straight to `extend`.
   */
  private async grow(job: Growth): Promise<TaskOutcome> {
    const { fileName, targetBytes } = job.intent;
    if (this.isRemoved(job)) return REMOVED;
    const size = await this.sizeOf(fileName);
    if (size === null) return needsAction('tasks.reason.failed');
    // The size is compared too, since the file may have grown without a checkpoint being saved.
    if (job.checkpoint !== null || size >= targetBytes) return this.extend(job);
    const stopped = await this.close(job, size);
    // Outside the `try` on purpose: a job that stops here has not closed the drive, and
    // `endMaintenance` could cut short the maintenance of another job.
    if (stopped) return stopped;
    try {
      // The inner `await`s matter: without them `finally` would end the maintenance while the
      // drive is still being opened and extended.
      return (await this.expand(job)) ?? (await this.extend(job));
    } finally {
      this.deps.endMaintenance();
    }
  }

  /**
   * Also the entry for resumed jobs, so it takes nothing for granted: it opens the drive if needed
   * and skips the extension when the checkpoint says that it is done.
   */
  private async extend(job: Growth): Promise<TaskOutcome> {
    const { targetBytes } = job.intent;
    if (this.isRemoved(job)) return REMOVED;

    // An uncertain drive counts as closed here and is opened through `reopen`.
    let drive = this.certainDrive();
    if (drive === null) {
      job.progress('space-reopening', 0, 1);
      drive = await this.reopen();
      if (drive === null) return this.failed(job, 'tasks.reason.space-reopen-failed');
      job.progress('space-reopening', 1, 1);
    }

    if (job.checkpoint?.stage !== 'extended') {
      job.progress('space-extending', 0, 1);
      try {
        await this.deps.extendMountedSpace(drive);
      } catch (error) {
        log.warn('[space-capacity] space-grow extend failed:', error);
        return this.failed(job, 'tasks.reason.space-extend-pending');
      }
      // Saved after the extension has succeeded; if that fails, a resumed job tries it again.
      await job.saveCheckpoint({ stage: 'extended' });
      job.progress('space-extending', 1, 1);
    }
    // Measured even after a successful extension, and for a resumed job that skipped it: the total
    // decides whether the job is complete.
    const total = this.deps.driveTotalBytes(drive);
    this.deps.refreshSpace();
    return hasReached(total, targetBytes)
      ? { kind: 'completed' }
      : needsAction('tasks.reason.space-extend-pending');
  }

  /** Null once the space is closed. Up to then the job can be paused and cancelled, afterwards no more. */
  private async close(job: Growth, size: number): Promise<TaskOutcome | null> {
    const { serial, fileName, targetBytes } = job.intent;
    const stopAsked = (): TaskOutcome | null => {
      const request = job.control();
      return request && { kind: request === 'cancel' ? 'cancelled' : 'paused' };
    };
    // Asked before the checks below, so that a job already cancelled or paused doesn't end with a
    // complaint about the driver or the disk.
    if (job.control()) return stopAsked();
    if (!(await this.supported())) return needsAction('tasks.reason.failed');
    // `submit` has checked this too, but the disk may have filled up since then.
    if (!(await this.hasRoom(fileName, size, targetBytes)))
      return needsAction('tasks.reason.space-grow-disk');
    for (;;) {
      // While the drive is in use, `canReopen` isn't asked: being offline matters once the drive
      // could really be closed.
      const canReopen = this.deps.spaceBusy() || (await this.deps.canReopen());
      // Control and card are looked at after the await, in each pass, as both may have changed
      // meanwhile.
      if (job.control()) return stopAsked();
      if (this.isRemoved(job)) return REMOVED;
      if (!canReopen) return needsAction('tasks.reason.offline');
      // Asked again because a job may have started during `canReopen`. Nothing is awaited between
      // here and the call that closes the drive, so keep it that way.
      if (!this.deps.spaceBusy()) break;
      await pause(this.deps.busyPollMs ?? BUSY_POLL_MS);
    }

    job.progress('space-closing', 0, 1);
    // A rejection is treated like the answer "failed", so the job stops with a reason instead of
    // throwing.
    const closed = await this.deps.closeForMaintenance(serial).catch(() => 'failed' as const);
    this.deps.refreshSpace();
    if (closed !== 'closed') return this.failed(job, NOT_CLOSED[closed]);
    job.progress('space-closing', 1, 1);
    return null;
  }

  /** Null once the file has grown. */
  private async expand(job: Growth): Promise<TaskOutcome | null> {
    const { serial, targetBytes } = job.intent;
    job.progress('space-growing', 0, 1);
    try {
      await this.deps.expandSpaceFile(serial, BigInt(targetBytes));
    } catch (error) {
      log.warn('[space-capacity] space-grow expand failed:', error);
      // Only the answer may have been lost.
      if (!(await this.hasGrown(job.intent))) {
        // The drive was closed for nothing, so it is given back, unless its card has gone. Whether
        // it opens doesn't change the reason given.
        if (!this.isRemoved(job)) await this.reopen();
        return this.failed(job, 'tasks.reason.failed');
      }
    }
    // Saved before the drive is opened: if that fails, a resumed job neither closes the drive nor
    // enlarges the file again.
    await job.saveCheckpoint({ stage: 'expanded' });
    job.progress('space-growing', 1, 1);
    return null;
  }

  /**
   * A rejection and null both mean that the drive didn't open. The display is refreshed in either
   * case.
   */
  private async reopen(): Promise<Drive | null> {
    const drive = await this.deps.reopen().catch(() => null);
    this.deps.refreshSpace();
    return drive;
  }

  /** A card that has gone is the truer reason. */
  private failed(job: Growth, reason: TaskReason): TaskOutcome {
    return this.isRemoved(job) ? REMOVED : needsAction(reason);
  }

  /**
   * Another card in the reader counts as removed too, and so does the right one while it isn't
   * verified.
   */
  private isRemoved(job: Growth): boolean {
    return this.serial() !== job.intent.serial;
  }

  private serial(): string | null {
    const access = this.deps.access();
    return access.kind === 'verified' ? access.serial : null;
  }

  /**
   * Paused jobs and those that need action count as pending, since they can be resumed. One being
   * cancelled doesn't, so a new growth may be submitted beside it.
   */
  private pendingJob(): string | null {
    const jobs = this.deps.tasks.intentsOf('space-grow');
    return jobs.find(({ status }) => status !== 'cancelling' && !isFinished(status))?.id ?? null;
  }

  /**
   * Null means unknown. Callers that test for truth treat it like false and don't grow.
   */
  private async supported(): Promise<boolean | null> {
    const flags = await this.deps.driverCapabilities();
    return flags === null ? null : (flags & CAN_GROW) !== 0;
  }

  /**
   * Merges "closed" and "uncertain" into null; `info` asks `openDrive` itself because it has to
   * tell them apart.
   */
  private certainDrive(): Drive | null {
    const drive = this.deps.openDrive();
    return drive === 'uncertain' ? null : drive;
  }

  private totalOfOpenDrive(): number | null {
    const drive = this.certainDrive();
    return drive === null ? null : this.deps.driveTotalBytes(drive);
  }

  private sizeOf(fileName: string): Promise<number | null> {
    return this.deps.fileSize(fileName).catch(() => null);
  }

  /**
   * A file that can't be read counts as 0 bytes, hence as not grown.
   */
  private async hasGrown({ fileName, targetBytes }: SpaceGrowIntent): Promise<boolean> {
    return ((await this.sizeOf(fileName)) ?? 0) >= targetBytes;
  }

  /**
   * Free space that can't be read makes the whole result null, whereas unreadable reservations
   * count as 0. 30 GiB free with 10 reserved gives 20 usable; larger reservations can make it
   * negative.
   */
  private async roomBeside(fileName: string): Promise<{ free: number; usable: number } | null> {
    const [free, reserved] = await Promise.all([
      this.deps.freeBytes(windowsPath.dirname(fileName)).catch(() => null),
      this.deps.reservedBytes().catch(() => 0),
    ]);
    return free === null ? null : { free, usable: free - reserved };
  }

  /**
   * Unknown free space counts as no room.
   */
  private async hasRoom(fileName: string, size: number, targetBytes: number): Promise<boolean> {
    const room = await this.roomBeside(fileName);
    return room !== null && growAllowed(size, targetBytes, room.usable);
  }
}
