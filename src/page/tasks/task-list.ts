import { isFinished, type TaskModule, type TaskSnapshot, type TaskView } from '#shared/tasks';

export type TaskTab = 'open' | 'finished';
export type TaskFilter = TaskModule | 'all';

export const isPreviewTask = ({ kind }: Pick<TaskView, 'kind'>): boolean =>
  kind === 'vault-preview' || kind === 'cloud-preview';

/** It won't go on unless its owner does something. Nobody waits for a preview that was broken off. */
export const needsAttention = (task: Pick<TaskView, 'status' | 'kind'>): boolean =>
  task.status === 'needs-action' ||
  task.status === 'unknown' ||
  (task.status === 'paused' && !isPreviewTask(task));

/** By job id: where a job stays for now, whatever becomes of it. */
export type HeldPlaces = ReadonlyMap<string, number>;

const NONE_HELD: HeldPlaces = new Map();

const inOrder = (a: string, b: string) => (a < b ? -1 : Number(a > b));

/** Held jobs first. Open: what needs its owner, then the oldest first. Finished: the latest first. */
export function sortTasks(tasks: readonly TaskView[], tab: TaskTab, held = NONE_HELD): TaskView[] {
  const placeOf = ({ id }: TaskView) => held.get(id) ?? held.size;
  return [...tasks].sort(
    (a, b) =>
      placeOf(a) - placeOf(b) ||
      (tab === 'finished'
        ? inOrder(b.endedAt ?? '', a.endedAt ?? '')
        : Number(needsAttention(b)) - Number(needsAttention(a)) || inOrder(a.createdAt, b.createdAt)),
  );
}

/** In the snapshot's order. */
export function tasksIn(
  snapshot: TaskSnapshot,
  tab: TaskTab,
  filter: TaskFilter,
  held = NONE_HELD,
): TaskView[] {
  if (snapshot.kind !== 'ready') return [];
  return snapshot.tasks.filter(
    ({ id, module, status }) =>
      (filter === 'all' || module === filter) &&
      (held.has(id) || isFinished(status) === (tab === 'finished')),
  );
}
