import { GIB, MIB } from '#shared/storage-sizes';

const STEP_GIB = 10;
const LARGEST_GIB = 500;
const WORKING_ROOM = 64 * MIB;
const HEADROOM = 2 * GIB;
/** What a file system keeps of its volume for itself. */
const FILE_SYSTEM_SLACK = 16 * MIB;

export const isGrowTarget = (gib: number): boolean => Number.isInteger(gib / STEP_GIB) && gib <= LARGEST_GIB;

/** In GiB, ascending. */
export function growTargets(currentBytes: number): number[] {
  const all = Array.from({ length: LARGEST_GIB / STEP_GIB }, (_none, index) => (index + 1) * STEP_GIB);
  return all.filter((gib) => gib * GIB > currentBytes);
}

/** Growth may take four fifths of what is free, and must leave room for the rest of the computer. */
export function growAllowed(currentBytes: number, targetBytes: number, usableFreeBytes: number): boolean {
  const delta = targetBytes - currentBytes;
  if (delta <= 0 || targetBytes > LARGEST_GIB * GIB) return false;
  return 5 * delta <= 4 * usableFreeBytes && usableFreeBytes >= delta + WORKING_ROOM + HEADROOM;
}

export const hasReached = (driveTotalBytes: number | null, targetBytes: number): boolean =>
  driveTotalBytes !== null && driveTotalBytes >= targetBytes - FILE_SYSTEM_SLACK;
