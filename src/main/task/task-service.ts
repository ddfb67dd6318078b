import { log } from '@corvel/log';
import { isFinished, type TaskAction, type TaskKind, type TaskSnapshot, type TaskView } from '#shared/tasks';
import { paced } from '../order/paced';
import { serialChain } from '../order/serial-chain';
import type {
  TaskCenter,
  TaskCheckResult,
  TaskContext,
  TaskExecutor,
  TaskIntentEntry,
  TaskOutcome,
  TaskSubmission,
} from './task-executor';
import {
  ACTIVE,
  AT_WORK,
  frozen,
  isPending,
  jsonCopy,
  REASON_NOT_DONE,
  REASON_NOT_INTEGRATED,
  recovered,
  type TaskRecord,
  toView,
  withOutcome,
  withProgress,
  withStatus,
  withWaitingMark,
} from './task-record';

export const MAX_ACTIVE = 5;
/** How long anybody waits for the writes that have begun. */
const LAST_WRITES_MS = 3000;

const OUTCOMES: Record<TaskCheckResult, TaskOutcome> = {
  completed: { kind: 'completed' },
  'not-done': { kind: 'needs-action', reason: REASON_NOT_DONE },
  unknown: { kind: 'unknown' },
};

export interface TaskPersistence {
  load(): Promise<readonly TaskRecord[]>;
  /** The whole list. A record that hasn't changed since the last call is the same frozen object. */
  save(records: readonly TaskRecord[]): Promise<void>;
  /** Earlier records are out of reach for good. */
  isPartial?: boolean;
}

/** One signed-in account with one verified card. */
export interface TaskScope {
  accountId: string;
  open(): Promise<TaskPersistence>;
}

export interface TaskServiceOptions {
  newId(): string;
  onSnapshot(snapshot: TaskSnapshot): void;
  now?(): Date;
  maxActive?: number;
}

/** The jobs of one attachment. It is the epoch too: what was begun for one list never touches another. */
interface JobList {
  scope: TaskScope;
  /** Null when the store could not be read: the list is partial, and nothing may be written over the store. */
  persistence: TaskPersistence | null;
  jobs: Map<string, Job>;
}

interface Job {
  readonly list: JobList;
  record: TaskRecord;
  /** Of `record`; made when first asked for. */
  view?: TaskView;
  /** False until its first write has ended: its submitter may yet be refused. */
  isAccepted: boolean;
  /** Its executor's `onLoaded`. */
  tidied?: Promise<void>;
}

interface Run {
  job: Job;
  request: 'pause' | 'cancel' | null;
  returned: Promise<void>;
}

/** Records each job before it starts, runs a few at once, and after a restart resumes none by itself. */
export class TaskService implements TaskCenter {
  private readonly executors = new Map<TaskKind, TaskExecutor>();
  private list: JobList | null = null;
  /** The list being read. */
  private loading: JobList | null = null;
  /** The end of the latest reading. */
  private reading = Promise.resolve();
  /** By job id. Runs of a former list hold their places until they return. */
  private readonly runs = new Map<string, Run>();
  /** Ids of jobs that were pending when their list was withdrawn. This client has run ever since. */
  private readonly cutOff = new Set<string>();
  private readonly waiters = new Set<{ id: string; settle(view: TaskView | null): void }>();
  private readonly writeChain = serialChain();
  private readonly writes = new Set<Promise<void>>();
  private readonly cardChain = serialChain();
  private readonly progress = paced(() => this.publish());
  private version = 0;
  private isSuspended = false;

  constructor(private readonly options: TaskServiceOptions) {}

  register(executor: TaskExecutor): void {
    this.executors.set(executor.kind, executor);
    for (const job of this.jobs()) job.view = undefined;
  }

  snapshot(): TaskSnapshot {
    const { list, version } = this;
    if (!list) return { kind: this.loading ? 'loading' : 'restricted', version };
    const tasks = this.jobs().map((job) => this.viewOf(job));
    return { kind: 'ready', version, tasks, partial: list.persistence?.isPartial ?? !list.persistence };
  }

  view(id: string): TaskView | null {
    const job = this.find(id);
    return job ? this.viewOf(job) : null;
  }

  intentsOf<Intent = unknown>(kind: TaskKind): TaskIntentEntry<Intent>[] {
    return [...(this.list?.jobs.values() ?? [])]
      .filter(({ record }) => record.kind === kind)
      .map(({ record: { id, status, intent } }) => ({ id, status, intent: intent as Intent }));
  }

  pendingCount(): number {
    return this.jobs().filter(({ record }) => isPending(record.status)).length;
  }

  hasActive(): boolean {
    return this.jobs().some(({ record }) => ACTIVE.includes(record.status));
  }

  wait(id: string): Promise<TaskView | null> {
    return new Promise((settle) => {
      this.waiters.add({ id, settle });
      this.wakeWaiters();
    });
  }

  async listIsRead(): Promise<boolean> {
    return (await this.wholeList()) !== null;
  }

  async submit({ kind, name, intent }: TaskSubmission): Promise<string | null> {
    const executor = this.executors.get(kind);
    if (!executor) return null;
    const intentNow = jsonCopy(intent);
    const list = this.list?.persistence ? this.list : await this.wholeList();
    if (!list || list !== this.list) return null;

    const record = frozen<TaskRecord>({
      id: this.options.newId(),
      accountId: list.scope.accountId,
      module: executor.module,
      kind,
      name,
      status: 'queued',
      stage: 'queued',
      steps: executor.steps.map((stage) => ({ stage, done: 0, total: 0 })),
      intent: intentNow,
      checkpoint: null,
      createdAt: this.now().toISOString(),
      attempt: 0,
    });
    const job: Job = { list, record, isAccepted: false };
    list.jobs.set(record.id, job);
    try {
      await this.write(list);
    } catch {
      // Writes that were asked for meanwhile hold it too.
      list.jobs.delete(record.id);
      this.changed(list);
      return null;
    }
    if (list !== this.list) return null;
    job.isAccepted = true;
    this.publish();
    this.pump();
    return record.id;
  }

  async control(id: string, action: TaskAction): Promise<boolean> {
    const job = this.find(id);
    if (!job || !this.viewOf(job).actions.includes(action)) return false;
    if (action === 'check-result') return this.checkResult(job);
    const { record } = job;
    const run = this.runs.get(id);
    if (action === 'resume') {
      this.set(job, withStatus(record, 'queued'));
    } else if (action !== 'end' && run?.job === job) {
      run.request = action;
      this.set(job, withStatus(record, action === 'pause' ? 'pausing' : 'cancelling', record.reason));
    } else if (action === 'pause') {
      this.set(job, withStatus(record, 'paused'));
    } else {
      this.giveUp(job, { kind: action === 'end' ? 'ended' : 'cancelled' });
    }
    this.changed(job.list);
    this.pump();
    return true;
  }

  /** Reads the scope's list. Never fails: a store that can't be read gives a partial list. */
  attach(scope: TaskScope): Promise<void> {
    const list: JobList = { scope, persistence: null, jobs: new Map() };
    const reading = this.load(list);
    this.reading = reading;
    this.leaveFor(list);
    return reading;
  }

  /** Withdraws the list at once. Running jobs are asked to stop, and nothing they report counts any more. */
  detach(): void {
    this.leaveFor(null);
  }

  /** For quitting: nothing starts any more; waits so long for running jobs to pause, then for the writes. */
  async suspend(limitMs: number): Promise<void> {
    this.isSuspended = true;
    const runs = [...this.runs.values()];
    for (const run of runs) {
      run.request ??= 'pause';
      const { record } = run.job;
      if (AT_WORK.includes(record.status)) this.set(run.job, withStatus(record, 'pausing', record.reason));
    }
    if (this.list && runs.length > 0) this.changed(this.list);
    await within(
      limitMs,
      runs.map(({ returned }) => returned),
    );
    await this.writesEnded();
  }

  isWriting(): boolean {
    return this.writes.size > 0;
  }

  /** Settles when the writes begun so far have ended, or after 3 s. */
  writesEnded(): Promise<void> {
    return within(LAST_WRITES_MS, [...this.writes]);
  }

  private leaveFor(loading: JobList | null): void {
    for (const run of this.runs.values()) run.request ??= 'pause';
    for (const { record } of this.list?.jobs.values() ?? [])
      if (isPending(record.status)) this.cutOff.add(record.id);
    this.list = null;
    this.loading = loading;
    this.publish();
  }

  private async load(list: JobList): Promise<void> {
    try {
      // They may be writes of this very list, from before the card was taken out.
      await this.writesEnded();
      if (list !== this.loading) return;
      const persistence = await list.scope.open();
      const stored = await persistence.load();
      const records = stored
        .filter(({ accountId }) => accountId === list.scope.accountId)
        .map((record) => {
          const since = this.cutOff.has(record.id) ? 'card-away' : 'client-ended';
          return frozen(recovered(jsonCopy(record), this.executors.get(record.kind), since));
        });
      for (const record of records) list.jobs.set(record.id, { list, record, isAccepted: true });
      list.persistence = persistence;
    } catch (error) {
      if (list === this.loading) log.warn('[tasks] the list could not be read', error);
    }
    if (list !== this.loading) return;
    this.loading = null;
    this.list = list;
    for (const job of list.jobs.values()) {
      const { kind, attempt, status, leftover } = job.record;
      if (leftover && this.executors.has(kind)) void this.discard(job);
      if (attempt > 0 && !isFinished(status)) job.tidied = this.cleanUp(job, 'onLoaded');
    }
    this.changed(list);
  }

  /** Waits for the present scope's list. Null when there is none, it can't be read, or the scope changes meanwhile. */
  private async wholeList(): Promise<JobList | null> {
    // One failed card call must not keep every job out until the card is pulled.
    if (this.list && !this.list.persistence) void this.attach(this.list.scope);
    const list = this.list ?? this.loading;
    if (this.loading) await this.reading;
    return list?.persistence && list === this.list ? list : null;
  }

  private pump(): void {
    const queued = this.jobs()
      .filter(({ record }) => record.status === 'queued')
      .sort(
        ({ record: a }, { record: b }) =>
          Number(a.createdAt > b.createdAt) - Number(a.createdAt < b.createdAt),
      );
    for (const job of queued) {
      if (this.isSuspended || this.runs.size >= (this.options.maxActive ?? MAX_ACTIVE)) return;
      // Whoever heard of the last start may have changed anything.
      const { id, kind, status } = job.record;
      if (job.list !== this.list || status !== 'queued' || this.runs.has(id)) continue;
      const executor = this.executors.get(kind);
      if (executor) {
        void this.run(job, executor);
      } else {
        this.set(job, withStatus(job.record, 'needs-action', REASON_NOT_INTEGRATED));
        this.changed(job.list);
      }
    }
  }

  private async run(job: Job, executor: TaskExecutor): Promise<void> {
    const { record } = job;
    let markReturned = () => {};
    const returned = new Promise<void>((resolve) => {
      markReturned = resolve;
    });
    const run: Run = { job, request: null, returned };
    this.runs.set(record.id, run);
    const stage = record.stage === 'queued' ? (executor.steps[0] ?? record.stage) : record.stage;
    this.set(job, { ...record, status: 'running', stage, attempt: record.attempt + 1 });
    const isStored = this.changed(job.list);

    let outcome: TaskOutcome = { kind: 'needs-action' };
    try {
      if (job.tidied) await job.tidied;
      // A crash would bring it back as one that never began, whatever it had done.
      if (leavesTraces(executor) && !(await isStored)) await this.write(job.list);
      outcome = await executor.run(this.contextOf(job, run));
    } catch (error) {
      if (job.list === this.list) log.warn(`[tasks] ${record.kind} failed`, error);
    }
    this.runs.delete(record.id);
    markReturned();
    if (outcome.kind === 'cancelled' && outcome.needsDiscard) this.giveUp(job, outcome);
    else this.set(job, withOutcome(job.record, outcome, this.now()));
    this.changed(job.list);
    this.pump();
  }

  private async checkResult(job: Job): Promise<boolean> {
    const executor = this.executors.get(job.record.kind);
    if (!executor?.checkResult) return false;
    let outcome: TaskOutcome = OUTCOMES.unknown;
    try {
      const result = await executor.checkResult(this.contextOf(job));
      outcome = typeof result === 'string' ? OUTCOMES[result] : result;
    } catch (error) {
      log.warn(`[tasks] ${job.record.kind} could not be checked`, error);
    }
    if (job.list !== this.list || job.record.status !== 'unknown') return false;
    if (outcome !== OUTCOMES.unknown) {
      this.set(job, withOutcome(job.record, outcome, this.now()));
      this.changed(job.list);
    }
    return true;
  }

  /** Finishes the job at once. What its clean-up needs stays on record until that is through. */
  private giveUp(job: Job, outcome: TaskOutcome): void {
    const { kind, checkpoint } = job.record;
    const finished = withOutcome(job.record, outcome, this.now());
    const executor = this.executors.get(kind);
    // What is left of a kind that this version doesn't know waits for one that does.
    const isClean = executor && !executor.discard;
    this.set(job, isClean ? finished : { ...finished, leftover: { checkpoint } });
    if (executor?.discard) void this.discard(job);
  }

  private async discard(job: Job): Promise<void> {
    await this.cleanUp(job, 'discard');
    const { leftover: _cleared, ...record } = job.record;
    this.set(job, record);
    this.write(job.list).catch(() => undefined);
  }

  private async cleanUp(job: Job, step: 'discard' | 'onLoaded'): Promise<void> {
    const { id, kind } = job.record;
    const context = this.contextOf(job);
    // The job's run from before its card was taken out may still be writing what is to go.
    const former = this.runs.get(id);
    if (former) await former.returned;
    try {
      await this.executors.get(kind)?.[step]?.(context);
    } catch (error) {
      log.warn(`[tasks] ${kind} left something behind`, error);
    }
  }

  private contextOf(job: Job, run?: Run): TaskContext {
    const { list, record } = job;
    /** A late word of a run that has returned, or of a clean-up, must not revive the record. */
    const counts = () =>
      list === this.list && (run ? this.runs.get(record.id) === run : job.record.status === 'unknown');
    return {
      id: record.id,
      intent: jsonCopy(record.intent),
      checkpoint: jsonCopy((record.leftover ?? record).checkpoint),
      progress: (stage, done, total) => {
        if (!counts()) return;
        const advanced = withProgress(job.record, { stage, done, total });
        if (advanced === job.record) return;
        this.set(job, advanced);
        this.progress.request();
      },
      saveCheckpoint: async (data) => {
        if (counts()) this.set(job, { ...job.record, checkpoint: jsonCopy(data) });
        await this.write(list);
      },
      control: () => run?.request ?? null,
      waiting: (mark) => {
        if (!counts() || !AT_WORK.includes(job.record.status)) return;
        this.set(job, withWaitingMark(job.record, mark));
        this.changed(list);
      },
      card: this.cardChain,
    };
  }

  private jobs(): Job[] {
    return [...(this.list?.jobs.values() ?? [])].filter((job) => job.isAccepted);
  }

  private find(id: string): Job | undefined {
    const job = this.list?.jobs.get(id);
    return job?.isAccepted ? job : undefined;
  }

  private viewOf(job: Job): TaskView {
    job.view ??= toView(job.record, this.executors.get(job.record.kind));
    return job.view;
  }

  private set(job: Job, record: TaskRecord): void {
    job.record = frozen(record);
    job.view = undefined;
  }

  /** Once its write has ended: whether the change is on disk, and the list still the present one. */
  private changed(list: JobList): Promise<boolean> {
    if (list !== this.list) return Promise.resolve(false);
    // First the write: whoever hears the news may withdraw the list. One that fails is made good by the next.
    const isStored = this.write(list).then(
      () => list === this.list,
      () => false,
    );
    this.publish();
    return isStored;
  }

  /** Stores the list as it is now, after all earlier writes. */
  private async write(list: JobList): Promise<void> {
    const { persistence } = list;
    if (list !== this.list) throw new Error('task scope closed');
    if (!persistence) throw new Error('task store unavailable');
    const records = Array.from(list.jobs.values(), ({ record }) => record);
    const written = this.writeChain(() => persistence.save(records));
    this.writes.add(written);
    try {
      await written;
    } catch (error) {
      log.warn('[tasks] the list could not be written', error);
      throw error;
    } finally {
      this.writes.delete(written);
    }
  }

  private publish(): void {
    this.progress.cancel();
    this.version += 1;
    this.wakeWaiters();
    this.options.onSnapshot(this.snapshot());
  }

  private wakeWaiters(): void {
    for (const waiter of this.waiters) {
      const view = this.view(waiter.id);
      if (view && isPending(view.status)) continue;
      this.waiters.delete(waiter);
      waiter.settle(view);
    }
  }

  private now(): Date {
    return this.options.now?.() ?? new Date();
  }
}

/** Whether a run of this kind leaves anything that a later start asks about or clears away. */
function leavesTraces({ checkResult, discard, onLoaded }: TaskExecutor): boolean {
  return [checkResult, discard, onLoaded].some(Boolean);
}

/** Until all have settled, however, or the time is over. */
function within(limitMs: number, promises: readonly Promise<void>[]): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, limitMs);
    void Promise.allSettled(promises).then(() => {
      clearTimeout(timer);
      resolve();
    });
  });
}
