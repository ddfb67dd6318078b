/**
 * Runs the client's task center, with a real card host, service and store, in a process that can be killed.
 *
 *   const jobs = await startJobs(join(import.meta.dirname, 'my-executors.ts'));   // default export: a JobsModule
 *   const id = await jobs.submit({ kind: 'vault-import', name, intent });
 *   await jobs.until(id, ({ done }) => done > 0);
 *   await jobs.restart();                          // kills it, starts it again, waits for the list
 *   jobs.encryption.program.card.pull();           // the list is withdrawn
 *   await jobs.stop();
 */
import { type ChildProcess, fork } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { join } from 'node:path';
import { INITIAL_TASKS_SNAPSHOT, type TaskAction, type TaskSnapshot, type TaskView } from '#shared/tasks';
// @ts-expect-error Plain scripts, without types.
import { build } from '../../scripts/build.mjs';
import type { TaskSubmission } from '../../src/main/task/task-executor';
import { type Encryption, startEncryption } from '../crypto/encryption';
import type { JobsMessage, JobsSettings } from './jobs-program';

export interface Jobs {
  /** The same card, service and folder as the program's; they outlast it. */
  encryption: Encryption;
  /** The latest. */
  snapshot(): TaskSnapshot;
  /** Fails when the job is refused. */
  submit(submission: TaskSubmission): Promise<string>;
  control(id: string, action: TaskAction): Promise<boolean>;
  wait(id: string): Promise<TaskView | null>;
  /** The job's view, once a published one fits. */
  until(id: string, fits: (view: TaskView) => boolean): Promise<TaskView>;
  untilList(kind: TaskSnapshot['kind']): Promise<void>;
  /** One of the module's commands, or "writesEnded", "suspend", "signIn" (true or false), "signOutAfter" (an id). */
  call<Result = unknown>(name: string, ...args: unknown[]): Promise<Result>;
  /** An abrupt end of the program and its card host. */
  kill(): Promise<void>;
  restart(): Promise<void>;
  stop(): Promise<void>;
}

/** `executors`: native path of a module whose default export is a `JobsModule`. */
export async function startJobs(executors: string): Promise<Jobs> {
  await build();
  const encryption = await startEncryption();
  const settings: JobsSettings = {
    serverUrl: encryption.server.url,
    session: encryption.session,
    cardFolder: encryption.program.folder,
    installDir: encryption.path(''),
  };
  const heard = new EventEmitter().setMaxListeners(0);
  let child: ChildProcess | undefined;
  let ended: Promise<unknown> = Promise.resolve();
  let snapshot = INITIAL_TASKS_SNAPSHOT;
  let calls = 0;

  /** Fails when the program ends first. */
  function next(event: string): Promise<unknown[]> {
    const gone = ended.then(() => Promise.reject(new Error('the program has ended')));
    return Promise.race([once(heard, event), gone]);
  }

  const jobs: Jobs = {
    encryption,
    snapshot: () => snapshot,
    submit: async (submission) => {
      const id = await jobs.call<string | null>('submit', submission);
      if (id === null) throw new Error('the job was refused');
      return id;
    },
    control: (id, action) => jobs.call('control', id, action),
    wait: (id) => jobs.call('wait', id),
    until: async (id, fits) => {
      for (;;) {
        const view = snapshot.kind === 'ready' ? snapshot.tasks.find((task) => task.id === id) : undefined;
        if (view && fits(view)) return view;
        await next('snapshot');
      }
    },
    untilList: async (kind) => {
      while (snapshot.kind !== kind) await next('snapshot');
    },
    call: async <Result>(name: string, ...args: unknown[]) => {
      const id = ++calls;
      child?.send({ id, name, args });
      const [result, failure] = await next(`answer ${id}`);
      if (failure) throw new Error(String(failure));
      return result as Result;
    },
    kill: async () => {
      if (child?.exitCode === null && child.signalCode === null) process.kill(-child.pid!, 'SIGKILL');
      await ended;
    },
    restart: async () => {
      await jobs.kill();
      snapshot = INITIAL_TASKS_SNAPSHOT;
      const started = fork(
        join(import.meta.dirname, 'jobs-program.mjs'),
        [executors, JSON.stringify(settings)],
        {
          // A group of its own, so that its card host ends with it.
          detached: true,
          execArgv: [],
          serialization: 'advanced',
          stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
        },
      );
      child = started;
      ended = once(started, 'close');
      started.on('message', (message: JobsMessage) => {
        if ('snapshot' in message) {
          snapshot = message.snapshot;
          heard.emit('snapshot');
        } else heard.emit(`answer ${message.id}`, message.result, message.failure);
      });
      await jobs.untilList('ready');
    },
    stop: async () => {
      await jobs.kill();
      await encryption.stop();
    },
  };
  await jobs.restart();
  return jobs;
}
