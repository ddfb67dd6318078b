/** Whether an interrupted run may go on. */
export type Continuation =
  | { kind: 'eligible-resume'; continuityProof: string }
  | { kind: 'eligible-recover'; checkpointRef: string }
  | { kind: 'ineligible'; reasonCode: string }
  | { kind: 'expired' }
  | { kind: 'unknown' };

const UNKNOWN: Continuation = { kind: 'unknown' };
/**
 * Only these fields are counted; a record may carry other keys, which are left out of the result.
 */
const OWN_FIELDS = ['continuityProof', 'checkpointRef', 'reasonCode'] as const;

/** A missing or surplus field makes the record "unknown": nothing is resumed on a guess. */
export function validateContinuation(raw: unknown): Continuation {
  if (!isRecord(raw)) return UNKNOWN;
  // A field set to null counts as present, so it spoils an expired record and fails the string
  // check for the other kinds.
  const present = OWN_FIELDS.filter((field) => raw[field] !== undefined);
  if (raw.kind === 'expired') return present.length === 0 ? { kind: 'expired' } : UNKNOWN;
  const field = present[0];
  if (present.length !== 1 || field === undefined) return UNKNOWN;
  const value = raw[field];
  if (typeof value !== 'string') return UNKNOWN;
  // The one field must also be the one that belongs to the kind. An empty string is accepted: only
  // the type is checked, not the content.
  if (raw.kind === 'eligible-resume' && field === 'continuityProof') {
    return { kind: 'eligible-resume', continuityProof: value };
  }
  if (raw.kind === 'eligible-recover' && field === 'checkpointRef') {
    return { kind: 'eligible-recover', checkpointRef: value };
  }
  if (raw.kind === 'ineligible' && field === 'reasonCode') return { kind: 'ineligible', reasonCode: value };
  return UNKNOWN;
}

export function runtimeRecoverable({ kind }: Continuation): boolean {
  return kind === 'eligible-resume' || kind === 'eligible-recover';
}

function isRecord(value: unknown): value is Record<string, unknown> {
  // Arrays pass as well, but without a `kind` they end up as unknown.
  return typeof value === 'object' && value !== null;
}
