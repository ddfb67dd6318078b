import { releaseIndex, withoutIndex } from './device-indexes';
import { messageOf } from './errors';
import type {
  DeletionTombstone,
  MetaSidecarStore,
  PartitionMeta,
  RegistrySnapshot,
  RegistryStore,
} from './records';
import { readSnapshot, writeSnapshot } from './registry';
import { buildMetaSidecarFile, withStatus } from './sidecar';

const MOST_PASSES = 8;

export interface WorkspaceFilePort {
  fileExists(path: string): boolean;
  /** Nothing there is fine. */
  deleteFile(path: string): void;
}

export interface DeleteRunnerDeps {
  registry: RegistryStore;
  sidecars: MetaSidecarStore;
  files: WorkspaceFilePort;
  now?: () => number;
  deleterPid?: number;
  nextTxnId?: () => string;
}

export type DeleteOutcome =
  /** The index is -1 when the partition was gone already. */
  | { kind: 'deleted' | 'resumed-deleted'; partitionId: string; nDeviceIndex: number; indexReleased: true }
  | { kind: 'not-found'; partitionId: string }
  | { kind: 'blocked'; partitionId: string; reason: string };

type Mode = 'delete' | 'resume';

const blocked = (partitionId: string, reason: string): DeleteOutcome => ({
  kind: 'blocked',
  partitionId,
  reason,
});

function deleted(partitionId: string, nDeviceIndex: number, mode: Mode): DeleteOutcome {
  return {
    kind: mode === 'delete' ? 'deleted' : 'resumed-deleted',
    partitionId,
    nDeviceIndex,
    indexReleased: true,
  };
}

/**
 * Removes a dismounted partition with its files. The registry always names the next step, so that a deletion can go
 * on wherever it was cut off. A write or a removal that fails is thrown.
 */
export class DeleteTransactionRunner {
  private readonly now: () => number;
  private transactions = 0;

  constructor(private readonly deps: DeleteRunnerDeps) {
    this.now = deps.now ?? Date.now;
  }

  runDelete(partitionId: string): DeleteOutcome {
    const { snapshot, partition } = this.find(partitionId);
    if (!snapshot) return blocked(partitionId, 'registry-not-readable');
    if (!partition) return { kind: 'not-found', partitionId };
    this.persist(snapshot, {
      ...this.markMetaDeleting(partition),
      deletionTombstone: this.newTombstone(false),
    });
    return this.advanceFromTombstone(partitionId, 'delete');
  }

  resumeDelete(partitionId: string): DeleteOutcome {
    const { snapshot, partition } = this.find(partitionId);
    if (!snapshot) return blocked(partitionId, 'registry-not-readable');
    if (!partition) return { kind: 'not-found', partitionId };
    if (!partition.deletionTombstone) {
      if (partition.metaSidecar.status !== 'deleting') return { kind: 'not-found', partitionId };
      const datDeleted = !this.deps.files.fileExists(partition.lpFileName);
      this.persist(snapshot, { ...partition, deletionTombstone: this.newTombstone(datDeleted) });
    }
    return this.advanceFromTombstone(partitionId, 'resume');
  }

  /** May be called again at any time. */
  advanceFromTombstone(partitionId: string, mode: Mode): DeleteOutcome {
    for (let pass = 0; pass < MOST_PASSES; pass++) {
      const { snapshot, partition } = this.find(partitionId);
      if (!snapshot) return blocked(partitionId, 'registry-not-readable');
      if (!partition) return deleted(partitionId, -1, mode);
      const tombstone = partition.deletionTombstone;
      if (!tombstone) return blocked(partitionId, 'no-tombstone');
      if (tombstone.step === 'remove-partition') return this.finalizeRemove(snapshot, partition, mode);
      const progress = this.takeStep(tombstone.step, partition);
      if (!progress) return blocked(partitionId, `unknown-step:${tombstone.step}`);
      this.persist(snapshot, { ...partition, deletionTombstone: { ...tombstone, ...progress } });
    }
    return blocked(partitionId, 'resume-guard-exceeded');
  }

  finalizeRemove(snapshot: RegistrySnapshot, partition: PartitionMeta, mode: Mode): DeleteOutcome {
    const { partitionId, nDeviceIndex, deletionTombstone: tombstone } = partition;
    let { indexSets } = snapshot;
    try {
      // Its index was reserved for a volume that nobody knew of: it goes with the file.
      if (partition.state === 'format-uncertain') indexSets = withoutIndex(indexSets, nDeviceIndex);
      indexSets = releaseIndex(indexSets, nDeviceIndex, {
        datDeleted: !this.deps.files.fileExists(partition.lpFileName),
        tombstoneQuorumConfirmed: tombstone?.quorumConfirmed === true && tombstone.datDeleted,
        metaDeleted: this.deps.sidecars.read(partition.metaSidecar.sidecarPath) === null,
        cardSerialMatches: snapshot.cardSerial === partition.cardSerial,
      });
    } catch (error) {
      return blocked(partitionId, messageOf(error));
    }
    const { cardSerial, lastActivePartitionId } = snapshot;
    writeSnapshot(this.deps.registry, {
      cardSerial,
      partitions: snapshot.partitions.filter((other) => other.partitionId !== partitionId),
      indexSets,
      lastActivePartitionId: lastActivePartitionId === partitionId ? null : lastActivePartitionId,
    });
    return deleted(partitionId, nDeviceIndex, mode);
  }

  /** Gives the partition with its sidecar's new status. */
  markMetaDeleting(partition: PartitionMeta): PartitionMeta {
    const { sidecars } = this.deps;
    const now = this.now();
    const { sidecarPath } = partition.metaSidecar;
    const sidecar = withStatus(
      sidecars.read(sidecarPath) ?? buildMetaSidecarFile(partition),
      'deleting',
      now,
    );
    sidecars.atomicWrite(sidecarPath, sidecar);
    const { checksum, status } = sidecar;
    return { ...partition, metaSidecar: { sidecarPath, checksum, status, statusUpdatedAt: now } };
  }

  persist(snapshot: RegistrySnapshot, updated: PartitionMeta): void {
    const partitions = snapshot.partitions.map((one) =>
      one.partitionId === updated.partitionId ? updated : one,
    );
    writeSnapshot(this.deps.registry, { ...snapshot, partitions });
  }

  /** Gives what changes in the tombstone; null for a step that isn't known. */
  private takeStep(step: string, partition: PartitionMeta): Partial<DeletionTombstone> | null {
    switch (step) {
      case 'write-tombstone':
        return { quorumConfirmed: true, step: 'delete-dat' };
      case 'delete-dat':
        this.deps.files.deleteFile(partition.lpFileName);
        return { datDeleted: true, step: 'delete-meta' };
      case 'confirm-dat-deleted':
        return { datDeleted: true, step: 'delete-meta' };
      case 'delete-meta':
        this.deps.sidecars.delete(partition.metaSidecar.sidecarPath);
        return { step: 'remove-partition' };
      default:
        return null;
    }
  }

  private find(partitionId: string) {
    const { snapshot } = readSnapshot(this.deps.registry, this.deps.sidecars);
    return { snapshot, partition: snapshot?.partitions.find((one) => one.partitionId === partitionId) };
  }

  private newTombstone(datDeleted: boolean): DeletionTombstone {
    this.transactions += 1;
    return {
      startedAt: this.now(),
      deleterPid: this.deps.deleterPid ?? 0,
      deleteTxnId: this.deps.nextTxnId?.() ?? `deltxn-${this.now()}-${this.transactions}`,
      status: 'in-progress',
      step: datDeleted ? 'delete-meta' : 'delete-dat',
      quorumConfirmed: true,
      datDeleted,
    };
  }
}
