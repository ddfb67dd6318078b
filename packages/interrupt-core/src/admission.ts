/*
 * Decides which incidents may hold shared resources when several want the same ones. `atomicAdmit`
 * goes through the incidents by acceptance, keeps the current holder of each resource in a map and
 * lets `compareRank` settle conflicts. From the final ownership it derives who waits for whom and
 * reports any cycles in that. Nothing is kept between calls, and the incidents passed in are not
 * changed.
 */
import { compareRank, type Ranked, type Severity } from './severity';

/** Every resource an interrupt can claim, in the order in which claims are examined. */
export const CANONICAL_RESOURCE_ORDER = Object.freeze([
  'app.lifecycle',
  'storage.mount',
  'card.session',
  'ui.focus',
  'server.channel',
] as const);

/** Something that needs exclusive use of shared resources. */
export interface Incident extends Ranked {
  incidentId: string;
  severity: Severity;
  entityKind: string;
  operationClass: string;
  requiredResources: readonly string[];
  authorityEpoch: number;
  revision: number;
  /** Whether it can be taken down without losing anything. */
  abortable: boolean;
  policyVersion: number;
}

export type Disposition = 'owner' | 'preempted' | 'blocked-manual';

export interface AdmissionResult {
  ownership: Map<string, string>;
  disposition: Map<string, Disposition>;
  detectedCycles: string[][];
  wounded: string[];
}

/**
 * Doubles as the check that a name is registered: an unknown one throws and gets no rank.
 */
export function canonicalRank(resource: string): number {
  const rank = (CANONICAL_RESOURCE_ORDER as readonly string[]).indexOf(resource);
  if (rank < 0) throw new Error(`[interrupt-core] unregistered resource (fail-closed): ${resource}`);
  return rank;
}

/**
 * Each incident gets every resource it needs or none. A stronger one takes a resource only from a holder that
 * can be aborted.
 */
export function atomicAdmit(incidents: readonly Incident[]): AdmissionResult {
  const owners = new Map<string, Incident>();
  const disposition = new Map<string, Disposition>();
  const wounded: string[] = [];

  // A copy is sorted, so the caller's array keeps its order. The sort is stable: with equal
  // `acceptedSeq`, the incident listed first is examined first.
  for (const incident of [...incidents].sort((a, b) => a.acceptedSeq - b.acceptedSeq)) {
    // Called only for its exception. Without it, the filter below would silently drop an unknown
    // name and admit the incident without it.
    incident.requiredResources.forEach(canonicalRank);
    const needed = CANONICAL_RESOURCE_ORDER.filter((name) => incident.requiredResources.includes(name));
    const holders = needed.map((resource) => owners.get(resource)).filter((holder) => holder !== undefined);
    // One holder that cannot yield is enough to block the incident, and this is settled before
    // anything is changed. A rank of 0, a full tie, leaves the holder in place.
    if (holders.some((holder) => !holder.abortable || compareRank(incident, holder) <= 0)) {
      disposition.set(incident.incidentId, 'blocked-manual');
      continue;
    }
    for (const { incidentId } of holders) {
      disposition.set(incidentId, 'preempted');
      // The same holder can turn up twice, for instance when it holds two of the needed resources.
      if (!wounded.includes(incidentId)) wounded.push(incidentId);
    }
    // Only the needed resources change hands: a preempted incident stays the owner of its others.
    for (const resource of needed) owners.set(resource, incident);
    disposition.set(incident.incidentId, 'owner');
  }

  const ownership = new Map([...owners].map(([resource, { incidentId }]) => [resource, incidentId]));
  return { ownership, disposition, detectedCycles: detectWaitForCycles(incidents, ownership), wounded };
}

export function detectWaitForCycles(
  incidents: readonly Incident[],
  ownership: ReadonlyMap<string, string>,
): string[][] {
  const waitsFor = new Map<string, string>();
  for (const { incidentId, requiredResources } of incidents) {
    // Resources that are free or the incident's own make nobody wait.
    const owner = requiredResources
      .map((resource) => ownership.get(resource))
      .find((id) => id !== undefined && id !== incidentId);
    if (owner !== undefined) waitsFor.set(incidentId, owner);
  }
  return findCycles(waitsFor);
}

/** `waitsFor` leads from each waiting incident to the one it waits for. */
export function findCycles(waitsFor: ReadonlyMap<string, string>): string[][] {
  const cycles: string[][] = [];
  const met = new Set<string>();
  for (const start of waitsFor.keys()) {
    const path: string[] = [];
    let at: string | undefined = start;
    // The walk ends at an incident that waits for nobody, at one that an earlier walk has covered,
    // or at one already on this path. Only the last is a new cycle.
    while (at !== undefined && !met.has(at) && !path.includes(at)) {
      path.push(at);
      at = waitsFor.get(at);
    }
    // The way into the cycle is cut off: for a to b, b to c and c to b, the path is a, b, c and
    // the cycle b, c.
    if (at !== undefined && path.includes(at)) cycles.push(path.slice(path.indexOf(at)));
    for (const id of path) met.add(id);
  }
  return cycles;
}
