import type { TaskView } from '#shared/tasks';
import type { TaskCenter, TaskOutcome, TaskReason } from '../task/task-executor';
import { needsAction } from '../task/task-executor';
import type { OpenVault } from './vault-host';

/** How the task center tells each failure of the vault's jobs. Any other is "tasks.reason.failed". */
const TASK_REASONS = {
  'not-ready': 'tasks.reason.not-ready',
  'not-found': 'tasks.reason.source-missing',
  'name-conflict': 'tasks.reason.asset-name-taken',
  'folder-not-found': 'tasks.reason.target-missing',
  'format-mismatch': 'tasks.reason.format-mismatch',
  'source-changed': 'tasks.reason.source-changed',
  'source-unreadable': 'assets.import.unreadable',
  'disk-space': 'tasks.reason.disk-space',
  'space-unknown': 'tasks.reason.space-unknown',
  network: 'tasks.reason.offline',
  'disk-full': 'tasks.reason.disk-full',
  'target-exists': 'tasks.reason.target-exists',
  'content-unavailable': 'tasks.reason.content-unavailable',
  'space-unavailable': 'tasks.reason.space-closed',
  'open-failed': 'assets.open.open-failed',
} as const satisfies Record<string, TaskReason>;

export type JobFailure = keyof typeof TASK_REASONS;

/** The same job can succeed after these, so it waits in the task center. */
const WORTH_RESUMING: readonly string[] = ['network', 'disk-full', 'io-failed'];

export function outcomeOfFailure(failure: JobFailure | 'io-failed'): TaskOutcome {
  return needsAction(failure === 'io-failed' ? 'tasks.reason.failed' : TASK_REASONS[failure]);
}

export function isJobFailure(reason: string): reason is JobFailure {
  return Object.hasOwn(TASK_REASONS, reason);
}

/**
 * For the request that waited for a job which now needs action: its failure, if it is one of those that the request
 * can tell. The job is ended where the user corrects the request and sends it anew.
 */
export async function takeFailure<const Failure extends JobFailure>(
  tasks: Pick<TaskCenter, 'control'>,
  { id, reason }: TaskView,
  told: readonly Failure[],
): Promise<Failure | 'io-failed'> {
  const failure = told.find((each) => TASK_REASONS[each] === reason) ?? 'io-failed';
  if (!WORTH_RESUMING.includes(failure)) await tasks.control(id, 'end');
  return failure;
}

/** The open vault, if it is that of the card for which the job was made. */
export function libraryOfJob(vault: OpenVault, { serial }: { serial: string }) {
  return vault.readySerial() === serial ? vault.library() : null;
}
