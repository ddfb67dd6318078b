import { readFileSync } from 'node:fs';
import { toNative } from '@corvel/windows-files';
import { expect, vi } from 'vitest';
import type { TaskStage, TaskView } from '#shared/tasks';
import { memoryTasks } from '../../src/main/task/memory-tasks';
import { startEncryption } from '../crypto/encryption';
import { hearSteps } from '../tasks/surroundings';
import { composeCloud, QUICK } from './cloud-area';
import { cloudUser, WAIT } from './cloud-user';

export type Cloud = Awaited<ReturnType<typeof startCloud>>;

/** Cloud space, vault and task center in this process, over a real card host and service. */
export async function startCloud(tuning = QUICK) {
  const encryption = await startEncryption();
  const { server, session, keyrings, path, program } = encryption;
  const memory = await memoryTasks();
  const tasks = memory.service;
  let onStep: ((id: string, stage: TaskStage, done: number) => void) | null = null;
  hearSteps(tasks, (id, stage, done) => onStep?.(id, stage, done));
  const listeners: (() => void)[] = [];
  let serial: string | null = null;
  const { levers, ask, cloud, vault } = composeCloud(
    {
      ...{ tasks, keyrings, session, path, serverUrl: server.url, installDir: path('') },
      verifiedSerial: () => serial,
      onAccessChange: (listener) => void listeners.push(listener),
    },
    tuning,
  );
  const user = cloudUser({ encryption, ask, choose: (chosen) => Object.assign(levers, { chosen }) });
  const verify = (next: string | null) => {
    serial = next;
    for (const listener of listeners) listener();
  };
  /** The card's verification ends and begins again: nothing is remembered. */
  const verifyAnew = async () => {
    verify(null);
    verify(program.card.identity().serial);
    await user.vaultIsReady();
  };
  await verifyAnew();
  expect((await user.ask('cloud.status')).kind).toBe('ready');

  return {
    ...user,
    ...{ encryption, server, tasks, memory, levers, cloud, vault, verify, verifyAnew },
    userId: session.userId,
    /** As in the client: access ends, the list of jobs is withdrawn, and both come back with the card. */
    async pullAndInsertCard(): Promise<void> {
      const noticed = (type: string) =>
        vi.waitUntil(() => encryption.watched.events.at(-1)?.type === type, WAIT);
      program.card.pull();
      verify(null);
      tasks.detach();
      await noticed('removed');
      program.card.insert();
      await noticed('inserted');
      await verifyAnew();
      await tasks.attach(memory.scope);
    },
    until: (id: string, fits: (view: TaskView) => boolean) => vi.waitUntil(() => fits(tasks.view(id)!), WAIT),
    /** Status and reason, once the job has stopped. */
    outcome: (id: string) => tasks.wait(id).then((view) => [view?.status, view?.reason].join(' ').trim()),
    /** Acts once, as soon as a job has come that far in that stage. */
    onProgress(stage: TaskStage, bytes: number, act: (id: string) => unknown): void {
      onStep = (id, now, done) => {
        if (now !== stage || done < bytes) return;
        onStep = null;
        act(id);
      };
    },
    /** The paths of the requests from now on. */
    watchRequests(method: string, pattern: RegExp): () => string[] {
      const before = server.log().length;
      const fits = (request: { method: string; path: string }) =>
        request.method === method && pattern.test(request.path);
      return () =>
        server
          .log()
          .slice(before)
          .filter(fits)
          .map((request) => request.path);
    },
    async retrieved(id: string): Promise<Buffer> {
      const target = user.newPath('retrieved.bin');
      expect(await user.endOf(await user.startRetrieve(id, target))).toEqual({ state: 'done' });
      return readFileSync(toNative(target));
    },
    stop: () => encryption.stop(),
  };
}
