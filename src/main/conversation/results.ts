import type { ServerApiReason } from '@corvel/contract';
import { failed } from '../results';

export const NOT_READY = Object.freeze({ ok: false, reason: 'not-ready' } as const);

/** Of a request that brought nothing: it has failed, or nobody knows. */
export function notDone(reason: ServerApiReason) {
  return reason === 'unknown' ? ({ state: 'unknown' } as const) : failed(reason);
}
