export type PartitionState = 'unformatted' | 'formatted-dismounted' | 'mounted' | 'format-uncertain';

export type SidecarStatus = 'active' | 'deleting' | 'format-uncertain';

export type DeletionStep =
  | 'write-tombstone'
  | 'delete-dat'
  | 'confirm-dat-deleted'
  | 'delete-meta'
  | 'remove-partition';

/** Stands in a partition's entry while it is being deleted; `step` is what comes next. */
export interface DeletionTombstone {
  startedAt: number;
  deleterPid: number;
  deleteTxnId: string;
  status: 'in-progress';
  step: DeletionStep;
  quorumConfirmed: boolean;
  datDeleted: boolean;
}

/** A card's space as the full copy of the registry has it. Times in milliseconds since the epoch. */
export interface FullPartitionEntry {
  partitionId: string;
  cardSerial: string;
  name: string;
  nDeviceIndex: number;
  /** "M:" */
  driveLetter: string;
  /** Path of the space file. */
  lpFileName: string;
  /** MiB, when it was made: growth doesn't change it. */
  nAllocSize: number;
  state: PartitionState;
  isLastActive: boolean;
  createdAt: number;
  updatedAt: number;
  deletionTombstone?: DeletionTombstone;
}

export interface PartitionMeta extends FullPartitionEntry {
  /** As last read or written; the checksum is empty without a sidecar. */
  metaSidecar: { sidecarPath: string; checksum: string; status: SidecarStatus; statusUpdatedAt: number };
}

/** Without name, place and time of day. */
export interface RedactedPartitionEntry {
  partitionId: string;
  cardSerial: string;
  nameHash: string;
  nDeviceIndex: number;
  nAllocSize: number;
  state: PartitionState;
  createdAt: number;
  updatedAt: number;
}

/** Each ascending; no index stands twice. */
export interface IndexSets {
  freeIndexPool: number[];
  allocatedIndexes: number[];
  reservedIndexes: { index: number; reason: string; reservedAt: number }[];
}

export interface RegistrySnapshot {
  cardSerial: string;
  partitions: PartitionMeta[];
  indexSets: IndexSets;
  lastActivePartitionId: string | null;
}

export interface RegistryCopies {
  full: {
    kind: 'full';
    cardSerial: string;
    partitions: FullPartitionEntry[];
    indexSets: IndexSets;
    lastActivePartitionId: string | null;
  };
  'redacted-public': { kind: 'redacted-public'; cardSerial: string; partitions: RedactedPartitionEntry[] };
  'portable-backup': {
    kind: 'portable-backup';
    cardSerial: string;
    partitions: RedactedPartitionEntry[];
    indexSets: IndexSets;
  };
}

export type RegistryKind = keyof RegistryCopies;
export type RegistryCopy = RegistryCopies[RegistryKind];

export type RegistryReadResult =
  | { ok: true; copy: RegistryCopy }
  | { ok: false; reason: 'missing' | 'corrupt' };

export interface RegistryStore {
  read(kind: RegistryKind): RegistryReadResult;
  /** Whole or not at all; throws when it fails. */
  write(kind: RegistryKind, copy: RegistryCopy): void;
}

/** Lies beside the space file and says whose it is. */
export interface MetaSidecarFile {
  schemaVersion: number;
  partitionId: string;
  cardSerial: string;
  nameHash: string;
  nDeviceIndex: number;
  createdAt: number;
  status: SidecarStatus;
  statusUpdatedAt: number;
  checksum: string;
}

export interface MetaSidecarStore {
  /** Null when it is missing or unreadable. */
  read(path: string): MetaSidecarFile | null;
  atomicWrite(path: string, file: MetaSidecarFile): void;
  /** Nothing there is fine. */
  delete(path: string): void;
  list(dir: string): { path: string; file: MetaSidecarFile }[];
}
