/*
 * Submits the same job to the task service among 10 finished jobs and then among 5,000, and
 * compares how long it takes until it has ended. Each step of progress goes to the service, whose
 * snapshots are counted and broadcast to a real page. One desktop and one service serve both runs,
 * the second attached with the longer list of old jobs.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { IPC } from '@corvel/shell-contract';
import { EventBridge } from '@corvel/shell-host';
import type { Events } from '#shared/events';
// @ts-expect-error Plain scripts, without types.
import { root } from '../../scripts/setup.mjs';
import { serveRequests } from '../../src/main/serve-requests';
import { executorOf } from '../../src/main/task/task-executor';
import type { TaskRecord } from '../../src/main/task/task-record';
import { TaskService } from '../../src/main/task/task-service';
import { openDesktop } from '../desktop/open-desktop';
import { INITIAL_STATES } from './initial-states';

/**
 * The pauses alone take at least 5 s, and the ratio weighs the service's extra work against that:
 * 5,980 ms against 5,200 ms gives 1.15.
 */
const STEPS = 1000;
const STEP_MS = 5;

/** A job's progress on its way to the page, among few and among many old jobs. */
export default async function bench(): Promise<void> {
  const { desktop, page, stop } = await openDesktop({
    bridge: readFileSync(join(root, 'dist/bridge/bridge.js'), 'utf8'),
    page: join(root, 'dist/renderer'),
    prepare: ({ channels }) =>
      serveRequests(channels, {
        ...INITIAL_STATES,
        'account.state': () => ({ authState: 'mock', maskedPhone: null }),
      }),
  });
  // Has to come before the debugger is let go, as the page can't be asked afterwards.
  await page.getByTestId('nav-rail').waitFor();
  // While a debugger is attached, the browser copies every message of the page to it.
  await page.context().browser()?.close();

  const events = new EventBridge<Events>((event) => desktop.channels.broadcast(IPC.event, event));
  let publications = 0;
  const service = new TaskService({
    newId: () => 'new',
    onSnapshot: (snapshot) => {
      publications += 1;
      events.publish('host.tasks.state', snapshot);
    },
  });
  service.register(
    executorOf('vault-import', {
      run: async ({ progress }) => {
        for (let step = 1; step <= STEPS; step++) {
          await pause(STEP_MS);
          progress('encrypting', step, STEPS);
        }
        return { kind: 'completed' };
      },
    }),
  );

  async function among(oldJobs: number): Promise<{ ms: number; publications: number }> {
    const records = Array.from({ length: oldJobs }, (_, at) => oldJob(at));
    // Saving does nothing, so that writing to disk isn't in the time.
    const store = { load: async () => records, save: async () => undefined };
    await service.attach({ accountId: 'user', open: async () => store });
    await pause(1000);
    // Reset after the pause, so that snapshots which attaching brings don't count as the job's.
    publications = 0;
    const begun = performance.now();
    await service.wait((await service.submit({ kind: 'vault-import', name: '录像.mp4', intent: {} })) ?? '');
    return { ms: performance.now() - begun, publications };
  }

  const few = await among(10);
  const many = await among(5000);
  console.log(
    `1,000 steps of progress among 5,000 old jobs against 10: ${(many.ms / few.ms).toFixed(2)}, at most 1.15 ` +
      `(${many.publications} and ${few.publications} publications)`,
  );
  await stop();
}

/**
 * The id is padded to twelve digits: 7 ends in 000000000007. Each one is completed, so the old
 * jobs add length to the list but no progress of their own.
 */
function oldJob(at: number): TaskRecord {
  return {
    id: `0b6f1c52-77aa-4b1e-9d2f-${String(at).padStart(12, '0')}`,
    accountId: 'user',
    module: 'vault',
    kind: 'vault-preview',
    name: `项目资料 ${at}.pdf`,
    status: 'completed',
    stage: 'decrypting',
    steps: [{ stage: 'decrypting', done: 2 ** 20, total: 2 ** 20 }],
    intent: { assetId: `asset-${at}` },
    checkpoint: null,
    createdAt: '2026-03-01T09:30:00.000Z',
    attempt: 1,
    endedAt: '2026-03-01T09:30:01.000Z',
  };
}
