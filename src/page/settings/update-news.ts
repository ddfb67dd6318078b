import type { UpdateState } from '#shared/update';

/** Whether the update has something to tell: an offer, a download, or one that failed on the way. */
export function updateHasNews({ phase, failedDuring, latestVersion }: UpdateState): boolean {
  if (phase === 'error') return failedDuring !== 'check' && latestVersion !== undefined;
  return phase === 'available' || phase === 'downloading' || phase === 'ready';
}
