/*
 * Draws the task list as a treegrid with absolute row positions, so that the rows handed back by
 * useWindowedRows are the ones in the page. TaskTable owns which job is unfolded, and useRowFocus
 * owns which job holds the focus. The focused index goes to the windowing hook as the row to keep,
 * and the drawn rows report focus back through enter. Arrow keys change state first, and the real
 * focus moves after the next render.
 */
import { lookup } from '@corvel/i18n';
import { type KeyboardEvent, useCallback, useLayoutEffect, useRef, useState } from 'react';
import type { TaskView } from '#shared/tasks';
import { useWindowedRows } from '../kit';
import { ROW_KEY_STEPS } from '../kit/layers/list-keys';
import { isFocusLost } from '../lib/use-arrival';
import { TaskDetailRow, TaskRow, type TaskRowProps } from './task-row';
import './task-table.css';
import { TASK_TAB_LABELS } from './task-texts';

const ROW_HEIGHT = 69;

export interface TaskTableProps extends Pick<TaskRowProps, 'finished' | 'onAction' | 'onBack'> {
  tasks: readonly TaskView[];
}

/** Draws the jobs near the view. Keep the two functions the same, and only a job with news is drawn again. */
export function TaskTable({ tasks, finished, onAction, onBack }: TaskTableProps) {
  // Held by id, not by index, so the same job stays unfolded when others are added or removed
  // above it.
  const [expanded, setExpanded] = useState<string | null>(null);
  const toggle = useCallback((id: string) => setExpanded((last) => (last === id ? null : id)), []);
  const focus = useRowFocus(tasks);
  const keyOf = useCallback((index: number) => tasks[index]!.id, [tasks]);
  const { listRef, height, rows, measure } = useWindowedRows({
    count: tasks.length,
    rowHeight: ROW_HEIGHT,
    keyOf,
    keep: focus.index,
  });
  // Becomes -1 when the unfolded job has left the list, so neither the row count nor the row
  // numbers allow for a detail row that isn't drawn.
  const expandedAt = expanded === null ? -1 : tasks.findIndex(({ id }) => id === expanded);
  const hasDetail = expandedAt >= 0;

  return (
    <div ref={focus.rootRef} className="cvl-task-table" data-finished={finished} data-testid="tasks-table">
      <table
        ref={listRef}
        // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: its rows take the focus and unfold
        role="treegrid"
        aria-label={lookup(TASK_TAB_LABELS[finished ? 'finished' : 'open'])}
        aria-rowcount={1 + tasks.length + Number(hasDetail)}
        style={{ height }}
        onKeyDown={focus.walk}
        onBlur={focus.leave}
      >
        <thead>
          <tr aria-rowindex={1}>
            <th scope="col">{lookup('tasks.col.name')}</th>
            <th scope="col" data-column="progress">
              {lookup('tasks.col.progress')}
            </th>
            <th scope="col">{lookup('tasks.col.status')}</th>
            <th scope="col">{lookup(finished ? 'tasks.col.ended' : 'tasks.col.created')}</th>
            <th scope="col">
              <span className="cvl-visually-hidden">{lookup('assets.list.col.actions')}</span>
            </th>
          </tr>
        </thead>
        {rows.map(({ index, top }) => {
          const task = tasks[index]!;
          const open = index === expandedAt;
          // Row numbers start at 1 and the header takes the first. With index 3 unfolded, that job
          // is row 5, its detail row 6, and index 4 becomes 4 + 2 + 1 = 7.
          const rowIndex = index + 2 + Number(hasDetail && index > expandedAt);
          return (
            <tbody
              key={task.id}
              ref={measure}
              data-index={index}
              style={{ top }}
              onFocus={() => focus.enter(index)}
            >
              <TaskRow {...{ task, finished, open, rowIndex, onAction, onBack }} onToggle={toggle} />
              {open && <TaskDetailRow task={task} rowIndex={rowIndex + 1} />}
            </tbody>
          );
        })}
      </table>
    </div>
  );
}

/** The focus follows the arrow keys, and stays in the list when its button or its whole job goes. */
function useRowFocus(tasks: readonly TaskView[]) {
  const rootRef = useRef<HTMLDivElement>(null);
  const [held, setHeld] = useState<{ id: string; at: number } | null>(null);
  const isWalking = useRef(false);
  const found = held ? tasks.findIndex(({ id }) => id === held.id) : -1;
  // When the held job is gone, its old place decides. Held at 4 with three jobs left gives 2, and
  // an empty list gives -1, which means no row.
  const index = held && found < 0 ? Math.min(held.at, tasks.length - 1) : found;

  // Has no dependency list on purpose of timing: the row or button may vanish in any render, so
  // each one is checked before the browser paints.
  useLayoutEffect(() => {
    const scrolls = isWalking.current;
    if (index < 0 || !(scrolls || isFocusLost())) return;
    const row = rootRef.current?.querySelector<HTMLElement>(`[data-index="${index}"] > tr`);
    // Scrolls for an arrow key, but not when it merely restores lost focus, so the list doesn't
    // jump under the reader.
    row?.focus({ preventScroll: !scrolls });
    isWalking.current = false;
  });

  const enter = (at: number) => setHeld({ id: tasks[at]!.id, at });

  function walk(event: KeyboardEvent) {
    const step = ROW_KEY_STEPS[event.key];
    if (step === undefined) return;
    event.preventDefault();
    isWalking.current = true;
    // Clamped to the list, so a step of -1 from index 0 stays at 0. The new held object causes a
    // render even then, and the effect clears isWalking.
    enter(Math.min(Math.max(index + step, 0), tasks.length - 1));
  }

  return { rootRef, index, enter, walk, leave: () => setHeld(null) };
}
