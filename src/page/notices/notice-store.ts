import { Store, useStore } from '../lib/store';
import type { Notice } from './notices';

export interface NoticesState {
  /** In the order in which they are shown. */
  items: readonly Notice[];
  /** While conversations aren't available, the list holds none of their notices. */
  restricted: boolean;
  /** Relationship id to the other person's picture. */
  avatars: ReadonlyMap<string, string>;
  /** Fingerprints of what the user has dealt with; lost when the page reloads. */
  seen: ReadonlySet<string>;
  unseen: number;
}

class NoticeStore extends Store<NoticesState> {
  set(values: Partial<Omit<NoticesState, 'unseen'>>): void {
    const { items, seen } = { ...this.state, ...values };
    this.change({ ...values, unseen: items.filter(({ fingerprint }) => !seen.has(fingerprint)).length });
  }
}

const store = new NoticeStore({
  items: [],
  restricted: true,
  avatars: new Map(),
  seen: new Set(),
  unseen: 0,
});
const refreshListeners = new Set<() => void>();

/**
 * A notice that goes away loses its mark: should it come back, it is new again. Not while `isReading`: some notices
 * aren't in the list yet then.
 */
export function publishNotices(items: readonly Notice[], restricted: boolean, isReading = false): void {
  const current = new Set(items.map(({ fingerprint }) => fingerprint));
  const seen = [...store.state.seen].filter((mark) => isReading || current.has(mark));
  store.set({ items, restricted, seen: new Set(seen) });
}

export function setNoticeAvatars(avatars: ReadonlyMap<string, string>): void {
  store.set({ avatars });
}

export function markNoticeSeen(fingerprint: string): void {
  if (!store.state.seen.has(fingerprint)) store.set({ seen: new Set([...store.state.seen, fingerprint]) });
}

/** Asks whoever keeps the list to look again. */
export function requestNoticeRefresh(): void {
  for (const listener of [...refreshListeners]) listener();
}

export function onNoticeRefreshRequest(listener: () => void): () => void {
  refreshListeners.add(listener);
  return () => {
    refreshListeners.delete(listener);
  };
}

export function useNotices(): NoticesState {
  return useStore(store, (state) => state);
}
