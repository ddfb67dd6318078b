/*
 * Takes a card's space from no record at all to a mounted drive, and back to dismounted when the
 * card goes. A build writes sidecar and registry before it formats, and then records each state as
 * it is reached. A startup restore rules out the reasons not to mount and then joins the same
 * mount path as a build. No partition is kept in memory between calls: build, restore, card
 * removal and amend each read the registry afresh, and the index sets are handed from step to
 * step.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { allocateIndex, emptyIndexSets, reserveIndex, withoutIndex } from './device-indexes';
import { F02aError, F02bError, type VolumeErrorKind, WorkspaceVolumeError } from './errors';
import type { MountReason, VolumeMount, WorkspaceClientDeps } from './ports';
import type {
  FullPartitionEntry,
  IndexSets,
  MetaSidecarStore,
  PartitionMeta,
  PartitionState,
  RegistryStore,
} from './records';
import { arbitrateRead, entryToMeta, writeSnapshot } from './registry';
import { buildMetaSidecarFile, metaSidecarPathOf, verifyMetaChecksum } from './sidecar';

const MIB = 1024n * 1024n;
const DEFAULT_NAME = '工作资料';
const DEFAULT_DRIVE = 'E:';
/**
 * 524,288 MiB / 1,024 = 512 GiB.
 */
const DEFAULT_SIZE_MIB = 524_288;
/**
 * Counted in UTF-16 code units after trimming, so a character outside the basic plane counts as
 * two.
 */
const LONGEST_NAME = 32;

/** After these the volume may or may not have been made. */
const UNCERTAIN_KINDS: readonly VolumeErrorKind[] = ['COMM_FAIL', 'TIMEOUT', 'DEV_ERR', 'ROM_ERR'];

export interface FirstWorkspaceInput {
  cardSerial: string;
  name?: string;
  driveLetter?: string;
  /**
   * Cut down to whole MiB: 10,000,000 / 1,048,576 gives 9. Left out or zero, it means the default
   * size.
   */
  nAllocSizeBytes?: bigint;
}

export interface PartitionBuildResult {
  partition: PartitionMeta;
  /** Formatted by this very call. */
  built: boolean;
  /**
   * Can be false after a successful format, when only the mount was refused.
   */
  mounted: boolean;
  state: PartitionState;
  /** What the driver has refused to mount it for. */
  refusal?: VolumeErrorKind;
}

export type WorkspaceRestoreResult =
  /** The driver has mounted the file. */
  | { kind: 'restored'; partition: PartitionMeta; driveLetter: string }
  | { kind: 'reconcile-required'; reason: 'registry-lost' | 'serial-mismatch' }
  | {
      kind: 'no-active-mounted';
      reason: 'layer-2b' | 'no-partitions' | 'not-present' | 'no-last-active' | 'disk-full';
    }
  | { kind: 'error'; partitionId: string; reason: 'file-missing' | 'meta-corrupt' }
  | { kind: 'drive-occupied'; partition: PartitionMeta; occupiedDriveLetter: string };

export interface CardRemovedResult {
  /** Ids of the partitions. */
  dismounted: string[];
}

/**
 * Anything but ASCII letters, digits, underscore, dot and hyphen becomes an underscore: "AB 12/3"
 * gives "AB_12_3.vhdx".
 */
export const spaceFileName = (cardSerial: string): string => `${cardSerial.replace(/[^\w.-]/g, '_')}.vhdx`;

/**
 * Turns a rejection into false, so that a failed dismount doesn't end the loop in onCardRemoved.
 */
const succeeds = (work: Promise<unknown>) =>
  work.then(
    () => true,
    () => false,
  );

/** Builds, mounts and dismounts the space in one card's folder, and keeps its records. Callers order the calls. */
export class WorkspaceLifecycleClient {
  private readonly now: () => number;

  constructor(
    private readonly deps: WorkspaceClientDeps,
    private readonly registry: RegistryStore,
    private readonly sidecars: MetaSidecarStore,
  ) {
    // With an empty folder the path built in newPartition would start at the root.
    if (!deps.installDir?.trim()) {
      throw new F02aError('INSTALL_DIR_MISSING', 'installDir 必填（决策② 安装目录建盘）');
    }
    this.now = deps.now ?? Date.now;
  }

  /** Never over a space file while the registry can't tell what it is. */
  async createFirstWorkspace(input: FirstWorkspaceInput): Promise<PartitionBuildResult> {
    // Trimmed before it is measured, so a name of spaces alone has length 0 and is refused before
    // anything is read or written.
    const name = (input.name ?? DEFAULT_NAME).trim();
    if (name.length < 1 || name.length > LONGEST_NAME)
      throw new F02aError('NAME_INVALID', 'name 需 1-32 字符');

    const { full } = arbitrateRead(this.registry);
    const existing = full?.partitions.find((entry) => entry.cardSerial === input.cardSerial);
    // A record in any state ends the call, 'unformatted' and 'format-uncertain' included, so a
    // repeated call neither formats nor mounts. The result repeats the recorded state without
    // asking the driver.
    if (existing) {
      const { partitionId, state } = existing;
      this.deps.audit?.({ type: 'first-build-skipped', partitionId, reason: 'already-exists' });
      return { partition: this.entryToMeta(existing), built: false, mounted: state === 'mounted', state };
    }

    const { index, sets } = this.allocate(full?.indexSets ?? emptyIndexSets());
    const planned = this.newPartition(input, name, index);
    // The full copy is null when it is unreadable, but also when the copies disagree. Stopping
    // here keeps the sidecar beside an existing file from being overwritten.
    if (full === null && this.deps.probe?.volumeFileExists(planned.lpFileName))
      throw new F02aError('REGISTRY_UNREADABLE', 'a space file lies here that no registry vouches for');
    const partition = this.withSidecar(planned);
    // Recorded as 'unformatted' before the driver is called: if the process dies during the
    // format, the index and the path are already on record.
    this.record(partition, sets);
    this.deps.audit?.({ type: 'created', partitionId: partition.partitionId, nDeviceIndex: index });

    try {
      // For the default size this is 524,288 * 1,048,576 = 549,755,813,888 bytes.
      const allocSizeBytes = BigInt(partition.nAllocSize) * MIB;
      await this.deps.volume.format({ ...this.volumeOf(partition), allocSizeBytes });
    } catch (error) {
      return this.handleFormatFailure(error, partition, sets);
    }
    // Recorded before the mount, so that after a refused mount the entry is in a state that
    // restoreOnStartup accepts.
    const formatted = this.changed(partition, { state: 'formatted-dismounted' });
    this.record(formatted, sets);
    return this.mountAndActivate(formatted, sets, 'first-build');
  }

  /** Null for a build that failed in any way: the card's activation stands all the same. */
  onActivationSuccess(input: FirstWorkspaceInput): Promise<PartitionBuildResult | null> {
    // An async method also delivers its validation errors as rejections, so they end up here too.
    // An uncertain format is no rejection: it resolves with built false.
    return this.createFirstWorkspace(input).catch(() => null);
  }

  /**
   * Either keeps the records or undoes them. A TIMEOUT, or any kind with the space file present,
   * returns normally as 'format-uncertain'; INVLID_PARAM with no file found removes the records
   * and throws BUILD_ROLLED_BACK.
   */
  handleFormatFailure(error: unknown, partition: PartitionMeta, sets: IndexSets): PartitionBuildResult {
    // An error of another class counts as DEV_ERR and therefore as uncertain, so it never leads to
    // a rollback.
    const kind = error instanceof WorkspaceVolumeError ? error.kind : 'DEV_ERR';
    const { partitionId, cardSerial, nDeviceIndex, lpFileName, metaSidecar } = partition;
    // Also after a refusal: an earlier call that got no answer can have made the file meanwhile.
    if (UNCERTAIN_KINDS.includes(kind) || this.deps.probe?.volumeFileExists(lpFileName)) {
      const state = 'format-uncertain';
      const reserved = reserveIndex(sets, nDeviceIndex, state, this.now());
      // The status is among the sidecar's checked fields, so the sidecar has to be written again
      // with a new checksum; state and status then say the same.
      const uncertain = this.withSidecar(
        this.changed(partition, {
          state,
          metaSidecar: { ...metaSidecar, status: state, statusUpdatedAt: this.now() },
        }),
      );
      this.record(uncertain, reserved);
      this.deps.audit?.({ type: 'format-uncertain', partitionId, nDeviceIndex, kind });
      return { partition: uncertain, built: false, mounted: false, state };
    }

    this.sidecars.delete(metaSidecar.sidecarPath);
    const indexSets = withoutIndex(sets, nDeviceIndex);
    // If this write fails, its F02bError reaches the caller in place of the rollback error below.
    writeSnapshot(this.registry, { cardSerial, partitions: [], indexSets, lastActivePartitionId: null });
    this.deps.audit?.({ type: 'create-rolled-back', nDeviceIndex, kind });
    // A version mismatch keeps its own code, so that callers can tell it from the other kinds,
    // which appear only in the message.
    throw kind === 'DRIVER_VERSION_MISMATCH'
      ? new F02aError(kind, '驱动版本不配套 · 请升级Corvel驱动后重试建盘')
      : new F02aError('BUILD_ROLLED_BACK', `Format ${kind} · 已安全回滚`);
  }

  /** Throws when the registry can't be written, with the volume mounted. */
  async mountAndActivate(
    partition: PartitionMeta,
    sets: IndexSets,
    reason: MountReason,
  ): Promise<PartitionBuildResult> {
    const { partitionId, name, driveLetter } = partition;
    try {
      await this.deps.volume.mount(this.volumeOf(partition));
    } catch (error) {
      // A refusal is returned, not thrown, because the formatted volume still stands. An error of
      // another class leaves the refusal undefined.
      const refusal = error instanceof WorkspaceVolumeError ? error.kind : undefined;
      return { partition, built: true, mounted: false, state: 'formatted-dismounted', refusal };
    }
    await this.settle(driveLetter);
    await this.deps.waitVolumeReady?.(driveLetter);

    const mounted = this.changed(partition, { state: 'mounted' });
    // Recorded before the activation, so that nobody hears of a mount whose record couldn't be
    // written.
    this.record(mounted, sets);
    this.deps.f03.activate({ workspaceId: partitionId, name, driveLetter, partitionId });
    this.deps.audit?.({ type: 'mounted', partitionId, driveLetter, reason });
    return { partition: mounted, built: true, mounted: true, state: 'mounted' };
  }

  /**
   * The first check that fails decides the result, and none of them writes anything. The registry
   * is judged first, then the card, the entry, the space file, its sidecar and the drive letter.
   */
  async restoreOnStartup(cardSerial: string): Promise<WorkspaceRestoreResult> {
    const { probe } = this.deps;
    const { full, reconcileRequired } = arbitrateRead(this.registry);
    if (reconcileRequired) return { kind: 'reconcile-required', reason: 'registry-lost' };
    if (!full) return { kind: 'no-active-mounted', reason: 'layer-2b' };
    if (full.cardSerial !== cardSerial) return { kind: 'reconcile-required', reason: 'serial-mismatch' };
    if (full.partitions.length === 0) return { kind: 'no-active-mounted', reason: 'no-partitions' };
    if (probe && !probe.cardPresentActive(cardSerial))
      return { kind: 'no-active-mounted', reason: 'not-present' };

    const entry = full.partitions.find(({ partitionId }) => partitionId === full.lastActivePartitionId);
    // 'mounted' is accepted too, since that record outlives a process that ended without
    // dismounting. A missing entry and the two other states stop here.
    if (entry?.state !== 'formatted-dismounted' && entry?.state !== 'mounted') {
      return { kind: 'no-active-mounted', reason: 'no-last-active' };
    }
    const partition = this.entryToMeta(entry);
    const { partitionId, lpFileName, driveLetter } = partition;
    if (probe && !probe.volumeFileExists(lpFileName))
      return { kind: 'error', partitionId, reason: 'file-missing' };
    const sidecar = this.sidecars.read(partition.metaSidecar.sidecarPath);
    // entryToMeta doesn't verify the checksum, so the sidecar is read again for it. A missing
    // sidecar is reported as corrupt as well.
    if (!sidecar || !verifyMetaChecksum(sidecar))
      return { kind: 'error', partitionId, reason: 'meta-corrupt' };
    if (probe?.osDriveLetterOccupied(driveLetter)) {
      return { kind: 'drive-occupied', partition, occupiedDriveLetter: driveLetter };
    }

    const result = await this.mountAndActivate(partition, full.indexSets, 'startup-restore');
    if (!result.mounted) {
      // Only a lack of space is told apart; each other refusal is reported as 'no-last-active'.
      const reason = result.refusal === 'SPACE_INSUFFICIENT' ? 'disk-full' : 'no-last-active';
      return { kind: 'no-active-mounted', reason };
    }
    this.deps.audit?.({ type: 'startup-restored', partitionId, driveLetter });
    return { kind: 'restored', partition: result.partition, driveLetter };
  }

  /** Throws only when the registry can't be written. */
  async onCardRemoved(): Promise<CardRemovedResult> {
    const { volume, f03, verifyDrivePlaintextInaccessible } = this.deps;
    const dismounted: string[] = [];
    // The list is read once, while amend reads the registry again on each turn and so keeps what
    // earlier turns wrote.
    for (const { partitionId, driveLetter, state } of arbitrateRead(this.registry).full?.partitions ?? []) {
      if (state !== 'mounted') continue;
      // The outcome goes only into the audit event: the state is amended and the id listed even
      // when the driver fails.
      const done = await succeeds(volume.dismount(driveLetter, true));
      this.amend(partitionId, { state: 'formatted-dismounted' });
      f03.deactivate?.(partitionId, 'card-removed');
      // The dismount's outcome stands in only where there is no verifier. A verifier that rejects
      // counts as false, and one that gives true wins over a failed dismount.
      const osVerified = (await verifyDrivePlaintextInaccessible?.(driveLetter).catch(() => false)) ?? done;
      this.deps.audit?.({
        type: 'card-removed-dismount',
        partitionId,
        sdk: done ? 'success' : 'fail',
        osVerified,
      });
      dismounted.push(partitionId);
    }
    return { dismounted };
  }

  /** Records that a partition has another state or drive now. */
  amend(partitionId: string, change: Partial<Pick<FullPartitionEntry, 'state' | 'driveLetter'>>): void {
    // Without a usable full copy nothing is changed and nothing thrown. The sidecar needs no
    // update, as it holds neither state nor drive letter.
    const { full } = arbitrateRead(this.registry);
    if (!full) return;
    const partitions = full.partitions.map((entry) =>
      entry.partitionId === partitionId ? { ...entry, ...change, updatedAt: this.now() } : entry,
    );
    writeSnapshot(this.registry, { ...full, partitions });
  }

  entryToMeta(entry: FullPartitionEntry): PartitionMeta {
    return entryToMeta(entry, this.sidecars);
  }

  /**
   * Adds an audit event when the cap is reached; the error itself is passed on unchanged in each
   * case.
   */
  private allocate(sets: IndexSets) {
    try {
      return allocateIndex(sets);
    } catch (error) {
      if (error instanceof F02bError && error.code === 'SINGLE_SPACE_CAP_REACHED') {
        this.deps.audit?.({ type: 'create-rejected', reason: 'single-space-cap' });
      }
      throw error;
    }
  }

  private newPartition(input: FirstWorkspaceInput, name: string, nDeviceIndex: number): PartitionMeta {
    const now = this.now();
    // Trailing slashes of either kind are dropped first: "D:/Spaces//" and serial "AB1" give
    // "D:/Spaces/AB1.vhdx".
    const lpFileName = `${this.deps.installDir.replace(/[\\/]+$/, '')}/${spaceFileName(input.cardSerial)}`;
    return {
      partitionId: (this.deps.uuid ?? randomUUID)(),
      cardSerial: input.cardSerial,
      name,
      nDeviceIndex,
      driveLetter: input.driveLetter ?? DEFAULT_DRIVE,
      lpFileName,
      nAllocSize: input.nAllocSizeBytes ? Number(input.nAllocSizeBytes / MIB) : DEFAULT_SIZE_MIB,
      state: 'unformatted',
      isLastActive: true,
      createdAt: now,
      updatedAt: now,
      metaSidecar: {
        sidecarPath: metaSidecarPathOf(lpFileName),
        checksum: '',
        status: 'active',
        statusUpdatedAt: now,
      },
    };
  }

  private async settle(drive: string): Promise<void> {
    const { mountSettleMs = 0, queryDriverVolumeReady, sleep = pause } = this.deps;
    // A wait of zero or less skips the query too. Only an answer of true cuts the wait short;
    // false, a rejection or no query at all leads to the full wait.
    if (mountSettleMs <= 0 || (await queryDriverVolumeReady?.(drive).catch(() => false))) return;
    await sleep(mountSettleMs);
  }

  /**
   * Only the driver gets the oracle's index; the records keep the registry's own.
   */
  private volumeOf({ lpFileName, nDeviceIndex, driveLetter }: PartitionMeta): VolumeMount {
    return {
      lpFileName,
      deviceIndex: this.deps.deviceIndexOracle?.(nDeviceIndex) ?? nDeviceIndex,
      driveLetter,
    };
  }

  private changed(partition: PartitionMeta, change: Partial<PartitionMeta>): PartitionMeta {
    // Makes a copy, and sets updatedAt last so that no change can override it.
    return { ...partition, ...change, updatedAt: this.now() };
  }

  /** Writes the partition's sidecar. */
  private withSidecar(partition: PartitionMeta): PartitionMeta {
    // Callers must go on with the returned copy, because the one passed in still carries the
    // former checksum.
    const sidecar = buildMetaSidecarFile(partition);
    this.sidecars.atomicWrite(partition.metaSidecar.sidecarPath, sidecar);
    return { ...partition, metaSidecar: { ...partition.metaSidecar, checksum: sidecar.checksum } };
  }

  /**
   * Replaces the whole registry contents: this partition becomes the only entry and the last
   * active one. Throws when the full copy or both redacted copies can't be written.
   */
  private record(partition: PartitionMeta, indexSets: IndexSets): void {
    const { cardSerial, partitionId } = partition;
    writeSnapshot(this.registry, {
      cardSerial,
      partitions: [partition],
      indexSets,
      lastActivePartitionId: partitionId,
    });
  }
}
