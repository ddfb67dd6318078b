/*
 * Does the piece of work named in the thread's `workerData` and posts its value or failure back to
 * the parent as one message.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { doHere, type WorkOrder, type WorkResult } from './volume-work';

const { name, args } = workerData as WorkOrder;
const result: WorkResult = await (doHere as (...all: unknown[]) => Promise<unknown>)(name, ...args).then(
  (value) => ({ value }),
  // An error loses its code on the way.
  ({ message, code }: NodeJS.ErrnoException) => ({ failure: { message, code } }),
);
parentPort!.postMessage(result);
