import type { Cancellable, Unsubscribe } from '.';

/** Listeners of one event, called in the order in which they came. */
export class Signal<T = void> {
  private readonly listeners = new Set<{ call: (value: T) => void }>();

  on(listener: (value: T) => void): Unsubscribe {
    const entry = { call: listener };
    this.listeners.add(entry);
    return () => this.listeners.delete(entry);
  }

  raise(value: T): void {
    for (const entry of [...this.listeners]) entry.call(value);
  }
}

/** Asks all listeners; gives false when one of them cancelled. */
export function mayGoOn(signal: Signal<Cancellable>): boolean {
  let allowed = true;
  signal.raise({
    cancel: () => {
      allowed = false;
    },
  });
  return allowed;
}
