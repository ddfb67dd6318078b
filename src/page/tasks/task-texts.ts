/*
 * Turns tasks into the text keys and strings that the task list shows. The tables map known values
 * to keys, and the functions below them choose a different key where a preview task needs its own
 * wording.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { TASK_KINDS, type TaskAction, type TaskModule, type TaskView } from '#shared/tasks';
import { formatLocalTime } from '../lib/format-date';
import { isPreviewTask, type TaskTab } from './task-list';
import { TASK_STATUS_KEYS } from './task-steps';

export const TASK_MODULE_LABELS: Readonly<Record<TaskModule, TextKey>> = {
  messaging: 'nav.v12.messaging',
  vault: 'nav.v12.vault',
  cloud: 'nav.v12.cloud',
  space: 'nav.v12.workspace',
};

export const TASK_TAB_LABELS: Readonly<Record<TaskTab, TextKey>> = {
  open: 'tasks.tab.open',
  finished: 'tasks.tab.finished',
};

/** What kind of job it is, and whose. Another version may have stored one that this version doesn't know. */
export function taskOrigin({ kind, module }: TaskView): string {
  // The undefined in the type forces a check for a miss in either table. An unknown kind in the
  // vault module yields the vault label alone, with no separator before it.
  const known: (TextKey | undefined)[] = [TASK_KINDS[kind]?.label, TASK_MODULE_LABELS[module]];
  return known.flatMap((key) => (key ? [lookup(key)] : [])).join(' · ');
}

const ACTION_LABELS: Readonly<Record<TaskAction, TextKey>> = {
  pause: 'tasks.action.pause',
  resume: 'tasks.action.resume',
  cancel: 'tasks.action.cancel',
  end: 'tasks.action.end',
  'check-result': 'tasks.action.check-result',
};

/** A preview is stopped, not cancelled: nothing is lost with it. */
export function taskStatusKey(task: TaskView): TextKey {
  if (isPreviewTask(task) && task.status === 'cancelling') return 'tasks.status.stopping-preview';
  // A cancelled preview borrows the key of an ended task. The line above has already dealt with
  // one that is still cancelling.
  return TASK_STATUS_KEYS[isPreviewTask(task) && task.status === 'cancelled' ? 'ended' : task.status];
}

/**
 * Only cancel is reworded for a preview; its other actions use the shared table.
 */
export const taskActionKey = (task: TaskView, action: TaskAction): TextKey =>
  action === 'cancel' && isPreviewTask(task) ? 'tasks.action.stop-preview' : ACTION_LABELS[action];

export const formatTaskTime = (iso: string): string => formatLocalTime(iso);
