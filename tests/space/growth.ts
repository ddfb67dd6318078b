import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, vi } from 'vitest';
import { GIB } from '#shared/storage-sizes';
import type { TaskView } from '#shared/tasks';
import { ask, openDrive, spaceStatusIs, startInService } from '../client/in-service';
import { newRunFolder } from '../client/run-folders';
import type { Client } from '../client/start-client';

const WAIT = { timeout: 30_000, interval: 25 };

/** For the length of the test: a drive of 50 GiB with a file in it. */
export async function startWithFile(env?: Record<string, string>): Promise<Client> {
  const client = await startInService({ env });
  onTestFinished(client.kill);
  writeFileSync(join(client.drives.folder('M')!, 'a.txt'), 'kept');
  await jobs(client);
  // A new list's first write fetches its key from the service, which the test may switch off next.
  const written = () => readdirSync(client.drives.folder('D')!, { recursive: true }).join();
  await vi.waitFor(() => expect(written()).toContain('tasks.enc'), WAIT);
  return client;
}

const jobs = (client: Client): Promise<readonly TaskView[]> =>
  vi.waitUntil(async () => {
    const snapshot = await ask(client, 'tasks.snapshot');
    return snapshot.kind === 'ready' && snapshot.tasks;
  }, WAIT);

/** The growth to that size, once it has come to rest; null when the list has none. */
export async function growthTo(client: Client, gib: number): Promise<TaskView | null> {
  const { job } = await vi.waitUntil(async () => {
    const job = (await jobs(client)).find(({ name }) => name === `${gib} GiB`) ?? null;
    return job?.status !== 'queued' && job?.status !== 'running' && { job };
  }, WAIT);
  return job;
}

export async function isOpenWith(client: Client, gib: number): Promise<void> {
  await spaceStatusIs(client, { kind: 'open', capacity: { usedBytes: 4, totalBytes: gib * GIB } });
  expect(readFileSync(join(client.drives.folder('M')!, 'a.txt'), 'utf8')).toBe('kept');
}

/** Ends one growth after the other, each `stride` steps later than the last, and looks at the start after it. */
export async function endGrowthAtSteps(stride: number): Promise<void> {
  const order = join(newRunFolder(), 'end-at');
  const NODE_OPTIONS = `--import=${new URL('end-at-step.mjs', import.meta.url).href}`;
  const client = await startWithFile({ NODE_OPTIONS, END_AT_STEP: order });
  let sizeGiB = 50;
  for (let at = 1; ; at += stride) {
    await client.restart();
    await openDrive(client);
    await jobs(client);
    const target = sizeGiB + 10;
    rmSync(`${order}.ended`, { force: true });
    writeFileSync(order, String(at));
    void client.invoke('space.growCapacity', { targetGiB: target }).catch(() => undefined);
    const completed = () =>
      client
        .events('host.tasks.state')
        .some(({ payload }) =>
          (payload as { tasks?: TaskView[] }).tasks?.some(
            ({ name, status }) => name === `${target} GiB` && status === 'completed',
          ),
        );
    await vi.waitUntil(() => existsSync(`${order}.ended`) || completed(), WAIT);
    // Quitting waits for the list's last write, which is a step too.
    if (!existsSync(`${order}.ended`)) await client.stop().catch(() => undefined);
    await client.ended;
    if (!existsSync(`${order}.ended`)) return expect(at).toBeGreaterThan(12);
    const step = `step ${at}, ${readFileSync(`${order}.ended`, 'utf8')}`;

    await client.restart();
    await openDrive(client);
    let job = await growthTo(client, target);
    if (job?.status === 'unknown') {
      await ask(client, 'tasks.control', { id: job.id, action: 'check-result' });
      job = await growthTo(client, target);
    }
    // "completed" is said of a drive that has the new size, and of no other.
    await isOpenWith(client, job?.status === 'completed' ? target : sizeGiB);
    if (job === null) continue;
    if (job.status !== 'completed') {
      expect(['paused', 'needs-action'], step).toContain(job.status);
      await ask(client, 'tasks.control', { id: job.id, action: 'resume' });
      expect(await growthTo(client, target), step).toMatchObject({ status: 'completed' });
    }
    sizeGiB = target;
    await isOpenWith(client, sizeGiB);
  }
}
