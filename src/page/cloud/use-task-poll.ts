import { useEffect, useState } from 'react';
import type {
  CloudItem,
  CloudStartFailure,
  CloudTaskStart,
  CloudTaskState,
  RunningCloudTask,
} from '#shared/cloud';
import { runningProgressView, type TaskProgressView } from '../tasks/task-steps';

export const POLL_MS = 400;

export interface TransferRun {
  taskId: string;
  task: CloudTaskState;
}

export interface TaskPoll {
  /** Null until a job has started. */
  run: TransferRun | null;
  isRunning: boolean;
  /** A start or a check hasn't been answered yet. */
  isAsking: boolean;
  /** Follows the job that the request starts, or gives why there is none. A rejected request changes nothing. */
  start(request: Promise<CloudTaskStart>, first: RunningCloudTask): Promise<CloudStartFailure | null>;
  /** Asks what became of a job whose outcome is unknown. */
  check(): void;
  /** For choosing again: a failed job would live on, and hold its name and its capacity. */
  giveUp(): Promise<void>;
}

/** The one job that a page has started. It goes on in the task center when the page is left. */
export function useTaskPoll(): TaskPoll {
  const [run, setRun] = useState<TransferRun | null>(null);
  const [isAsking, setAsking] = useState(false);
  const runningId = run?.task.state === 'running' ? run.taskId : null;

  useEffect(() => {
    if (runningId === null) return;
    let wanted = true;
    const timer = setInterval(async () => {
      const task = await cvlClient.cloud.task({ taskId: runningId }).catch(() => null);
      if (task && wanted) setRun({ taskId: runningId, task });
    }, POLL_MS);
    return () => {
      wanted = false;
      clearInterval(timer);
    };
  }, [runningId]);

  async function asking<T>(request: Promise<T>): Promise<T | null> {
    setAsking(true);
    const answer = await request.catch(() => null);
    setAsking(false);
    return answer;
  }

  return {
    run,
    isRunning: runningId !== null,
    isAsking,
    start: async (request, first) => {
      const answer = await asking(request);
      if (answer && 'error' in answer) return answer.error;
      if (answer) setRun({ taskId: answer.taskId, task: first });
      return null;
    },
    check: async () => {
      if (!run) return;
      const task = await asking(cvlClient.cloud.checkUpload({ taskId: run.taskId }));
      if (task && task.state !== 'running') setRun({ taskId: run.taskId, task });
    },
    giveUp: async () => {
      setRun(null);
      if (run) await cvlClient.tasks.control({ id: run.taskId, action: 'end' }).catch(() => undefined);
    },
  };
}

/** What a page shows of its job until the first poll is answered. */
export function firstUploadState(size: number): RunningCloudTask {
  const steps = [
    { stage: 'encrypting', done: 0, total: size },
    { stage: 'uploading', done: 0, total: 0 },
  ] as const;
  return { state: 'running', status: 'queued', phase: 'encrypting', steps, done: 0, total: 0 };
}

export function firstDownloadState({ size }: CloudItem): RunningCloudTask {
  const total = size ?? 0;
  const { steps } = runningProgressView(['downloading', 'decrypting'], 'downloading', 0, total);
  return { state: 'running', status: 'running', phase: 'downloading', steps, done: 0, total };
}

export function progressViewOf({ status, phase, steps, done, total }: RunningCloudTask): TaskProgressView {
  return { status, stage: status === 'queued' ? 'queued' : phase, steps, done, total };
}
