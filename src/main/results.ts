/** The two forms in which a host says no. */

export function failed<const Reason extends string>(reason: Reason): { state: 'failed'; reason: Reason } {
  return { state: 'failed', reason };
}

export type Refusal<Reason extends string> = { ok: false; reason: Reason };

export function refuse<const Reason extends string>(reason: Reason): Refusal<Reason> {
  return { ok: false, reason };
}
