/*
 * Runs each posted job and posts back its value or what it threw, so that a failing job doesn't
 * end the thread.
 */
import { parentPort } from 'node:worker_threads';
import { type Job, type JobResult, runJob } from './card-processor';

parentPort!.on('message', (job: Job) => {
  let result: JobResult;
  try {
    result = { value: runJob(job) };
  } catch (error) {
    result = { error };
  }
  const bytes = 'value' in result && result.value instanceof Uint8Array ? [result.value.buffer] : [];
  parentPort!.postMessage(result, bytes as ArrayBuffer[]);
});
