/*
 * Flattens the card's presence and preflight views into a map of facts under fixed keys.
 */
import type { CardPreflightView, CardPresenceView } from '@corvel/shell-contract/card-presence';
import type { SessionView } from '#shared/card';

/** What the policies are judged on, read anew for every decision. */
export interface PolicyInputs {
  presence: CardPresenceView;
  preflight: CardPreflightView;
  session: SessionView;
}

export const FACT_SNAPSHOT_READY = 'snapshot:facts:ready';
export const FACT_CARD_CONNECTION = 'card:presence:connection';
export const FACT_CARD_STATE = 'card:presence:state';
export const FACT_CARD_FAULTED = 'card:presence:faulted';
export const FACT_CARD_LOCKED = 'card:presence:locked';
export const FACT_PREFLIGHT_BLOCKED = 'card:preflight:blocked';

/**
 * The record in `projectFacts` must have a value for each key listed here, and the map follows
 * this order. A key left out here never reaches the map.
 */
export const ALL_FACT_KEYS = Object.freeze([
  FACT_SNAPSHOT_READY,
  FACT_CARD_CONNECTION,
  FACT_CARD_STATE,
  FACT_CARD_FAULTED,
  FACT_CARD_LOCKED,
  FACT_PREFLIGHT_BLOCKED,
] as const);

export type FactKey = (typeof ALL_FACT_KEYS)[number];

/**
 * The session isn't projected. A missing card state becomes `'none'` and a missing status counts
 * as not locked, so both keys have a value even when no card is known.
 */
export function projectFacts({ presence, preflight }: PolicyInputs): ReadonlyMap<string, unknown> {
  const facts: Record<FactKey, unknown> = {
    [FACT_SNAPSHOT_READY]: true,
    [FACT_CARD_CONNECTION]: presence.connection,
    [FACT_CARD_STATE]: presence.cardState ?? 'none',
    [FACT_CARD_FAULTED]: presence.faulted,
    [FACT_CARD_LOCKED]: presence.status?.locked ?? false,
    [FACT_PREFLIGHT_BLOCKED]: preflight.blocked,
  };
  return new Map(ALL_FACT_KEYS.map((key) => [key, facts[key]]));
}
