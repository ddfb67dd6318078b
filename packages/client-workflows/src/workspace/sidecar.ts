/*
 * Makes and checks the small record that ties a space file to its partition and card. Building
 * one, changing its status and changing its owner all end in withChecksum, so the checksum covers
 * the new fields, and verification computes it again from the fields as read. The name goes in
 * only as a hash.
 */
import { createHash, createHmac, timingSafeEqual } from 'node:crypto';
import type { MetaSidecarFile, PartitionMeta, SidecarStatus } from './records';

const SCHEMA_VERSION = 2;

type SidecarFields = Omit<MetaSidecarFile, 'checksum'>;

/** In ascending order of their code units. */
const CHECKED_FIELDS: (keyof SidecarFields)[] = [
  'cardSerial',
  'createdAt',
  'nDeviceIndex',
  'nameHash',
  'partitionId',
  'schemaVersion',
  'status',
  'statusUpdatedAt',
];

export const metaSidecarPathOf = (spaceFile: string): string => `${spaceFile}.meta`;

export const hashName = (name: string): string => createHash('sha256').update(name).digest('hex');

/**
 * The array acts as an allow-list and fixes the order of the keys, so equal fields give equal text
 * however the object was put together, and a checksum on it is ignored.
 */
export const canonicalWithoutChecksum = (file: SidecarFields): string => JSON.stringify(file, CHECKED_FIELDS);

export function computeMetaChecksum(file: SidecarFields): string {
  const key = createHash('sha256').update(file.cardSerial).digest();
  return createHmac('sha256', key).update(canonicalWithoutChecksum(file)).digest('hex');
}

const withChecksum = (file: SidecarFields): MetaSidecarFile => ({
  ...file,
  checksum: computeMetaChecksum(file),
});

export function buildMetaSidecarFile(partition: PartitionMeta): MetaSidecarFile {
  return withChecksum({
    schemaVersion: SCHEMA_VERSION,
    partitionId: partition.partitionId,
    cardSerial: partition.cardSerial,
    nameHash: hashName(partition.name),
    nDeviceIndex: partition.nDeviceIndex,
    createdAt: partition.createdAt,
    status: partition.metaSidecar.status,
    statusUpdatedAt: partition.metaSidecar.statusUpdatedAt,
  });
}

export function withStatus(file: MetaSidecarFile, status: SidecarStatus, now: number): MetaSidecarFile {
  return withChecksum({ ...file, status, statusUpdatedAt: now });
}

/**
 * The serial also yields the HMAC key, so the old checksum can't be kept.
 */
export function withOwner(file: MetaSidecarFile, cardSerial: string): MetaSidecarFile {
  return withChecksum({ ...file, cardSerial });
}

/** The file may hold anything that parses. */
export function verifyMetaChecksum(file: MetaSidecarFile): boolean {
  if (typeof file.checksum !== 'string' || typeof file.cardSerial !== 'string') return false;
  const stored = Buffer.from(file.checksum);
  const computed = Buffer.from(computeMetaChecksum(file));
  // timingSafeEqual throws on unequal lengths, so these are compared first.
  return stored.length === computed.length && timingSafeEqual(stored, computed);
}
