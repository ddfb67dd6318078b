import { appendFileSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { toNative } from '@corvel/windows-files';
import { TASK_KINDS, type TaskKind } from '#shared/tasks';
import { executorOf } from '../../src/main/task/task-executor';
import type { JobsModule } from './jobs-program';

export interface Counting {
  /** The file that gets each number as it is counted. */
  file: string;
  upTo: number;
  /** A first run stands still after this number, deaf to requests unless it `listens`. */
  stopAt?: number;
  listens?: boolean;
}

/** Jobs that count into a file and save a checkpoint after each number. Previews have no check. */
const toldExecutors: JobsModule = ({ path }) => ({
  executors: (Object.keys(TASK_KINDS) as TaskKind[]).map((kind) =>
    executorOf<Counting, number>(kind, {
      run: async ({ intent, checkpoint, progress, saveCheckpoint, control }) => {
        for (let count = (checkpoint ?? 0) + 1; count <= intent.upTo; count++) {
          appendFileSync(toNative(path(intent.file)), `${count}`);
          await saveCheckpoint(count);
          progress(TASK_KINDS[kind].steps[0]!, count, intent.upTo);
          if (count !== intent.stopAt) continue;
          while (!intent.listens || !control()) await pause(10);
          return { kind: control() === 'cancel' ? 'cancelled' : 'paused' };
        }
        return { kind: 'completed' };
      },
      ...(!kind.endsWith('-preview') && {
        checkResult: async ({ intent, checkpoint }) =>
          checkpoint === intent.upTo ? 'completed' : 'not-done',
      }),
    }),
  ),
});

export default toldExecutors;
