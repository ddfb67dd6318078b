import { compareRank, type Ranked } from '@corvel/interrupt-core';

/** The right of one overlay to a place on a resource. */
export interface OverlayGrant extends Ranked {
  overlayId: string;
  sponsorIncidentRevision: number;
  resource: string;
  authorityEpoch: number;
  policyVersion: number;
}

/** Ordinal 0 is the strongest grant: the top layer. */
export interface ResourceOrdinal {
  resource: string;
  ordinal: number;
}

export type GrantProjection =
  | { ok: true; perResource: ResourceOrdinal[] }
  | { ok: false; reason: 'mixed-epoch'; staleResource: string };

/** Positive when `a` is the stronger. */
export function compareGrantRank(a: OverlayGrant, b: OverlayGrant): number {
  return compareRank(a, b);
}

/** Grants of two epochs are never ordered together. */
export function projectGrants(grants: readonly OverlayGrant[], authorityEpoch: number): GrantProjection {
  const stale = grants.find((grant) => grant.authorityEpoch !== authorityEpoch);
  if (stale !== undefined) return { ok: false, reason: 'mixed-epoch', staleResource: stale.resource };
  const resources = [...new Set(grants.map((grant) => grant.resource))];
  return {
    ok: true,
    perResource: resources.flatMap((resource) =>
      strongestFirst(grants, resource).map((_, ordinal) => ({ resource, ordinal })),
    ),
  };
}

export function ordinalOf(grants: readonly OverlayGrant[], overlayId: string, resource: string): number {
  return strongestFirst(grants, resource).findIndex((grant) => grant.overlayId === overlayId);
}

function strongestFirst(grants: readonly OverlayGrant[], resource: string): OverlayGrant[] {
  return grants.filter((grant) => grant.resource === resource).sort((a, b) => compareGrantRank(b, a));
}
