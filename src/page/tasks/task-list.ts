import { isFinished, type TaskModule, type TaskSnapshot, type TaskView } from '#shared/tasks';

export type TaskTab = 'open' | 'finished';
export type TaskFilter = TaskModule | 'all';

/** It won't go on unless its owner does something. */
export const needsAttention = ({ status }: Pick<TaskView, 'status'>): boolean =>
  status === 'needs-action' || status === 'unknown';

const inOrder = (a: string, b: string) => (a < b ? -1 : Number(a > b));

/** Open: what needs its owner, then the oldest first. Finished: the latest first. */
export function sortTasks(tasks: readonly TaskView[], tab: TaskTab): TaskView[] {
  return [...tasks].sort((a, b) =>
    tab === 'finished'
      ? inOrder(b.endedAt ?? '', a.endedAt ?? '')
      : Number(needsAttention(b)) - Number(needsAttention(a)) || inOrder(a.createdAt, b.createdAt),
  );
}

/** In the snapshot's order. */
export function tasksIn(snapshot: TaskSnapshot, tab: TaskTab, filter: TaskFilter): TaskView[] {
  if (snapshot.kind !== 'ready') return [];
  return snapshot.tasks.filter(
    ({ module, status }) =>
      (filter === 'all' || module === filter) && isFinished(status) === (tab === 'finished'),
  );
}
