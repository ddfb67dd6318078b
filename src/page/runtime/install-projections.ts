/*
 * Keeps atoms in step with topics of the main process. `installProjections` checks the table and
 * gives each row a `Projection`, which holds back events until the row's snapshot is in and then
 * applies them in order of arrival. From there an event is either reduced into the atom, after a
 * check of its sequence number, or taken as a signal to fetch the value again. All projections
 * share one map of sequence marks and write their counts to the `projection.stats` atom, which
 * must exist beforehand.
 */
import type { Runtime, StateAtom } from '@corvel/page-runtime';
import type { EventMeta } from '@corvel/shell-contract';
import type { ProjectionStats } from './projection-stats';

/** Carries one topic of the main process into one atom. */
export interface Projector<Value = unknown, Payload = unknown> {
  /**
   * Part of the bus event names, as in `projection:space-status:stale-dropped`, so renaming a row
   * changes what listeners must ask for.
   */
  id: string;
  topic: string;
  atom: string;
  /** For a topic that carries its state. */
  reduce?: (current: Value, payload: Payload) => Value;
  /** For a topic that only says that something changed: asks for the new value. */
  refetchOnSignal?: () => Promise<Value>;
  /** Where the state stands when the projection begins. */
  snapshot?:
    | { kind: 'pull'; fetch: () => Promise<Value> }
    | { kind: string; request: () => Promise<unknown> };
  /** At most one announcement a microtask, however many events come. */
  coalesce?: boolean;
  /** True drops the event. */
  staleGuard?: (payload: Payload, meta: EventMeta, current: Value) => boolean;
}

export interface EventSource {
  subscribe(topic: string, listener: (payload: unknown, meta: EventMeta) => void): () => void;
}

/**
 * Thrown when the table is refused, at which point nothing has been subscribed yet.
 */
export class ProjectionInstallError extends Error {
  override readonly name = 'ProjectionInstallError';
}

/**
 * Begins all projections, one after another: subscribe, ask for the current state, then apply what arrived
 * meanwhile. Gives the function that ends them.
 */
export async function installProjections(
  runtime: Runtime,
  events: EventSource,
  projectors: readonly Projector[],
): Promise<() => void> {
  assertInstallable(runtime, projectors);
  // The batch watchers start before the first row, so that announcements caused by events held
  // during a snapshot are counted too.
  const endings = projectors.filter(({ coalesce }) => coalesce).map((row) => watchBatches(runtime, row));
  const uninstall = () => {
    // `splice(0)` empties the list as it is read, so a second call does nothing.
    for (const end of endings.splice(0)) end();
  };
  const watermarks = new Map<string, number>();
  try {
    for (const row of projectors) {
      const projection = new Projection(runtime, row, watermarks);
      // Subscribing comes before the snapshot request: an event sent while the request is open is
      // then held, where the other order would miss it.
      endings.push(events.subscribe(row.topic, (payload, meta) => projection.receive(payload, meta)));
      // The next row waits for this one, so a slow snapshot delays all rows after it.
      await projection.begin();
    }
  } catch (error) {
    // A failed snapshot doesn't lead here, because `takeSnapshot` catches it. When `subscribe`
    // throws, for example, the rows already running are ended before the error goes on.
    uninstall();
    throw error;
  }
  return uninstall;
}

function assertInstallable({ atoms }: Runtime, projectors: readonly Projector[]): void {
  const refuse = (message: string): never => {
    throw new ProjectionInstallError(message);
  };
  const hasAtom = (id: string) => atoms.get(id) !== undefined;
  if (!hasAtom('projection.stats')) refuse('atom "projection.stats" 未注册（L0 应先建）');
  const owners = new Map<string, string>();
  for (const { id, topic, atom, reduce, refetchOnSignal } of projectors) {
    if (typeof topic !== 'string' || topic === '') refuse(`projector "${id}" topic 非法`);
    if (!hasAtom(atom)) refuse(`projector "${id}" 目标 atom "${atom}" 未注册`);
    const owner = owners.get(atom);
    if (owner !== undefined) {
      refuse(
        `atom "${atom}" 双写：projector "${owner}" 与 "${id}" 争同一 owner（单一 owner 纪律 · F34 §8.6）`,
      );
    }
    owners.set(atom, id);
    // Equal when both are missing and when both are given; either way there isn't one clear way to
    // the value.
    if ((reduce === undefined) === (refetchOnSignal === undefined)) {
      refuse(
        `projector "${id}" 必须恰有 reduce 或 refetchOnSignal 之一（携 payload → reduce · 无 payload 信号 → refetchOnSignal）`,
      );
    }
  }
}

function watchBatches(runtime: Runtime, { atom }: Projector): () => void {
  return runtime.bus.on(`state:${atom}:change`, ({ payload: { batchCount, droppedIntermediate } }) => {
    // A plain `set`, such as that of a snapshot, carries no count and is not a batch.
    if (batchCount === undefined) return;
    updateStats(runtime, (stats) => ({
      maxBatchCount: Math.max(stats.maxBatchCount, batchCount),
      coalescedBatches: stats.coalescedBatches + (droppedIntermediate ? 1 : 0),
    }));
  });
}

function updateStats(runtime: Runtime, change: (stats: ProjectionStats) => Partial<ProjectionStats>): void {
  const stats: StateAtom<ProjectionStats> | undefined = runtime.atoms.get('projection.stats');
  // An answer may arrive after the page's runtime has ended.
  if (stats === undefined || stats.disposed) return;
  // Only the fields that `change` returns are replaced. It gets the latest statistics, so
  // increments add up.
  stats.set((current) => ({ ...current, ...change(current) }));
}

/** One projector at work. */
class Projection {
  /** Events that wait for the snapshot; null once it is over. */
  private waiting: { payload: unknown; meta: EventMeta }[] | null = [];
  private isRefetching = false;
  private isFollowUpDue = false;

  constructor(
    private readonly runtime: Runtime,
    private readonly row: Projector,
    /** Highest sequence number applied, for each scope and topic. */
    private readonly watermarks: Map<string, number>,
  ) {}

  receive(payload: unknown, meta: EventMeta): void {
    if (this.waiting !== null) this.waiting.push({ payload, meta });
    else this.apply(payload, meta);
  }

  async begin(): Promise<void> {
    await this.takeSnapshot();
    const waited = this.waiting ?? [];
    // From here on events are applied directly. The loop below has no await, so an event arriving
    // in a later task can't overtake the waiting ones.
    this.waiting = null;
    for (const { payload, meta } of waited) this.apply(payload, meta);
  }

  private get atom(): StateAtom {
    return this.runtime.atoms.get(this.row.atom)!;
  }

  private async takeSnapshot(): Promise<void> {
    const { id, topic, snapshot } = this.row;
    if (snapshot === undefined) return;
    const { kind } = snapshot;
    try {
      // Only a `fetch` answer is written to the atom; what `request` resolves to is ignored.
      if ('fetch' in snapshot) await this.setAnswerOf(snapshot.fetch);
      else await snapshot.request();
    } catch (error) {
      // The atom keeps its value and `snapshotPulled` isn't raised, but `begin` goes on and
      // applies the waiting events.
      this.count(() => ({ lastEvent: `${id} snapshot 失败：${error}` }));
      return;
    }
    this.count(({ snapshotPulled }) => ({
      snapshotPulled: snapshotPulled + 1,
      lastEvent: `${id} snapshot-pulled (${kind})`,
    }));
    this.report('snapshot-pulled', { topic, kind });
  }

  private apply(payload: unknown, meta: EventMeta): void {
    // Signals skip the sequence check, as their number decides nothing about the value that is
    // fetched.
    if (this.row.reduce === undefined) this.onSignal(meta);
    else this.reduce(this.row.reduce, payload, meta);
  }

  private reduce(
    reduce: (current: unknown, payload: unknown) => unknown,
    payload: unknown,
    meta: EventMeta,
  ): void {
    const { id, topic, coalesce, staleGuard } = this.row;
    const { seq } = meta;
    const key = watermarkKey(meta, topic);
    const water = this.watermarks.get(key);
    // An equal number passes: with a mark of 7, 5 is dropped while 7 and 8 are applied. The first
    // event of a scope has no mark and passes as well.
    if (water !== undefined && seq < water) {
      this.drop({ topic, seq, water }, `${id} stale-dropped seq=${seq} < water=${water}`);
      return;
    }
    if (staleGuard?.(payload, meta, this.atom.get())) {
      this.drop({ topic, seq, reason: 'staleGuard' }, `${id} stale-dropped by staleGuard seq=${seq}`);
      return;
    }
    // Raised only after both checks, so a dropped event never moves the mark.
    this.watermarks.set(key, seq);
    if (coalesce) {
      this.atom.setBatch((current) => reduce(current, payload));
      this.count(({ accepted, coalesceRouted }) => ({
        accepted: accepted + 1,
        coalesceRouted: coalesceRouted + 1,
        lastEvent: `${id} coalesce-routed seq=${seq}`,
      }));
    } else {
      this.atom.set((current: unknown) => reduce(current, payload));
      this.count(({ accepted }) => ({ accepted: accepted + 1, lastEvent: `${id} accepted seq=${seq}` }));
    }
    this.report('received', { topic, seq });
  }

  private drop(details: { topic: string; seq: number; water?: number; reason?: string }, text: string): void {
    this.count(({ staleDropped }) => ({ staleDropped: staleDropped + 1, lastEvent: text }));
    this.report('stale-dropped', details);
  }

  private onSignal({ seq }: EventMeta): void {
    if (!this.isRefetching) {
      // `isRefetching` is set before the first await inside, so the next signal already sees it,
      // even in the same tick.
      void this.refetchUntilQuiet(seq);
      return;
    }
    // A flag and not a count: however many signals come during a request, one follow-up answers
    // them.
    this.isFollowUpDue = true;
    this.count(({ refetchCoalesced }) => ({
      refetchCoalesced: refetchCoalesced + 1,
      lastEvent: `${this.row.id} refetch in-flight 合并 seq=${seq}`,
    }));
  }

  /** One request at a time; signals that come meanwhile are answered by one more. */
  private async refetchUntilQuiet(seq: number): Promise<void> {
    // `seq` belongs to the signal that began the run; follow-up requests report the same number.
    const { id, topic, refetchOnSignal } = this.row;
    this.isRefetching = true;
    do {
      // Cleared before the request, so that a signal arriving during it sets the flag again and
      // the loop goes round once more.
      this.isFollowUpDue = false;
      try {
        await this.setAnswerOf(refetchOnSignal!);
        this.count(({ accepted, refetched }) => ({
          accepted: accepted + 1,
          refetched: refetched + 1,
          lastEvent: `${id} refetched seq=${seq}`,
        }));
        this.report('refetched', { topic, seq });
      } catch (error) {
        // The old value stays, and there is no retry unless another signal came in the meantime.
        this.count(() => ({ lastEvent: `${id} refetch 失败：${error}` }));
      }
    } while (this.isFollowUpDue);
    // Nothing is awaited between the last look at the flag and this line, so no signal can slip in
    // between and be forgotten.
    this.isRefetching = false;
  }

  private async setAnswerOf(request: () => Promise<unknown>): Promise<void> {
    const answer = await request();
    this.atom.set(() => answer);
  }

  private count(change: (stats: ProjectionStats) => Partial<ProjectionStats>): void {
    updateStats(this.runtime, change);
  }

  private report(step: string, details: { topic: string; [detail: string]: unknown }): void {
    this.runtime.bus.emit(`projection:${this.row.id}:${step}`, details);
  }
}

function watermarkKey({ sequenceScope: { kind, id, generationId } }: EventMeta, topic: string): string {
  // With id `bus`, no generation and one topic the parts are kind, `bus`, `-` and the topic. A new
  // generation therefore starts without a mark, and its low numbers aren't taken for old ones.
  return [kind, id, generationId ?? '-', topic].join('\u0001');
}
