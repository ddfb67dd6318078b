import type { Collection, Store } from '../frame/store';

export interface ChangesAsked {
  limit: number;
  /** The number of the last change that the caller has. */
  cursor?: number;
}

export interface ChangesPage<T> {
  records: T[];
  syncCursor: string;
  nextCursor: string | null;
}

/** Numbers every change of a relationship or a conversation. */
export class Changes {
  private readonly counters: Collection<{ last: number }>;

  constructor(store: Store) {
    this.counters = store.collection('counters');
  }

  next(): number {
    const last = (this.counters.get('changes')?.last ?? 0) + 1;
    this.counters.put('changes', { last });
    return last;
  }
}

/** What has changed since the cursor, the oldest change first. */
export function changedSince<T extends { syncRev: number }>(
  all: readonly T[],
  { limit, cursor = 0 }: ChangesAsked,
): ChangesPage<T> {
  const changed = all.filter(({ syncRev }) => syncRev > cursor).sort((a, b) => a.syncRev - b.syncRev);
  const records = changed.slice(0, limit);
  const syncCursor = String(records.at(-1)?.syncRev ?? cursor);
  return { records, syncCursor, nextCursor: changed.length > limit ? syncCursor : null };
}

/** Two people, in no order. */
export interface Pair {
  userIds: readonly [string, string];
}

export const PAIR_INDEXES = {
  one: ({ userIds }: Pair) => userIds[0],
  other: ({ userIds }: Pair) => userIds[1],
};

export function pairsOf<T extends Pair>(
  pairs: Pick<Collection<T, keyof typeof PAIR_INDEXES>, 'where'>,
  userId: string,
): Readonly<T>[] {
  return [...pairs.where('one', userId), ...pairs.where('other', userId)];
}

export function otherOf({ userIds: [one, other] }: Pair, userId: string): string {
  return one === userId ? other : one;
}
