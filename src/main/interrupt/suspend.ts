import { runtimeRecoverable, validateContinuation } from '@corvel/interrupt-core';
import type { ContinuationProjection } from '#shared/overlay';

/** What the page is told about an interrupted run. It shows the verdict and resumes nothing. */
export function projectContinuation(raw: unknown): ContinuationProjection {
  const continuation = validateContinuation(raw);
  return { continuation, runtimeRecoverable: runtimeRecoverable(continuation), rawKind: kindText(raw) };
}

function kindText(raw: unknown): string {
  const kind = typeof raw === 'object' && raw !== null ? (raw as { kind?: unknown }).kind : undefined;
  if (kind === undefined) return '(not-an-object)';
  try {
    return String(kind);
  } catch {
    // A record from outside may carry a `toString` that can't be called.
    return Object.prototype.toString.call(kind);
  }
}
