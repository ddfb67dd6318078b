/*
 * Builds jobs whose steps agree with their stage and byte counts, and wraps them into a ready
 * snapshot, as the task page would read it.
 */
import { isFinished, TASK_KINDS, type TaskKind, type TaskSnapshot, type TaskView } from '#shared/tasks';

/** For tests and the gallery: a job that runs, 40% into its first step, unless `fields` say otherwise. */
export function sampleTask(id: string, kind: TaskKind, fields: Partial<TaskView> = {}): TaskView {
  const { module, steps: stages } = TASK_KINDS[kind];
  const { status = 'running', stage = stages[0] ?? 'queued', done = 19_200_000, total = 48_000_000 } = fields;
  const current = (stages as readonly string[]).indexOf(stage);
  // With stage 'uploading', the encrypting step before it is full at 48 of 48 million, uploading
  // has 19.2 million, and verifying after it has 0 of 0.
  const steps = stages.map((name, index) =>
    index > current
      ? { stage: name, done: 0, total: 0 }
      : { stage: name, done: index < current ? total : done, total },
  );
  return {
    ...{ id, module, kind, status, stage, steps, done, total },
    name: `${id}.pdf`,
    actions: isFinished(status) ? [] : ['pause', 'cancel'],
    createdAt: '2026-11-03T01:20:00.000Z',
    ...fields,
  };
}

/**
 * Shared by the whole module, so a later snapshot outranks an earlier one.
 */
let version = 0;

export function snapshotOf(tasks: readonly TaskView[], partial = false): TaskSnapshot {
  return { kind: 'ready', version: ++version, tasks, partial };
}
