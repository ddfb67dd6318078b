/** The registry lies in three copies: written one after the other, the full one first, and compared when read. */
import { F02bError, messageOf } from './errors';
import type {
  FullPartitionEntry,
  MetaSidecarStore,
  PartitionMeta,
  RedactedPartitionEntry,
  RegistryCopies,
  RegistryCopy,
  RegistrySnapshot,
  RegistryStore,
} from './records';
import { hashName, metaSidecarPathOf, verifyMetaChecksum, withOwner } from './sidecar';

const DAY_MS = 86_400_000;
const REDACTED_KINDS = ['redacted-public', 'portable-backup'] as const;
export const REGISTRY_KINDS = ['full', ...REDACTED_KINDS] as const;

type NameHasher = (name: string) => string;
/** A snapshot, or a full copy as it was read. */
type RegistryContents = Omit<RegistryCopies['full'], 'kind'>;

export interface QuorumWriteResult {
  written: number;
  fullWritten: true;
  /** One of the redacted copies was not written. */
  degraded: boolean;
}

export interface RegistryArbitration {
  /** 1: the full copy and another agree. 2a: the full copy alone. 2b: only others. 3: none, or they disagree. */
  layer: '1' | '2a' | '2b' | '3';
  full: RegistryCopies['full'] | null;
  allowRestoreMount: boolean;
  crossCheckPending: boolean;
  reconcileRequired: boolean;
}

export const toDayGranularity = (ms: number): number => Math.floor(ms / DAY_MS) * DAY_MS;

export function toFullEntry(partition: FullPartitionEntry): FullPartitionEntry {
  return {
    partitionId: partition.partitionId,
    cardSerial: partition.cardSerial,
    name: partition.name,
    nDeviceIndex: partition.nDeviceIndex,
    driveLetter: partition.driveLetter,
    lpFileName: partition.lpFileName,
    nAllocSize: partition.nAllocSize,
    state: partition.state,
    isLastActive: partition.isLastActive,
    createdAt: partition.createdAt,
    updatedAt: partition.updatedAt,
    ...(partition.deletionTombstone && { deletionTombstone: partition.deletionTombstone }),
  };
}

export function toRedactedEntry(partition: FullPartitionEntry, nameHash: string): RedactedPartitionEntry {
  return {
    partitionId: partition.partitionId,
    cardSerial: partition.cardSerial,
    nameHash,
    nDeviceIndex: partition.nDeviceIndex,
    nAllocSize: partition.nAllocSize,
    state: partition.state,
    createdAt: toDayGranularity(partition.createdAt),
    updatedAt: toDayGranularity(partition.updatedAt),
  };
}

export function deriveCopies(snapshot: RegistryContents, nameHashOf: NameHasher): RegistryCopies {
  const { cardSerial, indexSets, lastActivePartitionId } = snapshot;
  const entries = snapshot.partitions.map(toFullEntry);
  const partitions = entries.map((entry) => toRedactedEntry(entry, nameHashOf(entry.name)));
  return {
    full: { kind: 'full', cardSerial, partitions: entries, indexSets, lastActivePartitionId },
    'redacted-public': { kind: 'redacted-public', cardSerial, partitions },
    'portable-backup': { kind: 'portable-backup', cardSerial, partitions, indexSets },
  };
}

/** Gives how many were written. */
function writeRedacted(store: RegistryStore, copies: RegistryCopies): number {
  let written = 0;
  for (const kind of REDACTED_KINDS) {
    try {
      store.write(kind, copies[kind]);
      written += 1;
    } catch {
      // One of the two is enough.
    }
  }
  return written;
}

export function quorumWrite(
  store: RegistryStore,
  snapshot: RegistryContents,
  nameHashOf: NameHasher,
): QuorumWriteResult {
  const copies = deriveCopies(snapshot, nameHashOf);
  try {
    store.write('full', copies.full);
  } catch (error) {
    throw new F02bError('REGISTRY_QUORUM_WRITE_FAILED', `full 副本写失败：${messageOf(error)}`);
  }
  const redacted = writeRedacted(store, copies);
  if (redacted === 0) {
    throw new F02bError('REGISTRY_QUORUM_WRITE_FAILED', 'quorum 未达（仅 1/3 · 需 ≥2 且含 full）');
  }
  return { written: 1 + redacted, fullWritten: true, degraded: redacted < REDACTED_KINDS.length };
}

export function writeSnapshot(store: RegistryStore, snapshot: RegistryContents): QuorumWriteResult {
  return quorumWrite(store, snapshot, hashName);
}

/** What the copies must agree on. */
export function copyFingerprint(partitions: RegistryCopy['partitions']): string {
  return partitions
    .map(({ partitionId, nDeviceIndex, state }) => `${partitionId}:${nDeviceIndex}:${state}`)
    .sort()
    .join('|');
}

function readCopies(store: RegistryStore) {
  const first = store.read('full');
  const redacted = REDACTED_KINDS.map((kind) => store.read(kind)).flatMap((read) =>
    read.ok ? [read.copy] : [],
  );
  return {
    full: first.ok && first.copy.kind === 'full' ? first.copy : null,
    redacted,
    anyReadable: first.ok || redacted.length > 0,
  };
}

function arbitration(
  layer: RegistryArbitration['layer'],
  full: RegistryArbitration['full'],
): RegistryArbitration {
  return {
    layer,
    full,
    allowRestoreMount: full !== null,
    crossCheckPending: layer === '2a' || layer === '2b',
    reconcileRequired: layer === '3',
  };
}

export function arbitrateRead(store: RegistryStore): RegistryArbitration {
  const { full, redacted, anyReadable } = readCopies(store);
  if (full === null) return arbitration(anyReadable ? '2b' : '3', null);
  if (redacted.length === 0) return arbitration('2a', full);
  const fingerprint = copyFingerprint(full.partitions);
  const agreed = redacted.some((copy) => copyFingerprint(copy.partitions) === fingerprint);
  return agreed ? arbitration('1', full) : arbitration('3', null);
}

/**
 * Finishes a change of state that was cut off after the full copy, which would lock the space away for good. Does
 * so only when sidecar and redacted copies vouch for the same partition of this card. Gives whether it wrote.
 */
export function finishCutOffWrite(
  store: RegistryStore,
  sidecars: MetaSidecarStore,
  cardSerial: string,
): boolean {
  const { full, redacted } = readCopies(store);
  const entry = full?.partitions[0];
  if (!full || !entry || full.cardSerial !== cardSerial || entry.cardSerial !== cardSerial) return false;
  // No change leads to this state: such a copy is older than the others, and a build would remove the file.
  if (entry.state === 'unformatted') return false;
  const isSame = (other: { partitionId: string; nDeviceIndex: number }) =>
    other.partitionId === entry.partitionId && other.nDeviceIndex === entry.nDeviceIndex;
  const sidecar = sidecars.read(metaSidecarPathOf(entry.lpFileName));
  if (!sidecar || !verifyMetaChecksum(sidecar) || !isSame(sidecar) || sidecar.cardSerial !== cardSerial)
    return false;
  if (!redacted.every((copy) => copy.partitions.some(isSame))) return false;
  return writeRedacted(store, deriveCopies(full, hashName)) > 0;
}

/**
 * Registers one card's space for another, and can be made again wherever it was cut off. Gives false for records that
 * are neither card's. Throws when they can't be written.
 */
export function changeOwner(
  store: RegistryStore,
  sidecars: MetaSidecarStore,
  { from, to }: { from: string; to: string },
): boolean {
  const { full } = arbitrateRead(store);
  if (full?.cardSerial !== from && full?.cardSerial !== to) return false;
  for (const { lpFileName } of full.partitions) {
    const path = metaSidecarPathOf(lpFileName);
    const sidecar = sidecars.read(path);
    // A damaged one stays as it is, and tells so at the next opening.
    if (sidecar?.cardSerial === from && verifyMetaChecksum(sidecar))
      sidecars.atomicWrite(path, withOwner(sidecar, to));
  }
  const partitions = full.partitions.map((entry) => ({ ...entry, cardSerial: to }));
  writeSnapshot(store, { ...full, cardSerial: to, partitions });
  return true;
}

/** The sidecar's checksum is not looked at here. */
export function entryToMeta(entry: FullPartitionEntry, sidecars: MetaSidecarStore): PartitionMeta {
  const sidecarPath = metaSidecarPathOf(entry.lpFileName);
  const sidecar = sidecars.read(sidecarPath);
  const metaSidecar = {
    sidecarPath,
    checksum: sidecar?.checksum ?? '',
    status: sidecar?.status ?? 'active',
    statusUpdatedAt: sidecar?.statusUpdatedAt ?? entry.updatedAt,
  };
  return { ...toFullEntry(entry), metaSidecar };
}

export function readSnapshot(
  store: RegistryStore,
  sidecars: MetaSidecarStore,
): { arbitration: RegistryArbitration; snapshot: RegistrySnapshot | null } {
  const arbitration = arbitrateRead(store);
  if (arbitration.full === null) return { arbitration, snapshot: null };
  const { cardSerial, indexSets, lastActivePartitionId } = arbitration.full;
  const partitions = arbitration.full.partitions.map((entry) => entryToMeta(entry, sidecars));
  return { arbitration, snapshot: { cardSerial, partitions, indexSets, lastActivePartitionId } };
}
