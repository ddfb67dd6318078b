import type { CloudTaskFailure, CloudTaskPhase, CloudTaskState } from '#shared/cloud';
import type { TaskView } from '#shared/tasks';
import type { TaskReason } from '../task/task-executor';

const FAILED_REASON: ReadonlyMap<string | undefined, CloudTaskFailure> = new Map<
  TaskReason,
  CloudTaskFailure
>([
  ['cloud.upload.name-taken', 'name-taken'],
  ['cloud.upload.name-held', 'name-held'],
  ['tasks.reason.asset-name-taken', 'name-taken'],
  ['cloud.upload.quota', 'quota-exceeded'],
  ['tasks.reason.offline', 'offline'],
  ['tasks.reason.not-ready', 'not-ready'],
  ['tasks.reason.source-changed', 'source-changed'],
  ['tasks.reason.source-missing', 'not-found'],
  ['tasks.reason.target-missing', 'not-found'],
  ['tasks.reason.target-exists', 'target-exists'],
  ['tasks.reason.space-closed', 'outside-space'],
  ['tasks.reason.integrity', 'integrity'],
]);

/** A job in the terms of the cloud space's pages. */
export function cloudTaskOf(view: TaskView | null): CloudTaskState {
  if (!view) return { state: 'missing' };
  const { status, stage, done, total, steps, reason } = view;
  switch (status) {
    case 'completed':
      return { state: 'done' };
    case 'unknown':
      return { state: 'unknown' };
    case 'needs-action':
      return { state: 'failed', reason: FAILED_REASON.get(reason) ?? 'failed' };
    case 'cancelled':
    case 'ended':
      return { state: 'failed', reason: 'failed' };
    default:
      return { state: 'running', phase: phaseOf(stage), done, total, steps, status };
  }
}

function phaseOf(stage: string): CloudTaskPhase {
  if (stage === 'downloading' || stage === 'decrypting' || stage === 'uploading') return stage;
  return stage === 'verifying' ? 'uploading' : 'encrypting';
}
