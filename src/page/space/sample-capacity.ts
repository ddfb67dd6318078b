import { GIB } from '#shared/storage-sizes';
import type { CapacityReady } from './capacity-facts';

/** For tests and the gallery: 35 GiB, with room for 40 and 50. */
export const SAMPLE_CAPACITY: CapacityReady = {
  state: 'ready',
  supported: true,
  configuredBytes: 35 * GIB,
  fsTotalBytes: 34.99 * GIB,
  spaceState: 'open',
  hostFreeBytes: 24 * GIB,
  options: [40, 50, 60, 70].map((targetGiB) => ({ targetGiB, ok: targetGiB <= 50 })),
  taskId: null,
};
