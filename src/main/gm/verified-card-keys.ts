import type { GmKeyring } from './key-service';

export interface VerifiedCardKeysDeps {
  /** The verified card's serial, with whatever else the keys belong to (the account, say); null without one. */
  scope: () => string | null;
  /**
   * The ring is over: whatever was opened or kept with it goes too. Its keys are cleared right afterwards,
   * or, when a promise is given, once that has settled.
   */
  onDrop?: () => unknown;
  /** A new scope has begun, and this is its ring. */
  onNew?: (ring: GmKeyring) => void;
}

export interface VerifiedCardKeys {
  /** The same ring for as long as the scope holds; null without a scope. */
  ring(): GmKeyring | null;
  /** Follows a change of scope at once, not only when the ring is next asked for. Without one it does nothing. */
  sync(): void;
}

export function verifiedCardKeys(
  create: () => GmKeyring,
  { scope, onDrop, onNew }: VerifiedCardKeysDeps,
): VerifiedCardKeys {
  let held: { scope: string; ring: GmKeyring } | null = null;

  function sync(): void {
    if (held && held.scope !== scope()) {
      const { keys } = held.ring;
      held = null;
      const clear = () => void keys.clear();
      let lastUse: unknown;
      try {
        lastUse = onDrop?.();
      } finally {
        if (lastUse instanceof Promise) lastUse.then(clear, clear);
        else clear();
      }
    }
    // Whoever was told of the drop may have asked for the next ring already.
    const next = scope();
    if (held || next === null) return;
    held = { scope: next, ring: create() };
    onNew?.(held.ring);
  }

  return {
    sync,
    ring: () => {
      sync();
      return held?.ring ?? null;
    },
  };
}
