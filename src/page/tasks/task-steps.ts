import { lookup, type TextKey } from '@corvel/i18n';
import type { TaskStage, TaskStatus, TaskStep } from '#shared/tasks';

/** `complete` says of a step that was never measured that it is behind us. */
export interface ProgressStep extends TaskStep {
  complete?: true;
}

/** What progress is drawn from. Every `TaskView` is one. */
export interface TaskProgressView {
  status: TaskStatus;
  stage: string;
  steps: readonly ProgressStep[];
  done: number;
  total: number;
}

export interface TaskStepInfo {
  text: string;
  tone: 'done' | 'current' | 'pending';
}

/** The stages whose bytes are shown as a bar. */
export const BYTE_STAGES: readonly string[] = ['encrypting', 'decrypting', 'uploading', 'downloading'];

export const TASK_STATUS_KEYS: Readonly<Record<TaskStatus, TextKey>> = {
  queued: 'tasks.status.queued',
  running: 'tasks.status.running',
  'waiting-card': 'tasks.status.waiting-card',
  'waiting-network': 'tasks.status.waiting-network',
  pausing: 'tasks.status.pausing',
  paused: 'tasks.status.paused',
  cancelling: 'tasks.status.cancelling',
  'needs-action': 'tasks.status.needs-action',
  unknown: 'tasks.status.unknown',
  completed: 'tasks.status.completed',
  cancelled: 'tasks.status.cancelled',
  ended: 'tasks.status.ended',
};

/** The steps of the drive's growth have one text only. */
interface StageTexts {
  running: TextKey;
  name?: TextKey;
  done?: TextKey;
}

const STAGE_TEXTS: Readonly<Record<TaskStage | 'saving', StageTexts>> = {
  encrypting: {
    running: 'tasks.stage.encrypting',
    name: 'tasks.step.encrypting',
    done: 'tasks.step.done.encrypting',
  },
  uploading: {
    running: 'tasks.stage.uploading',
    name: 'tasks.step.uploading',
    done: 'tasks.step.done.uploading',
  },
  verifying: {
    running: 'tasks.stage.verifying',
    name: 'tasks.step.verifying',
    done: 'tasks.step.done.verifying',
  },
  downloading: {
    running: 'tasks.stage.downloading',
    name: 'tasks.step.downloading',
    done: 'tasks.step.done.downloading',
  },
  decrypting: {
    running: 'tasks.stage.decrypting',
    name: 'tasks.step.decrypting',
    done: 'tasks.step.done.decrypting',
  },
  saving: { running: 'tasks.stage.saving', name: 'tasks.step.saving', done: 'tasks.step.done.saving' },
  'space-closing': { running: 'tasks.stage.space-closing' },
  'space-growing': { running: 'tasks.stage.space-growing' },
  'space-reopening': { running: 'tasks.stage.space-reopening' },
  'space-extending': { running: 'tasks.stage.space-extending' },
};

/** A stored job may name a stage that this version doesn't know. */
const textsOf = (stage: string): StageTexts =>
  Object.hasOwn(STAGE_TEXTS, stage) ? STAGE_TEXTS[stage as TaskStage] : { running: 'tasks.status.running' };

export function taskStepName(stage: string): string {
  const { name, running } = textsOf(stage);
  // Without its "now", the text also fits a step that is over or yet to come.
  return name ? lookup(name) : lookup(running).replace(/^正在/, '');
}

export function taskStepsOf({ steps, stage, done, total }: TaskProgressView): readonly ProgressStep[] {
  if (steps.length > 0) return steps;
  return stage === 'queued' ? [] : [{ stage, done, total }];
}

function isStepFinished({ complete, stage, done, total }: ProgressStep): boolean {
  return complete ?? (total > 0 ? done >= total : !BYTE_STAGES.includes(stage));
}

/** What is said of the step at `index`. */
export function taskStepInfo(
  { status, stage }: TaskProgressView,
  steps: readonly ProgressStep[],
  index: number,
): TaskStepInfo {
  const step = steps[index];
  const pending: TaskStepInfo = { text: lookup('tasks.step.pending'), tone: 'pending' };
  if (!step) return pending;
  const { running, name, done = 'tasks.status.completed' } = textsOf(step.stage);
  const current = steps.findIndex((other) => other.stage === stage);

  if (status === 'completed' || (index < current && isStepFinished(step))) {
    return { text: lookup(done), tone: 'done' };
  }
  if (index === current) {
    const halted = { step: taskStepName(stage), status: lookup(TASK_STATUS_KEYS[status]) };
    const text = status === 'running' ? lookup(running) : lookup('tasks.step.halted', halted);
    return { text, tone: 'current' };
  }
  const previous = steps[index - 1];
  if (index < current || !previous || !name) return pending;
  const text = lookup('tasks.step.waiting', { prev: taskStepName(previous.stage), next: lookup(name) });
  return { text, tone: 'pending' };
}

/** For a page that knows no more of its job than the stage it is in. */
export function runningProgressView(
  stages: readonly string[],
  stage: string,
  done: number,
  total: number,
): TaskProgressView {
  const current = stages.indexOf(stage);
  const steps = stages.map((name, index): ProgressStep => {
    if (index === current) return { stage, done, total };
    return { stage: name, done: 0, total: 0, ...(index < current && { complete: true }) };
  });
  return { status: 'running', stage, steps, done, total };
}
