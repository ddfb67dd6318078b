import type { SpaceStatus } from '#shared/space';

/** Whether a file can come from the encrypted space now: directly, after opening it, or not at all. */
export function spaceSourceChoice(status: SpaceStatus): 'space' | 'space-open' | null {
  if (status.kind === 'open') return 'space';
  if (status.kind === 'not-open') return 'space-open';
  return null;
}
