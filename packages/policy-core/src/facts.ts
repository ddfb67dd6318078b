/** A segment pattern matches every key that begins with its segments; "*" stands for any one of them. */
export type FactPattern = { kind: 'exact'; key: string } | { kind: 'segments'; segments: readonly string[] };

/** Reads the facts of one snapshot. */
export interface FactAccessor {
  readFact(key: string): unknown;
  /** In fact order. */
  readFactsByPattern(pattern: FactPattern): ReadonlyMap<string, unknown>;
  boundFactCommitSeq: number;
}

export function keyMatchesPattern(key: string, pattern: FactPattern): boolean {
  if (pattern.kind === 'exact') return key === pattern.key;
  const segments = key.split(':');
  return (
    segments.length >= pattern.segments.length &&
    pattern.segments.every((segment, at) => segment === '*' || segment === segments[at])
  );
}

export function factValueEqual(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (Array.isArray(a) || Array.isArray(b)) {
    return (
      Array.isArray(a) &&
      Array.isArray(b) &&
      a.length === b.length &&
      a.every((item, at) => factValueEqual(item, b[at]))
    );
  }
  if (!isRecord(a) || !isRecord(b)) return false;
  const keys = Object.keys(a);
  return (
    keys.length === Object.keys(b).length &&
    keys.every((key) => Object.hasOwn(b, key) && factValueEqual(a[key], b[key]))
  );
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}
