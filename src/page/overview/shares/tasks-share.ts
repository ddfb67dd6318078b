/*
 * Reduces the task snapshot to two counts and turns these into at most two rows for the overview.
 * The rows see the counts alone, so `partial` has to be passed on by whoever uses the share.
 */
import { lookup } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import type { TaskSnapshot, TaskStatus } from '#shared/tasks';
import { sameData } from '../../lib/same-data';
import { needsAttention } from '../../tasks/task-list';
import { actionOf, type ContinueItem, type OverviewActions } from '../overview-model';

export interface TasksShare {
  attention: number;
  /** Without the files of conversations, which have rows of their own. */
  running: number;
  /** There may be more. */
  partial: boolean;
}

const UNDER_WAY: readonly TaskStatus[] = ['queued', 'running', 'waiting-card', 'waiting-network', 'pausing'];

/**
 * Returns a new object on each call, which is why the hook below compares results with `sameData`
 * and not by identity.
 */
function countsOf(snapshot: TaskSnapshot): TasksShare {
  // The zeros stand for not knowing, and `partial` says so.
  if (snapshot.kind !== 'ready') return { attention: 0, running: 0, partial: true };
  // The counts are taken separately: a running messaging task is left out of `running`, but can
  // still count for attention.
  const { tasks, partial } = snapshot;
  return {
    attention: tasks.filter(needsAttention).length,
    running: tasks.filter(({ module, status }) => module !== 'messaging' && UNDER_WAY.includes(status))
      .length,
    partial,
  };
}

/** Progress alone changes no count, and draws nothing. */
export const useTasksShare = (): TasksShare =>
  useAtomSelector(useRuntime().atoms.get('tasks.state'), countsOf, sameData);

/**
 * Tasks that need attention come before those under way, and a count of zero gives no row.
 */
export function tasksWork(
  { attention, running }: TasksShare,
  { openTasks }: OverviewActions,
): ContinueItem[] {
  const type = lookup('nav.v12.tasks');
  const items: ContinueItem[] = [];
  if (attention > 0) {
    const stage = lookup('overview.task.files-attention', { count: attention });
    items.push({
      id: 'tasks-attention',
      type,
      stage,
      tone: 'warning',
      action: actionOf('overview.continue.check', openTasks),
    });
  }
  if (running > 0) {
    const stage = lookup('overview.task.files-running', { count: running });
    items.push({
      id: 'tasks-running',
      type,
      stage,
      action: actionOf('overview.continue.progress', openTasks),
    });
  }
  return items;
}
