/*
 * Draws a job as a table row, and its detail as a second row of the same table. The row keeps no
 * state: whether it is unfolded comes in as a prop, and clicks and keys go out through callbacks.
 * It is memoized with a comparison by content, because each snapshot may bring new objects for
 * jobs that haven't changed. What is said of the steps comes from the same functions for the bars
 * and the detail, so the two agree.
 */
import { lookup } from '@corvel/i18n';
import { type KeyboardEvent, type MouseEvent, memo } from 'react';
import { isFinished, type TaskAction, type TaskModule, type TaskView } from '#shared/tasks';
import { Button, ChevronRightIcon, FileKindIcon, fileIconKind, Verbatim } from '../kit';
import { formatAssetDate } from '../lib/format-date';
import { sameData } from '../lib/same-data';
import { needsAttention } from './task-list';
import { TaskProgress } from './task-progress';
import { taskStepInfo, taskStepName, taskStepsOf } from './task-steps';
import { formatTaskTime, taskActionKey, taskOrigin, taskStatusKey } from './task-texts';

/**
 * The callbacks are given the id or the module, so one set of functions can serve all rows. A new
 * function for each row and drawing would defeat the memo.
 */
export interface TaskRowProps {
  task: TaskView;
  /**
   * Stands apart from the task's own status: a row held in the open list may show a job that has
   * ended, and it then still has its progress and its creation time.
   */
  finished: boolean;
  /** Its detail stands below it. */
  open: boolean;
  /** Among all rows of the table, drawn or not. */
  rowIndex: number;
  /**
   * Asks for the detail to be shown or hidden. The row changes when `open` comes back different.
   */
  onToggle: (id: string) => void;
  onAction: (id: string, action: TaskAction) => void;
  onBack: (module: TaskModule) => void;
}

export const TaskRow = memo(function TaskRow({
  task,
  finished,
  open,
  rowIndex,
  onToggle,
  onAction,
  onBack,
}: TaskRowProps) {
  const { id, name, module, reason } = task;
  // A finished job without an end date shows when it was created.
  const { date, time } = formatAssetDate((finished && task.endedAt) || task.createdAt);
  const calmTone = isFinished(task.status) ? 'neutral' : 'primary';
  // Needing the owner outweighs the rest: a paused import is a warning, while a paused preview
  // keeps the calm tone.
  const tone = needsAttention(task) ? 'warning' : calmTone;

  function click({ target }: MouseEvent) {
    // Clicks on the buttons bubble up to the row. Without this check, stopping a job would also
    // unfold it. The whole cell is exempt, so a near miss beside a button does nothing.
    if (!(target as Element).closest('[data-column="actions"]')) onToggle(id);
  }

  function press(event: KeyboardEvent) {
    // Keys pressed on a button inside bubble up as well. They have to press that button, so only
    // the row's own focus counts.
    if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return;
    // The space bar would otherwise scroll the page.
    event.preventDefault();
    // A key held down repeats and would fold and unfold the row in turns. The default is still
    // prevented for the repeats.
    if (!event.repeat) onToggle(id);
  }

  return (
    <tr
      className="cvl-task-row"
      tabIndex={0}
      aria-expanded={open}
      aria-rowindex={rowIndex}
      onClick={click}
      onKeyDown={press}
      data-testid="tasks-row"
      data-status={task.status}
    >
      <td data-column="name">
        <ChevronRightIcon className="cvl-task-row__chevron" />
        <FileKindIcon kind={fileIconKind(/\.([^.]*)$/.exec(name)?.[1])} width={32} height={32} />
        <div>
          <Verbatim className="cvl-task-row__name" title={name}>
            {name}
          </Verbatim>
          <p className="cvl-task-row__small">{taskOrigin(task)}</p>
          {reason && (
            <p className="cvl-task-row__reason" data-tone={tone === 'warning' ? tone : 'neutral'}>
              {lookup(reason)}
            </p>
          )}
        </div>
      </td>
      <td data-column="progress">{!finished && <TaskProgress task={task} />}</td>
      <td data-column="status">
        <span className="cvl-task-row__status" data-tone={tone}>
          {lookup(taskStatusKey(task))}
        </span>
      </td>
      <td data-column="time" className="cvl-task-row__small cvl-numbers">
        <p>{date}</p>
        <p>{time}</p>
      </td>
      <td data-column="actions">
        {task.actions.map((action) => (
          <Button
            key={action}
            size="sm"
            variant={action === 'resume' || action === 'check-result' ? 'soft' : 'text'}
            color={action === 'cancel' || action === 'end' ? 'error' : 'primary'}
            // The second click of a double click would meet whatever the first has brought under the pointer.
            onClick={({ detail }) => detail < 2 && onAction(id, action)}
            data-testid="tasks-action"
            data-action={action}
          >
            {lookup(taskActionKey(task, action))}
          </Button>
        ))}
        <Button size="sm" color="black" onClick={() => onBack(module)} data-testid="tasks-back">
          {lookup('tasks.back-to-module')}
        </Button>
      </td>
    </tr>
  );
}, sameData);

/**
 * Its one cell spans the five columns of `TaskRow`, so the two have to change together. Unlike the
 * bars, the list names the steps without bytes too, such as verifying.
 */
export function TaskDetailRow({ task, rowIndex }: Pick<TaskRowProps, 'task' | 'rowIndex'>) {
  // A job stored without steps gets a single one made from its stage. A queued one gets none, and
  // the list is left out.
  const steps = taskStepsOf(task);
  return (
    <tr className="cvl-task-detail" aria-rowindex={rowIndex} data-testid="tasks-detail">
      <td colSpan={5}>
        {steps.length > 0 && (
          <div>
            <p className="cvl-task-row__small">{lookup('tasks.detail.stages')}</p>
            <ol>
              {steps.map(({ stage }, index) => {
                // Takes all the steps, because a waiting step's text names the one before it.
                const { text, tone } = taskStepInfo(task, steps, index);
                return (
                  <li key={stage} data-step={tone}>
                    <b>{taskStepName(stage)}</b>
                    <span>{text}</span>
                  </li>
                );
              })}
            </ol>
          </div>
        )}
        <div className="cvl-task-detail__times cvl-task-row__small cvl-numbers">
          <p>{lookup('tasks.detail.created', { time: formatTaskTime(task.createdAt) })}</p>
          {task.endedAt && <p>{lookup('tasks.detail.ended', { time: formatTaskTime(task.endedAt) })}</p>}
        </div>
      </td>
    </tr>
  );
}
