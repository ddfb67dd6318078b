import {
  isFinished,
  type TaskAction,
  type TaskKind,
  type TaskModule,
  type TaskStatus,
  type TaskStep,
  type TaskView,
} from '#shared/tasks';
import type { TaskExecutor, TaskOutcome, TaskReason } from './task-executor';

const REASON_CLIENT_ENDED: TaskReason = 'tasks.reason.interrupted';
const REASON_CARD_AWAY: TaskReason = 'tasks.reason.card-away';
export const REASON_NOT_DONE: TaskReason = 'tasks.reason.not-done';
export const REASON_FAILED: TaskReason = 'tasks.reason.failed';
export const REASON_NOT_INTEGRATED: TaskReason = 'tasks.not-integrated';
const REASON_WAITING_NETWORK: TaskReason = 'tasks.reason.waiting-network';
const REASON_CANNOT_PAUSE: TaskReason = 'tasks.cannot-pause';

/** A job as it is stored. A change makes a new record, so whatever was derived from one stays true. */
export type TaskRecord = Readonly<{
  id: string;
  accountId: string;
  module: TaskModule;
  kind: TaskKind;
  name: string;
  status: TaskStatus;
  /** "queued" until the job first starts. */
  stage: string;
  steps: readonly TaskStep[];
  intent: unknown;
  checkpoint: unknown;
  createdAt: string;
  /** Runs started so far. */
  attempt: number;
  reason?: TaskReason;
  endedAt?: string;
  /** Of a cancelled or ended job, until its clean-up is through: the last checkpoint, which tells what is to go. */
  leftover?: { checkpoint: unknown };
}>;

export const ACTIONS: Readonly<Record<TaskStatus, readonly TaskAction[]>> = {
  queued: ['pause', 'cancel'],
  running: ['pause', 'cancel'],
  'waiting-card': ['pause', 'cancel'],
  'waiting-network': ['pause', 'cancel'],
  pausing: [],
  paused: ['resume', 'cancel'],
  cancelling: [],
  'needs-action': ['resume', 'end'],
  unknown: ['check-result'],
  completed: [],
  cancelled: [],
  ended: [],
};

/** Running, and not asked to stop. */
export const AT_WORK: readonly TaskStatus[] = ['running', 'waiting-card', 'waiting-network'];
export const ACTIVE: readonly TaskStatus[] = [...AT_WORK, 'pausing', 'cancelling'];

export function isPending(status: TaskStatus): boolean {
  return status === 'queued' || ACTIVE.includes(status);
}

export function actionsOf({ status, stage }: TaskRecord, executor?: TaskExecutor): readonly TaskAction[] {
  // This version doesn't know the kind, so nobody can check it.
  if (!executor && status === 'unknown') return ['end'];
  const isUnpausable =
    executor?.pausable === false || executor?.unpausableStages?.some((unpausable) => unpausable === stage);
  return ACTIONS[status].filter((action) => action !== 'pause' || status === 'queued' || !isUnpausable);
}

/** Frozen through and through: the channel to the page then writes it out only once. */
export function toView(record: TaskRecord, executor?: TaskExecutor): TaskView {
  const { id, module, kind, name, status, stage, steps, createdAt, endedAt } = record;
  const { done = 0, total = 0 } = steps.find((step) => step.stage === stage) ?? {};
  const actions = actionsOf(record, executor);
  const cannotPause = status === 'running' && !actions.includes('pause');
  const ownReason = record.reason ?? (cannotPause ? REASON_CANNOT_PAUSE : undefined);
  const reason = executor || isFinished(status) ? ownReason : REASON_NOT_INTEGRATED;
  return frozen({
    ...{ id, module, kind, name, status, stage, steps, done, total },
    ...(reason && { reason }),
    ...{ actions, createdAt },
    ...(endedAt && { endedAt }),
  });
}

export function withStatus(record: TaskRecord, status: TaskStatus, reason?: TaskReason): TaskRecord {
  const { reason: _former, ...rest } = record;
  return { ...rest, status, ...(reason && { reason }) };
}

export function withOutcome(record: TaskRecord, outcome: TaskOutcome, now: Date): TaskRecord {
  switch (outcome.kind) {
    case 'completed':
    case 'cancelled':
    case 'ended':
      return { ...withStatus(record, outcome.kind), checkpoint: null, endedAt: now.toISOString() };
    case 'paused':
      return withStatus(record, 'paused', outcome.reason);
    case 'needs-action':
      return withStatus(record, 'needs-action', outcome.reason ?? REASON_FAILED);
    case 'unknown':
      return withStatus(record, 'unknown', outcome.reason ?? record.reason);
  }
}

/** The same record for a stage that the job doesn't have. */
export function withProgress(record: TaskRecord, reported: TaskStep): TaskRecord {
  const position = record.steps.findIndex(({ stage }) => stage === reported.stage);
  if (position < 0) return record;
  const steps = record.steps.map((step, at) => {
    if (at === position) return reported;
    return at < position && step.total > 0 ? { ...step, done: step.total } : step;
  });
  return { ...record, stage: reported.stage, steps };
}

export function withWaitingMark(record: TaskRecord, mark: 'card' | 'network' | null): TaskRecord {
  if (mark === 'network') return withStatus(record, 'waiting-network', REASON_WAITING_NETWORK);
  const reason = record.reason === REASON_WAITING_NETWORK ? undefined : record.reason;
  return withStatus(record, mark === 'card' ? 'waiting-card' : 'running', reason);
}

/** A stored job as it stands after its client has ended or its card was away. None goes on by itself. */
export function recovered(
  record: TaskRecord,
  executor: TaskExecutor | undefined,
  since: 'client-ended' | 'card-away',
): TaskRecord {
  const { status } = record;
  if (!isPending(status)) return record;
  if (!executor) return withStatus(record, 'needs-action', REASON_NOT_INTEGRATED);
  const reason = since === 'card-away' ? REASON_CARD_AWAY : REASON_CLIENT_ENDED;
  if (status === 'cancelling') return withStatus(record, 'needs-action', reason);
  const mayHaveActed = status !== 'queued' && executor.checkResult !== undefined;
  return withStatus(record, mayHaveActed ? 'unknown' : 'paused', reason);
}

/** What is left of a value once it was stored. */
export function jsonCopy<Value>(value: Value): Value {
  return JSON.parse(JSON.stringify(value) ?? 'null');
}

/** Freezes the value and its parts. What is frozen already counts as frozen throughout. */
export function frozen<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null || Object.isFrozen(value)) return value;
  for (const part of Object.values(value)) frozen(part);
  return Object.freeze(value);
}
