import { Refusal } from './refusal';

export interface Limit {
  times: number;
  withinMs: number;
}

/** Counts what each caller did lately. Forgotten with the process. */
export class RateLimits {
  private readonly done = new Map<string, number[]>();

  constructor(private readonly now: () => number) {}

  /** Refuses what was done too often already. `code`: the refusal's, where callers tell it apart. */
  check(what: string, limit: Limit, code = 'RATE_LIMITED'): void {
    const since = this.now() - limit.withinMs;
    const recent = (this.done.get(what) ?? []).filter((at) => at > since);
    if (recent.length > 0) this.done.set(what, recent);
    else this.done.delete(what);
    if (recent.length >= limit.times) throw new Refusal(429, code, 'too many attempts, try again later');
  }

  count(what: string): void {
    this.done.set(what, [...(this.done.get(what) ?? []), this.now()]);
  }

  forget(what: string): void {
    this.done.delete(what);
  }
}
