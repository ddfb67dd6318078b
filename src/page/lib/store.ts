import { useSyncExternalStore } from 'react';

/** A value that is replaced as a whole, and that components can follow in part. */
export class Store<State> {
  private readonly listeners = new Set<() => void>();

  constructor(private current: State) {}

  get state(): State {
    return this.current;
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  protected change(values: Partial<State>): void {
    this.current = { ...this.current, ...values };
    for (const listener of [...this.listeners]) listener();
  }
}

/** `select` picks something that is there; it builds nothing new. */
export function useStore<State, Part>(store: Store<State>, select: (state: State) => Part): Part {
  return useSyncExternalStore(store.subscribe, () => select(store.state));
}
