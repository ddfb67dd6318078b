/*
 * Serves the job list and the control of single jobs, both through the task service.
 */
import { TASK_ACTIONS } from '#shared/tasks';
import { strOf } from '../fields';
import type { TaskService } from '../task/task-service';
import type { Handlers } from './frame';

export function taskHandlers(tasks: Pick<TaskService, 'snapshot' | 'control'>): Handlers<'tasks'> {
  return {
    'tasks.snapshot': () => tasks.snapshot(),
    'tasks.control': async (params) => {
      // Looking the text up in the known list narrows it to a valid action. An unknown one answers
      // ok false and never reaches the service.
      const action = TASK_ACTIONS.find((known) => known === strOf(params, 'action'));
      return { ok: action !== undefined && (await tasks.control(strOf(params, 'id'), action)) };
    },
  };
}
