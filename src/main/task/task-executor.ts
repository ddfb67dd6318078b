import type { TextKey } from '@corvel/i18n';
import {
  TASK_KINDS,
  type TaskAction,
  type TaskKind,
  type TaskModule,
  type TaskStage,
  type TaskStatus,
  type TaskView,
} from '#shared/tasks';

/** Tells the user why a job stands where it stands. */
export type TaskReason = TextKey;

export type TaskOutcome =
  | { kind: 'completed' }
  /** `needsDiscard`: the run could not clear everything away itself. */
  | { kind: 'cancelled'; needsDiscard?: boolean }
  /** Given up for good. */
  | { kind: 'ended' }
  | { kind: 'paused'; reason?: TaskReason }
  /** The user may resume or end it. Without a reason: "tasks.reason.failed". */
  | { kind: 'needs-action'; reason?: TaskReason }
  /** A step may have taken effect; only `checkResult` settles it. */
  | { kind: 'unknown'; reason?: TaskReason };

/** Whether the interrupted work took effect. */
export type TaskCheckResult = 'completed' | 'not-done' | 'unknown';

/** Intent and checkpoint are copies through JSON. Once the account or the card has changed, nothing reported counts. */
export interface TaskContext<Intent = unknown, Checkpoint = unknown> {
  id: string;
  intent: Intent;
  /** The last one saved before this call. */
  checkpoint: Checkpoint | null;
  /** Cheap, and not stored: call it for every piece. Earlier stages count as done. */
  progress(stage: TaskStage, done: number, total: number): void;
  /**
   * Settles once it is on disk, which takes the card and the whole list: for coarse boundaries. Rejects when the
   * write fails, and with "task scope closed" after a change of account or card. May be awaited inside `card`.
   */
  saveCheckpoint(data: Checkpoint | null): Promise<void>;
  /** Nothing interrupts a run: it asks at its safe boundaries, and settles with "paused" or "cancelled". */
  control(): 'pause' | 'cancel' | null;
  waiting(mark: 'card' | 'network' | null): void;
  /** After all card work that any job handed in before. Never nested: the inner would wait for the outer. */
  card<T>(work: () => Promise<T>): Promise<T>;
}

/** What an area writes for one kind of job. */
export interface TaskWork<Intent = unknown, Checkpoint = unknown> {
  /**
   * Runs again after a pause or a restart, with the last checkpoint. A throw counts as "needs-action". Where the kind has
   * any of the functions below, its start is on disk by now.
   */
  run(context: TaskContext<Intent, Checkpoint>): Promise<TaskOutcome>;
  /** Only reads. With it an interrupted job comes back "unknown", without it "paused". An outcome can say why. */
  checkResult?(context: TaskContext<Intent, Checkpoint>): Promise<TaskCheckResult | TaskOutcome>;
  /**
   * Clears away what a stopped job left when the user cancels or ends it. A run that is cancelled does so itself.
   * Nobody waits for it. If the client or the card goes before it has settled, it is called again with the next list.
   */
  discard?(context: TaskContext<Intent, Checkpoint>): Promise<void>;
  /**
   * Clears away what must not lie about until the user decides, such as half a decrypted file. Called for every job
   * that has started and not finished, each time its list is read. The job's next run waits for it.
   */
  onLoaded?(context: TaskContext<Intent, Checkpoint>): Promise<void>;
}

export interface TaskExecutor<Intent = unknown, Checkpoint = unknown> extends TaskWork<Intent, Checkpoint> {
  module: TaskModule;
  kind: TaskKind;
  steps: readonly TaskStage[];
  /** False: only while the job is queued. */
  pausable?: boolean;
  unpausableStages?: readonly TaskStage[];
}

/** The work with the rest from its kind's row. `work` is a record of functions, not an instance of a class. */
export function executorOf<Intent, Checkpoint = null>(
  kind: TaskKind,
  work: TaskWork<Intent, Checkpoint>,
): TaskExecutor<Intent, Checkpoint> {
  const { module, steps, pausable, unpausableStages } = TASK_KINDS[kind];
  return { module, kind, steps, pausable, unpausableStages, ...work };
}

export interface TaskSubmission {
  kind: TaskKind;
  /** Shown in the task center. */
  name: string;
  /** Kept as JSON, and never changed. */
  intent: unknown;
}

export interface TaskIntentEntry<Intent = unknown> {
  id: string;
  status: TaskStatus;
  intent: Readonly<Intent>;
}

/** The task center as the areas see it; each takes a `Pick` of it. */
export interface TaskCenter {
  register(executor: TaskExecutor): void;
  /**
   * The id, once the job is on disk; a list that is still being read is waited for. Null without a signed-in user's
   * verified card, or when it can't be stored.
   */
  submit(submission: TaskSubmission): Promise<string | null>;
  /** Whether the action was accepted. All but "check-result" take effect before the call returns. */
  control(id: string, action: TaskAction): Promise<boolean>;
  view(id: string): TaskView | null;
  /** The job's view once it is neither queued nor active; null as soon as it or its list is gone. */
  wait(id: string): Promise<TaskView | null>;
  /** Waits as `submit` does. Only after a true does `intentsOf` know the jobs of earlier days. */
  listIsRead(): Promise<boolean>;
  /** In the order of the list, finished jobs and those still being submitted too. */
  intentsOf<Intent = unknown>(kind: TaskKind): TaskIntentEntry<Intent>[];
}

export function needsAction(reason: TaskReason): TaskOutcome {
  return { kind: 'needs-action', reason };
}
