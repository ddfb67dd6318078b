import type { MintedCapability } from '@corvel/policy-core';

const GATE_TTL_MS = 60_000;

export interface GateCapabilityPort {
  mint(): MintedCapability;
  /** True the first time a nonce is given. */
  consume(nonce: string): boolean;
}

/** Hands out single-use rights to resolve a gate. They never leave the main process. */
export function createGateCapabilityPort(): GateCapabilityPort {
  const consumed = new Set<string>();
  let monotonic = 0;
  let minted = 0;
  return {
    mint() {
      monotonic += 1;
      minted += 1;
      return { nonce: `gate-${minted}-${monotonic}`, issuedMonotonic: monotonic, ttl: GATE_TTL_MS };
    },
    consume(nonce) {
      const first = !consumed.has(nonce);
      consumed.add(nonce);
      return first;
    },
  };
}
