import { useSyncExternalStore } from 'react';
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

let state: NoticesState = {
  items: [],
  restricted: true,
  avatars: new Map(),
  seen: new Set(),
  unseen: 0,
};
const changeListeners = new Set<() => void>();
const refreshListeners = new Set<() => void>();

function change(values: Partial<Omit<NoticesState, 'unseen'>>): void {
  const next = { ...state, ...values };
  state = { ...next, unseen: next.items.filter(({ fingerprint }) => !next.seen.has(fingerprint)).length };
  for (const listener of [...changeListeners]) listener();
}

/** A notice that goes away loses its mark: should it come back, it is new again. */
export function publishNotices(items: readonly Notice[], restricted: boolean): void {
  const current = new Set(items.map(({ fingerprint }) => fingerprint));
  change({ items, restricted, seen: new Set([...state.seen].filter((mark) => current.has(mark))) });
}

export function setNoticeAvatars(avatars: ReadonlyMap<string, string>): void {
  change({ avatars });
}

export function markNoticeSeen(fingerprint: string): void {
  if (!state.seen.has(fingerprint)) change({ seen: new Set([...state.seen, fingerprint]) });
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
  return useSyncExternalStore(subscribe, () => state);
}

function subscribe(listener: () => void): () => void {
  changeListeners.add(listener);
  return () => changeListeners.delete(listener);
}
