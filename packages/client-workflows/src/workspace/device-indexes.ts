import { F02bError } from './errors';
import type { IndexSets } from './records';

export const INDEX_INFRA_MAX = 10;
/** A card has one space on a computer. */
export const SINGLE_SPACE_CAP = 1;

/** All must hold before an index may be given out again. */
export interface IndexReleaseProof {
  datDeleted: boolean;
  tombstoneQuorumConfirmed: boolean;
  metaDeleted: boolean;
  cardSerialMatches: boolean;
}

export const emptyIndexSets = (): IndexSets => ({
  freeIndexPool: [],
  allocatedIndexes: [],
  reservedIndexes: [],
});

const reservedOf = (sets: IndexSets) => sets.reservedIndexes.map(({ index }) => index);
const occupiedOf = (sets: IndexSets) => [...sets.allocatedIndexes, ...reservedOf(sets)];
const allOf = (sets: IndexSets) => [...sets.freeIndexPool, ...occupiedOf(sets)];
const adding = (indexes: number[], index: number) => [...indexes, index].sort((a, b) => a - b);

export const unionIndexes = (sets: IndexSets): number[] => [...new Set(allOf(sets))];

export function assertIndexInvariants(sets: IndexSets): void {
  const all = allOf(sets);
  for (const index of all) {
    if (!Number.isInteger(index) || index < 0 || index >= INDEX_INFRA_MAX) {
      throw new F02bError('INDEX_INVARIANT_VIOLATION', `index ${index} 越界 [0..9]`);
    }
  }
  if (new Set(all).size < all.length) {
    throw new F02bError('INDEX_INVARIANT_VIOLATION', '三集合非互斥（index 重复）');
  }
}

function checked(sets: IndexSets): IndexSets {
  assertIndexInvariants(sets);
  return sets;
}

/** The sets with the index in none of them. */
export function withoutIndex(sets: IndexSets, index: number): IndexSets {
  return {
    freeIndexPool: sets.freeIndexPool.filter((other) => other !== index),
    allocatedIndexes: sets.allocatedIndexes.filter((other) => other !== index),
    reservedIndexes: sets.reservedIndexes.filter((other) => other.index !== index),
  };
}

export function allocateIndex(
  sets: IndexSets,
  { productCap = true } = {},
): { index: number; sets: IndexSets } {
  const occupied = occupiedOf(checked(sets));
  if (productCap && occupied.length >= SINGLE_SPACE_CAP) {
    throw new F02bError('SINGLE_SPACE_CAP_REACHED', `单空间产品门限：已有 ${occupied.length} 个空间`);
  }
  if (unionIndexes(sets).length >= INDEX_INFRA_MAX) {
    throw new F02bError('INDEX_POOL_EXHAUSTED', 'nDeviceIndex 已满（10）');
  }
  const index =
    sets.freeIndexPool.length > 0 ? Math.min(...sets.freeIndexPool) : Math.max(-1, ...occupied) + 1;
  const rest = withoutIndex(sets, index);
  return { index, sets: checked({ ...rest, allocatedIndexes: adding(rest.allocatedIndexes, index) }) };
}

export function releaseIndex(sets: IndexSets, index: number, proof: IndexReleaseProof): IndexSets {
  if (reservedOf(checked(sets)).includes(index)) {
    throw new F02bError('INDEX_RELEASE_GATE_UNMET', `index ${index} 在 reservedIndexes · 不释放`);
  }
  if (!(proof.datDeleted && proof.tombstoneQuorumConfirmed && proof.metaDeleted && proof.cardSerialMatches)) {
    throw new F02bError('INDEX_RELEASE_GATE_UNMET', '五项门锁未全满足 · index 保留 · 不入 freeIndexPool');
  }
  const rest = withoutIndex(sets, index);
  return checked({ ...rest, freeIndexPool: adding(rest.freeIndexPool, index) });
}

/** Keeps an index from ever being given out, for a volume that may or may not exist. */
export function reserveIndex(sets: IndexSets, index: number, reason: string, reservedAt: number): IndexSets {
  if (reservedOf(checked(sets)).includes(index)) return sets;
  const rest = withoutIndex(sets, index);
  const reservedIndexes = [...rest.reservedIndexes, { index, reason, reservedAt }];
  return checked({ ...rest, reservedIndexes: reservedIndexes.sort((a, b) => a.index - b.index) });
}
