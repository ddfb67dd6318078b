import { createHash } from 'node:crypto';
import { Refusal } from './refusal';
import type { Collection, Store } from './store';

interface Answered {
  bodyHash: string;
  answer: unknown;
  at: number;
}

const KEPT_MS = 24 * 3600 * 1000;

/** A request sent again under the same id gets its first answer again, and does nothing. */
export class AnsweredRequests {
  private readonly answers: Collection<Answered>;

  constructor(
    private readonly store: Store,
    private readonly now: () => number,
  ) {
    this.answers = store.collection('answered-requests');
  }

  /** What `work` changes and the memory of its answer are written together, so it can't be asynchronous. */
  once(key: string, body: Uint8Array, work: () => unknown): unknown {
    const bodyHash = createHash('sha256').update(body).digest('base64url');
    const known = this.answers.get(key);
    if (known?.bodyHash === bodyHash) return known.answer;
    if (known) throw new Refusal(409, 'REQUEST_ID_REUSED', 'this request id belongs to another request');
    return this.store.atomically(() => {
      const answer = work();
      if (answer instanceof Promise) throw new Error('an endpoint with a request id answers at once');
      this.forgetOld();
      this.answers.put(key, { bodyHash, answer, at: this.now() });
      return answer as object;
    });
  }

  /** They lie in the order in which they came. */
  private forgetOld(): void {
    for (const [key, { at }] of this.answers.entries()) {
      if (at > this.now() - KEPT_MS) return;
      this.answers.delete(key);
    }
  }
}
