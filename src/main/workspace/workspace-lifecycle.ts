import { setTimeout as pause } from 'node:timers/promises';
import { CARD_VOLUME_DEVICE_INDEX } from '@corvel/card-adapter';
import {
  type CardRemovedResult,
  type FullPartitionEntry,
  type PartitionBuildResult,
  type PartitionMeta,
  type WorkspaceRestoreResult,
  WorkspaceVolumeError,
} from '@corvel/client-workflows';
import { describeFault } from '@corvel/log';
import type { SpaceProposal } from '#shared/activation';
import { normalizeDrive } from '#shared/space';
import { GIB, MIB } from '#shared/storage-sizes';
import { type CardSpace, isFormatted } from './card-space';
import { CardSpaces } from './card-spaces';
import {
  classifyMountedVolume,
  type ProbeDeps,
  probeDriveReadable,
  rootIdentity,
  verifyDriveInaccessible,
} from './drive-probes';
import {
  driveFreeMbOf,
  GB_TO_MB,
  rootOf,
  selectFreeDriveLetter,
  selectWorkspaceAllocMb,
  stripColon,
  toWin32Path,
  WORKSPACE_ALLOC_LADDER_GB,
  WORKSPACE_MIN_ALLOC_GB,
} from './layout';
import { type MaintenanceClose, MountedDrive, type Opening } from './mounted-drive';
import { fileExists, type WorkspaceFiles } from './stores';
import { VolumeDriver } from './volume-driver';
import { RealWorkspaceVolumePort, type VolumePortDeps } from './volume-port';

const MOUNT_SETTLE_MS = 5000;
const POST_BUILD_CHECK_MS = 2000;
/** Pauses after a drive was forced off. */
const BEFORE_BUILD_MS = 500;
const BEFORE_RESTORE_MS = 300;
const BEFORE_SECOND_MOUNT_MS = 500;

const NOT_OPENED: WorkspaceRestoreResult = { kind: 'no-active-mounted', reason: 'not-present' };

export interface WorkspaceLifecycleDeps extends Pick<VolumePortDeps, 'getAdapter' | 'runVolumeOp' | 'log'> {
  installDir: string;
  files: WorkspaceFiles;
  /** A drive may be used from now on. */
  onOpened(letter: string): void;
  /** What the drive answers may have changed without a request of anybody's. */
  onChange(): void;
  /** The letter that a new space gets if it is free; "M:" without it. */
  driveLetter?: string;
  /** The size of every new space, however much of the disk is free. */
  allocSizeBytes?: bigint;
  mountSettleMs?: number;
  closeAgainMs?: number;
  closePatienceMs?: number;
  /** Fails as soon as the signal is raised. */
  sleep?(ms: number, signal?: AbortSignal): Promise<void>;
}

export type WorkspacePrecheck =
  | { kind: 'conflict' }
  | ({ kind: 'ok'; existing: boolean } & SpaceProposal)
  | { kind: 'too-small'; freeMb: number };

export interface SpaceTarget {
  partitionId: string;
  /** Windows path of the space file. */
  fileName: string;
  driveLetter: string;
}

const capacityGbOf = (allocMb: number): number => Math.round(allocMb / GB_TO_MB);

export const buildWorkspaceLifecycle = (deps: WorkspaceLifecycleDeps) => new WorkspaceLifecycle(deps);

/** Builds, opens, closes and grows the spaces of all cards on this computer. */
export class WorkspaceLifecycle {
  readonly drive: MountedDrive;
  private readonly spaces: CardSpaces;
  private readonly driver: VolumeDriver;
  private readonly probes: ProbeDeps;
  private readonly preferredLetter: string;
  /** Of the latest build or restore. It stays, so that a close reaches it after the card has gone. */
  private lastActive: CardSpace | null = null;

  constructor(private readonly deps: WorkspaceLifecycleDeps) {
    const {
      installDir,
      files,
      log,
      onOpened,
      onChange,
      closeAgainMs,
      closePatienceMs,
      sleep = (ms, signal) => pause(ms, undefined, { signal }),
    } = deps;
    const givenUp = () => this.drive.givenUp();
    this.preferredLetter = stripColon(deps.driveLetter ?? 'M:');
    this.probes = { files, log, pause: (ms) => sleep(ms, givenUp()) };
    this.driver = new VolumeDriver({ ...deps, ...this.probes, givenUp });
    this.drive = new MountedDrive({
      port: new RealWorkspaceVolumePort(deps),
      rootExists: this.rootExists,
      rootIdentity: (letter) => rootIdentity(letter, files),
      onOpened,
      onChange,
      closeAgainMs,
      closePatienceMs,
    });
    this.spaces = new CardSpaces({
      installDir,
      files,
      log,
      client: {
        volume: this.drive.volume,
        f03: {
          activate: ({ driveLetter }) => log(`mounted on ${driveLetter}`),
          deactivate: (_partitionId, reason) => log(`dismounted · ${reason}`),
        },
        probe: {
          volumeFileExists: (path) => fileExists(path, files),
          osDriveLetterOccupied: this.rootExists,
          cardPresentActive: () => true,
        },
        deviceIndexOracle: () => CARD_VOLUME_DEVICE_INDEX,
        mountSettleMs: deps.mountSettleMs ?? MOUNT_SETTLE_MS,
        sleep: this.probes.pause,
        queryDriverVolumeReady: () => this.driver.isVolumeReady(),
        waitVolumeReady: (drive) => this.driver.waitVolumeReady(drive),
        verifyDrivePlaintextInaccessible: (drive) => verifyDriveInaccessible(stripColon(drive), this.probes),
        audit: (event) => log(`[f02a-audit] ${JSON.stringify(event)}`),
      },
    });
  }

  hasSpace(serial: string): boolean {
    return this.spaces.forCard(serial).space() !== undefined;
  }

  hasUnregisteredSpaceFile(serial: string): boolean {
    return this.spaces.holdingOf(serial) === 'unregistered';
  }

  /** Whether the card has a space here that may have anything in it. */
  isInUse(serial: string): boolean {
    return this.spaces.holdingOf(serial) !== null;
  }

  /** Runs `move`, which may give one card's folder to another, with every drive closed. */
  async handOver({ from, to }: { from: string; to: string }, move: () => Promise<void>): Promise<void> {
    await this.onRemoved();
    await this.drive.whileClosed(() => this.spaces.forCard(from).handOver(to, move));
  }

  /** In GiB: as it was made, or has grown since. */
  capacityGbOf({ lpFileName, nAllocSize }: PartitionMeta): number {
    try {
      return Math.round(this.deps.files.statSync(lpFileName).size / GIB);
    } catch {
      return capacityGbOf(nAllocSize);
    }
  }

  /** What a build would make, or the space that the card has. */
  precheck(serial: string): WorkspacePrecheck {
    const existing = this.spaces.holdingOf(serial);
    if (existing === 'unregistered') return { kind: 'conflict' };
    if (existing) {
      const drive = normalizeDrive(existing.driveLetter);
      return { kind: 'ok', capacityGb: this.capacityGbOf(existing), drive, existing: true };
    }
    const size = this.sizeOfNewSpace();
    if ('freeMb' in size) return { kind: 'too-small', freeMb: size.freeMb };
    return {
      kind: 'ok',
      capacityGb: capacityGbOf(size.allocMb),
      drive: `${this.freeLetter()}:`,
      existing: false,
    };
  }

  /** `mounted` says that the drive is open. A space that exists is left as it is. Null: refused, or undone. */
  async buildOnActivation(
    serial: string,
    target?: SpaceProposal,
  ): Promise<PartitionBuildResult | 'conflict' | 'too-small' | null> {
    const existing = this.spaces.holdingOf(serial);
    if (existing === 'unregistered') {
      this.deps.log('build refused: a space file lies here that the registry does not know');
      return 'conflict';
    }
    const space = this.spaces.forCard(serial);
    const letter = stripColon(existing?.driveLetter ?? target?.drive ?? this.freeLetter());
    return this.opening(space, letter, null, (opening) => this.build(space, opening, target));
  }

  /** "restored" says that the drive is open; after any other answer, and a throw, it was forced off. */
  async restore(serial: string): Promise<WorkspaceRestoreResult> {
    const space = this.spaces.forCard(serial);
    const letter = stripColon(space.registered()?.driveLetter ?? this.preferredLetter);
    return this.opening(space, letter, NOT_OPENED, (opening) => this.mountAndCheck(space, opening));
  }

  /** Closes by force, with or without the card. Throws only when the registry can't be written. */
  onRemoved(): Promise<CardRemovedResult> {
    const space = this.lastActive;
    // Before any card was opened, what stands was left by an earlier run of the client.
    const registered = () =>
      space?.partitions().map(({ driveLetter }) => stripColon(driveLetter)) ??
      this.spaces.registeredLetters();
    return this.drive.close(
      async () => (await space?.client.onCardRemoved()) ?? { dismounted: [] },
      () => ({ registered: registered(), usual: this.preferredLetter }),
    );
  }

  spaceTarget(serial: string): SpaceTarget | null {
    const partition = this.spaces.forCard(serial).space();
    if (!partition) return null;
    const { partitionId, lpFileName, driveLetter } = partition;
    return { partitionId, fileName: toWin32Path(lpFileName), driveLetter };
  }

  driverCapabilities(): Promise<number | null> {
    return this.driver.capabilities();
  }

  async closeForMaintenance(serial: string): Promise<MaintenanceClose> {
    const target = this.spaceTarget(serial);
    return target ? this.drive.closeForMaintenance(stripColon(target.driveLetter)) : 'failed';
  }

  async expandSpaceFile(serial: string, newSize: bigint): Promise<void> {
    const target = this.spaceTarget(serial);
    if (!target) throw new WorkspaceVolumeError('COMM_FAIL', 'no partition');
    await this.driver.expandFile(target.fileName, newSize);
  }

  extendMountedSpace(drive: string): Promise<void> {
    return this.driver.extendMounted(drive);
  }

  /** Of the card that was built or restored last. */
  listPartitions(): Pick<FullPartitionEntry, 'partitionId' | 'state' | 'lpFileName' | 'driveLetter'>[] {
    return (this.lastActive?.partitions() ?? []).map(({ partitionId, state, lpFileName, driveLetter }) => ({
      partitionId,
      state,
      lpFileName,
      driveLetter,
    }));
  }

  /** Of the card that was built or restored last. Gives the partition's id. */
  async deleteActivePartition(): Promise<string> {
    const space = this.lastActive;
    const partition = space?.partitions()[0];
    if (!space || !partition) throw new Error('no partition to delete');
    const closed = await this.drive.closeUnlessInUse(stripColon(partition.driveLetter));
    if (closed !== 'closed') throw new Error(`delete not completed: blocked ${closed}`);
    return this.delete(space, partition, '[delete]');
  }

  /** Gives the partition's id; null when the card has none. */
  async deletePartitionForCard(serial: string): Promise<string | null> {
    const space = this.spaces.forCard(serial);
    const partition = space.partitions()[0];
    if (!partition) return null;
    const letter = stripColon(partition.driveLetter);
    if (partition.state === 'mounted' || this.rootExists(letter)) {
      await this.drive.close(
        () => space.client.onCardRemoved(),
        () => ({ registered: [letter], usual: letter }),
      );
    }
    // Its registry calls it dismounted, whatever the driver has said.
    if (this.drive.holds(letter) && this.rootExists(letter))
      throw new Error('delete not completed: blocked drive-stands');
    return this.delete(space, partition, '[delete-for-card] serial-scoped');
  }

  private delete(space: CardSpace, { partitionId }: PartitionMeta, tag: string): string {
    space.delete(partitionId, (outcome) => this.deps.log(`${tag} ${JSON.stringify(outcome)}`));
    return partitionId;
  }

  /** Answers `refused` without a decrypt session, and when a close cuts the work short. */
  private async opening<T>(
    space: CardSpace,
    letter: string,
    refused: T,
    work: (opening: Opening) => Promise<T>,
  ): Promise<T> {
    this.lastActive = space;
    const closed = this.drive.nextClose();
    try {
      return await this.drive.open(letter, async (opening) => {
        if (await this.driver.hasFreshSession()) return work(opening);
        this.deps.log('not mounted: the card has no decrypt session');
        return refused;
      });
    } catch (error) {
      if (!closed.aborted) throw error;
      this.deps.log('opening given up for a close');
      return refused;
    }
  }

  private async build(
    space: CardSpace,
    opening: Opening,
    target: SpaceProposal | undefined,
  ): Promise<PartitionBuildResult | 'too-small' | null> {
    const { client, serial: cardSerial } = space;
    // Read once: a second look that fails would make a space that is in use an empty one.
    const registered = space.registered();
    if (registered && isFormatted(registered)) {
      const mounted = this.drive.usable() === opening.letter;
      return { partition: registered, built: false, mounted, state: registered.state };
    }
    if (registered) {
      try {
        this.delete(space, registered, '[delete] never formatted');
      } catch (error) {
        // The driver may still be at work on the file.
        this.deps.log(`build refused: what the last one has left can't be removed · ${describeFault(error)}`);
        return null;
      }
    }

    const size = this.sizeOfNewSpace(target);
    if ('freeMb' in size) {
      this.deps.log(`build refused: ${size.freeMb} MiB are free, ${WORKSPACE_MIN_ALLOC_GB} GiB needed`);
      return 'too-small';
    }
    if (!(await this.makeRoom(opening, BEFORE_BUILD_MS))) return null;
    const nAllocSizeBytes = BigInt(size.allocMb * MIB);
    const result = await client.onActivationSuccess({
      cardSerial,
      nAllocSizeBytes,
      driveLetter: `${opening.letter}:`,
    });
    if (!result?.mounted) return result;
    if (!(await probeDriveReadable(opening.letter, this.probes, POST_BUILD_CHECK_MS))) {
      return { ...result, mounted: false, state: 'formatted-dismounted' };
    }
    opening.finish();
    return result;
  }

  private async mountAndCheck(space: CardSpace, opening: Opening): Promise<WorkspaceRestoreResult> {
    const partition = space.space();
    // A build may have opened it while this waited for its turn.
    if (partition && this.drive.usable() === stripColon(partition.driveLetter)) {
      return { kind: 'restored', partition, driveLetter: partition.driveLetter };
    }
    let result = await this.mount(space, opening);
    if (result.kind !== 'restored') return result;
    if (!(await probeDriveReadable(opening.letter, this.probes))) {
      // A raw volume is never mounted a second time.
      if ((await classifyMountedVolume(opening.letter, this.probes)) === 'raw') return NOT_OPENED;
      if (await this.drive.forceOff(opening.letter)) await this.probes.pause(BEFORE_SECOND_MOUNT_MS);
      result = await space.client.restoreOnStartup(space.serial);
      if (result.kind !== 'restored') return result;
      if ((await classifyMountedVolume(opening.letter, this.probes)) !== 'readable') return NOT_OPENED;
    }
    opening.finish();
    return result;
  }

  private async mount({ client, serial }: CardSpace, opening: Opening): Promise<WorkspaceRestoreResult> {
    const result = await client.restoreOnStartup(serial);
    if (result.kind === 'restored') opening.letter = stripColon(result.driveLetter);
    if (result.kind !== 'drive-occupied') return result;
    const taken = stripColon(result.occupiedDriveLetter);
    opening.letter = taken;
    if (!(await this.makeRoom(opening, BEFORE_RESTORE_MS))) return result;
    // Before the mount: the next start must find a drive that outlives this one.
    if (opening.letter !== taken)
      client.amend(result.partition.partitionId, { driveLetter: `${opening.letter}:` });
    return client.restoreOnStartup(serial);
  }

  /** Frees the opening's letter of a drive of ours, or leaves it to another drive and takes a free one. */
  private async makeRoom(opening: Opening, settleMs: number): Promise<boolean> {
    const { letter } = opening;
    if (this.rootExists(letter) && (await this.drive.forceOff(letter))) await this.probes.pause(settleMs);
    if (!this.rootExists(letter)) return true;
    const free = this.freeLetter();
    const isOurs = this.drive.holds(letter);
    if (isOurs || this.rootExists(free)) {
      this.deps.log(`not mounted: ${isOurs ? `${letter}: could not be closed` : 'no drive letter is free'}`);
      return false;
    }
    this.deps.log(`${letter}: is another drive, the space goes to ${free}:`);
    opening.letter = free;
    return true;
  }

  private sizeOfNewSpace(target?: SpaceProposal): { allocMb: number } | { freeMb: number } {
    const { allocSizeBytes, installDir, files } = this.deps;
    if (allocSizeBytes) return { allocMb: Number(allocSizeBytes / BigInt(MIB)) };
    if (target) return { allocMb: target.capacityGb * GB_TO_MB };
    const allocation = selectWorkspaceAllocMb(driveFreeMbOf(installDir, files));
    return allocation.kind === 'probe-failed'
      ? { allocMb: WORKSPACE_ALLOC_LADDER_GB[0] * GB_TO_MB }
      : allocation;
  }

  private freeLetter(): string {
    return selectFreeDriveLetter(this.preferredLetter, this.rootExists);
  }

  private readonly rootExists = (drive: string): boolean => this.deps.files.existsSync(rootOf(drive));
}
