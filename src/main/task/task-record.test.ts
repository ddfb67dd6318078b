/*
 * Covers the pure functions that derive something from a stored job: what the page is shown, which
 * actions it may offer, and how a job comes back after an interruption. Records are built by hand
 * and executors come from executorOf, so the real rows of TASK_KINDS decide what can be paused. No
 * service, clock or store takes part.
 */
import { expect, it } from 'vitest';
import type { TaskKind, TaskStatus } from '#shared/tasks';
import { executorOf } from './task-executor';
import { recovered, type TaskRecord, toView, withWaitingMark } from './task-record';

/**
 * Only its presence matters here, since none of these tests starts a run.
 */
const run = async () => ({ kind: 'completed' }) as const;

/**
 * There is a single step, "decrypting" at 3 of 9, whatever stage is passed in. With another stage
 * the view finds no step and shows 0 of 0.
 */
function recordOf(kind: TaskKind, status: TaskStatus, stage = 'decrypting'): TaskRecord {
  const job = { id: 'a', accountId: 'user', module: 'vault', name: '合同.pdf', attempt: 1 } as const;
  const steps = [{ stage: 'decrypting', done: 3, total: 9 }];
  return { ...job, kind, status, stage, steps, intent: { path: 'C:\\a' }, checkpoint: 1, createdAt: 'then' };
}

// Besides each status, the rows pin down pausing. A queued job can always be paused, even of a
// kind that can't be once it runs; "cloud-save-to-vault" loses the action only in some stages; and
// the reason for that is given only while the status is "running", not while it waits for the
// card.
it.each<[TaskKind, TaskStatus, string, string[], string?]>([
  ['cloud-retrieve', 'queued', 'queued', ['pause', 'cancel']],
  ['cloud-retrieve', 'running', 'decrypting', ['pause', 'cancel']],
  ['cloud-retrieve', 'waiting-card', 'decrypting', ['pause', 'cancel']],
  ['cloud-retrieve', 'waiting-network', 'downloading', ['pause', 'cancel']],
  ['cloud-retrieve', 'pausing', 'decrypting', []],
  ['cloud-retrieve', 'paused', 'decrypting', ['resume', 'cancel']],
  ['cloud-retrieve', 'cancelling', 'decrypting', []],
  ['cloud-retrieve', 'needs-action', 'decrypting', ['resume', 'end']],
  ['cloud-retrieve', 'unknown', 'decrypting', ['check-result']],
  ['cloud-retrieve', 'completed', 'decrypting', []],
  ['cloud-retrieve', 'cancelled', 'decrypting', []],
  ['cloud-retrieve', 'ended', 'decrypting', []],
  ['vault-export', 'queued', 'decrypting', ['pause', 'cancel']],
  ['vault-export', 'running', 'decrypting', ['cancel'], 'tasks.cannot-pause'],
  ['vault-export', 'waiting-card', 'decrypting', ['cancel']],
  ['cloud-save-to-vault', 'running', 'downloading', ['pause', 'cancel']],
  ['cloud-save-to-vault', 'running', 'decrypting', ['cancel'], 'tasks.cannot-pause'],
])('%s, %s, %s: offers %j', (kind, status, stage, actions, reason) => {
  const view = toView(recordOf(kind, status, stage), executorOf(kind, { run }));
  expect([view.actions, view.reason]).toEqual([actions, reason]);
});

it('shows the page neither intent nor checkpoint, and a job’s own reason first', () => {
  const record = withWaitingMark(recordOf('vault-export', 'running'), 'network');
  // The strict comparison also fails on extra keys that are undefined, so a view without an end
  // must leave out endedAt altogether.
  expect(toView(record, executorOf('vault-export', { run }))).toStrictEqual({
    id: 'a',
    module: 'vault',
    kind: 'vault-export',
    name: '合同.pdf',
    status: 'waiting-network',
    stage: 'decrypting',
    steps: [{ stage: 'decrypting', done: 3, total: 9 }],
    done: 3,
    total: 9,
    reason: 'tasks.reason.waiting-network',
    actions: ['cancel'],
    createdAt: 'then',
  });
});

// Of a kind that a later version has brought, say.
it.each<[TaskStatus, string[], string?]>([
  ['unknown', ['end'], 'tasks.not-integrated'],
  ['paused', ['resume', 'cancel'], 'tasks.not-integrated'],
  ['needs-action', ['resume', 'end'], 'tasks.not-integrated'],
  ['completed', []],
])('a job that is %s and that nobody can do offers %j', (status, actions, reason) => {
  // No executor is passed, which is what makes "unknown" offer "end": nobody could answer a check.
  const view = toView(recordOf('vault-merge' as TaskKind, status));
  expect([view.actions, view.reason]).toEqual([actions, reason]);
});

const EXECUTORS = {
  checking: executorOf('vault-import', { run, checkResult: async () => 'unknown' }),
  plain: executorOf('vault-import', { run }),
  no: undefined,
};

// Jobs that aren't pending come back untouched. For the rest, "waiting-network" with a checkResult
// may have taken effect and becomes "unknown", while "queued" has done nothing yet and becomes
// "paused" even with one.
it.each<[TaskStatus, keyof typeof EXECUTORS, TaskStatus, string?]>([
  ['completed', 'no', 'completed'],
  ['paused', 'no', 'paused'],
  ['needs-action', 'checking', 'needs-action'],
  ['unknown', 'plain', 'unknown'],
  ['queued', 'no', 'needs-action', 'tasks.not-integrated'],
  ['queued', 'checking', 'paused', 'tasks.reason.interrupted'],
  ['cancelling', 'checking', 'needs-action', 'tasks.reason.interrupted'],
  ['waiting-network', 'checking', 'unknown', 'tasks.reason.interrupted'],
  ['pausing', 'checking', 'unknown', 'tasks.reason.interrupted'],
  ['running', 'plain', 'paused', 'tasks.reason.interrupted'],
])('a job stored as %s, with %s executor, comes back %s', (stored, executor, status, reason) => {
  // The checkpoint of 1 has to survive each recovery, as a later run or clean-up starts from it.
  const record = recovered(recordOf('vault-import', stored), EXECUTORS[executor], 'client-ended');
  expect([record.status, record.reason, record.checkpoint]).toEqual([status, reason, 1]);
});
