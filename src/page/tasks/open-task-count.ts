import { isFinished, type TaskSnapshot } from '#shared/tasks';

/** Null while the whole list isn't known. */
export function openTaskCount(snapshot: TaskSnapshot): number | null {
  if (snapshot.kind !== 'ready' || snapshot.partial) return null;
  return snapshot.tasks.filter(({ status }) => !isFinished(status)).length;
}
