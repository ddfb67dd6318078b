import { CardAdapterError } from '@corvel/card-adapter';
import type { ServerApiReason } from '@corvel/contract';
import { log } from '@corvel/log';
import { GmKeyError } from '../gm/key-error';
import type { TaskContext, TaskOutcome, TaskReason } from '../task/task-executor';
import { needsAction } from '../task/task-executor';
import { errorCode } from '../user-files/file-errors';
import { onceReleased } from '../user-files/vault-fs';

export { dropTemporary } from '../user-files/temporaries';

/** Of the job that a transfer is part of. */
export type TransferContext = Pick<TaskContext, 'id' | 'progress' | 'control' | 'waiting' | 'card'>;

/** The outcome that a pending pause or cancel asks for; null without one. */
export function stopOutcome(
  context: Pick<TaskContext, 'control'>,
  whenPaused: TaskReason,
): TaskOutcome | null {
  const request = context.control();
  if (request === null) return null;
  return request === 'cancel' ? { kind: 'cancelled' } : { kind: 'paused', reason: whenPaused };
}

/**
 * Before a run writes on in an earlier one's temporary file, which a scanner may still read. False when the job is asked
 * to stop.
 */
export async function mayGoOnIn(path: string, context: Pick<TaskContext, 'control'>): Promise<boolean> {
  const shouldStop = () => context.control() !== null;
  // Who opens one that is held to the end tells why it fails.
  await onceReleased(path, shouldStop).catch(() => undefined);
  return !shouldStop();
}

/** Ends card work from within its progress. */
export function throwIfAskedToStop(context: Pick<TaskContext, 'control'>): void {
  if (context.control() !== null) throw new Error('asked to stop');
}

/** No answer came: the same request may do later. */
export function isUnreachable(reason: ServerApiReason | 'card'): boolean {
  return reason === 'network' || reason === 'unknown';
}

export function isCardFailure(error: unknown): boolean {
  return error instanceof CardAdapterError || (error instanceof GmKeyError && error.reason === 'card');
}

/** What the user is told of whatever a step has thrown. */
export function outcomeOfError(error: unknown): TaskOutcome {
  log.warn('[transfer] a step failed', error);
  if (isCardFailure(error)) return needsAction('tasks.reason.not-ready');
  if (error instanceof GmKeyError && error.reason === 'network') return needsAction('tasks.reason.offline');
  return needsAction(errorCode(error) === 'ENOSPC' ? 'tasks.reason.disk-full' : 'tasks.reason.failed');
}
