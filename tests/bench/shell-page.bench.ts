import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { IPC } from '@corvel/shell-contract';
import { EventBridge } from '@corvel/shell-host';
import { chromium } from 'playwright-core';
import type { Events } from '#shared/events';
import type { TaskView } from '#shared/tasks';
// @ts-expect-error Plain scripts, without types.
import { root } from '../../scripts/setup.mjs';
import { serveRequests } from '../../src/main/serve-requests';
import { openDesktop } from '../desktop/open-desktop';
import { INITIAL_STATES } from './initial-states';

const SECONDS = 10;
const PER_SECOND = 10;
/** Jobs that get on between two publications. */
const RUNNING = 5;

/** The page in use while the task center publishes its whole list again and again. */
export default async function bench(): Promise<void> {
  const few = await publishWhileUsed(10);
  const many = await publishWhileUsed(5000);
  const frames = [many.longestFrame, few.longestFrame].map((ms) => ms.toFixed(0));
  console.log(`longest frame, 5,000 jobs: ${frames[0]} ms (at most 50 ms)`);
  console.log(
    `the same against 10 jobs: ${ratio(many.longestFrame, few.longestFrame)} (${frames[1]} ms with 10)`,
  );
  const mib = [many.memory, few.memory].map((bytes) => (bytes / 2 ** 20).toFixed(0));
  console.log(
    `memory of the page's process, 5,000 jobs against 10: ${ratio(many.memory, few.memory)} (at most 1.5; ${mib.join(' and ')} MiB)`,
  );
}

const ratio = (a: number, b: number) => (a / b).toFixed(2);

interface Watched {
  longestFrame: number;
  /** Bytes that the page's process holds. */
  memory: number;
}

async function publishWhileUsed(jobs: number): Promise<Watched> {
  let report: (longestFrame: number) => void;
  const reported = new Promise<number>((resolve) => {
    report = resolve;
  });
  const bridge = readFileSync(join(root, 'dist/bridge/bridge.js'), 'utf8');
  const { desktop, page, endpoint, stop } = await openDesktop({
    bridge: `${bridge}
      bridgeHost.expose('bench', { report: (value) => bridgeHost.invoke('bench', value) });`,
    page: join(root, 'dist/renderer'),
    prepare: ({ channels }) => {
      channels.handle('bench', async (longestFrame) => report(longestFrame as number));
      serveRequests(channels, {
        ...INITIAL_STATES,
        'account.state': () => ({ authState: 'mock', maskedPhone: null }),
      });
    },
  });
  const events = new EventBridge<Events>((event) => desktop.channels.broadcast(IPC.event, event));
  const list = Array.from({ length: jobs }, (_, at) => jobOf(at));
  const publish = (version: number) => {
    for (let n = 0; n < RUNNING; n++) advance(list, (version * RUNNING + n) % jobs);
    events.publish('host.tasks.state', { kind: 'ready', version, tasks: list, partial: false });
  };

  await page.getByTestId('nav-rail').waitFor();
  publish(1);
  await pause(1000);
  await page.evaluate(useAndWatch, SECONDS * 1000);
  // A connected debugger hears every message of the page, which costs more than what is measured here.
  await page.context().browser()?.close();
  for (let version = 2; version < 2 + SECONDS * PER_SECOND; version++) {
    const next = pause(1000 / PER_SECOND);
    publish(version);
    await next;
  }
  const longestFrame = await reported;
  const memory = await memoryOfPage(endpoint);
  await stop();
  return { longestFrame, memory };
}

/** Runs in the page: opens and closes its drawers, and reports the longest time between two frames. */
function useAndWatch(duration: number): void {
  const { bench } = globalThis as unknown as { bench: { report(longestFrame: number): void } };
  const buttons = ['status-device', 'status-unread', 'status-unread'];
  const begun = performance.now();
  let longestFrame = 0;
  let clicks = 0;
  const using = setInterval(() => {
    const id = buttons[clicks++ % buttons.length];
    document.querySelector<HTMLElement>(`[data-testid="${id}"]`)?.click();
  }, 300);

  let lastFrame = begun;
  const frame = (now: number) => {
    longestFrame = Math.max(longestFrame, now - lastFrame);
    lastFrame = now;
    if (now - begun < duration) requestAnimationFrame(frame);
    else {
      clearInterval(using);
      bench.report(longestFrame);
    }
  };
  requestAnimationFrame(frame);
}

/** What the page's process holds for itself, after a clean-up. */
async function memoryOfPage(endpoint: string): Promise<number> {
  const browser = await chromium.connectOverCDP(endpoint);
  const page = browser.contexts()[0]?.pages()[0];
  if (!page) throw new Error('the window has no page');
  page.on('dialog', () => undefined);
  const tools = await page.context().newCDPSession(page);
  await tools.send('HeapProfiler.collectGarbage');
  await pause(1000);
  const { processInfo } = await (await browser.newBrowserCDPSession()).send('SystemInfo.getProcessInfo');
  const sizes = processInfo
    .filter(({ type }) => type === 'renderer')
    .map(({ id }) => /^RssAnon:\s+(\d+) kB$/m.exec(readFileSync(`/proc/${id}/status`, 'utf8'))?.[1]);
  return Math.max(...sizes.map(Number)) * 1024;
}

/** Frozen, like everything that is published again and again: what didn't change isn't written out anew. */
function jobOf(at: number): TaskView {
  return freeze({
    id: `0b6f1c52-77aa-4b1e-9d2f-${String(at).padStart(12, '0')}`,
    module: 'cloud',
    kind: 'cloud-upload',
    name: `项目资料 ${at}.pdf`,
    status: 'running',
    stage: 'uploading',
    steps: [
      { stage: 'encrypting', done: 1, total: 1 },
      { stage: 'uploading', done: 0, total: 4 * 2 ** 30 },
      { stage: 'verifying', done: 0, total: 0 },
    ],
    done: 0,
    total: 4 * 2 ** 30,
    actions: ['pause', 'cancel'],
    createdAt: '2026-03-01T09:30:00.000Z',
  });
}

function freeze<Value extends object>(value: Value): Value {
  for (const part of Object.values(value)) if (typeof part === 'object') freeze(part);
  return Object.freeze(value);
}

function advance(list: TaskView[], at: number): void {
  const job = list[at]!;
  const done = job.done + 2 ** 20;
  const steps = job.steps.map((step) => (step.stage === 'uploading' ? { ...step, done } : step));
  list[at] = freeze({ ...job, done, steps });
}
