import type { SequenceScope } from './envelope';

const SEPARATOR = '\u0001';

export function dedupKey(scope: SequenceScope, topic: string, seq: number): string {
  return [scope.kind, scope.id, scope.generationId ?? '-', topic, String(seq)].join(SEPARATOR);
}

/** Knows the last events met, of all topics, and refuses their repeats. */
export class SeqDeduper {
  /** A set keeps the order of first sight, so its first key is the oldest. */
  private readonly seen = new Set<string>();

  constructor(readonly capacity = 1024) {}

  /** True at first sight, false for a repeat. */
  accept(scope: SequenceScope, topic: string, seq: number): boolean {
    const key = dedupKey(scope, topic, seq);
    if (this.seen.has(key)) return false;
    this.seen.add(key);
    if (this.seen.size > this.capacity) this.seen.delete(this.seen.values().next().value as string);
    return true;
  }
}
