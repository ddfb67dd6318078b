/*
 * Draws a job's progress as one bar for each step that moves bytes. `taskStepInfo` decides what is
 * said of a step and whether it is done, current or pending, and the percentage follows from that
 * tone before any byte count.
 */
import { lookup } from '@corvel/i18n';
import type { TaskStep } from '#shared/tasks';
import { ProgressBar } from '../kit';
import { classNames } from '../lib/class-names';
import { formatTaskBytes } from '../lib/format-bytes';
import {
  BYTE_STAGES,
  type TaskProgressView,
  type TaskStepInfo,
  taskStepInfo,
  taskStepsOf,
} from './task-steps';
import './task-progress.css';

/** A bar for each step of a job that counts bytes; nothing where none does. */
export function TaskProgress({ task, className }: { task: TaskProgressView; className?: string }) {
  const steps = taskStepsOf(task);
  // The index has to be the one in the whole list, since `taskStepInfo` looks at the steps around
  // it. Filtering first would shift it.
  const bars = steps.flatMap((step, index) =>
    BYTE_STAGES.includes(step.stage)
      ? [<TaskStepBar key={step.stage} step={step} info={taskStepInfo(task, steps, index)} />]
      : [],
  );
  if (bars.length === 0) return null;
  return (
    <div className={classNames('cvl-task-progress', className)} data-testid="task-progress">
      {bars}
    </div>
  );
}

export function TaskStepBar({ step, info }: { step: TaskStep; info: TaskStepInfo }) {
  // Null leaves out the bar but keeps the text, so a step not yet measured doesn't look like one
  // stuck at 0.
  const percent = percentOf(step, info);
  return (
    <div className="cvl-task-step" data-step={info.tone} data-testid="task-step">
      <p className="cvl-task-step__texts">
        <span>{info.text}</span>
        {info.tone === 'current' && step.total > 0 && (
          <span className="cvl-task-step__bytes cvl-numbers">{bytesText(step)}</span>
        )}
      </p>
      {percent !== null && (
        <ProgressBar
          percent={percent}
          label={info.text}
          tone={info.tone === 'done' ? 'success' : 'primary'}
        />
      )}
    </div>
  );
}

/** Null while the step under way hasn't been measured. */
function percentOf({ done, total }: TaskStep, { tone }: TaskStepInfo): number | null {
  // A step can be done without ever having been measured, so its counts aren't asked.
  if (tone !== 'current') return tone === 'done' ? 100 : 0;
  // Rounded down, so 999 of 1000 bytes is 99 and not yet 100. Multiplying first matters too: 0.29
  // * 100 falls just short of 29 and would become 28.
  return total > 0 ? Math.min(100, Math.floor((done * 100) / total)) : null;
}

function bytesText({ stage, done, total }: TaskStep): string {
  const key = stage === 'uploading' || stage === 'downloading' ? 'tasks.progress.transfer' : 'tasks.progress';
  return lookup(key, { done: formatTaskBytes(done), total: formatTaskBytes(total) });
}
