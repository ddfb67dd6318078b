/** What the projections have done so far, for the development panel. */
export interface ProjectionStats {
  /** Events applied, refetches included. */
  accepted: number;
  staleDropped: number;
  coalesceRouted: number;
  /** Announcements that stood for more than one update. */
  coalescedBatches: number;
  maxBatchCount: number;
  snapshotPulled: number;
  refetched: number;
  /** Signals that found a refetch under way. */
  refetchCoalesced: number;
  lastEvent: string | null;
}

export const INITIAL_PROJECTION_STATS: ProjectionStats = {
  accepted: 0,
  staleDropped: 0,
  coalesceRouted: 0,
  coalescedBatches: 0,
  maxBatchCount: 0,
  snapshotPulled: 0,
  refetched: 0,
  refetchCoalesced: 0,
  lastEvent: null,
};
