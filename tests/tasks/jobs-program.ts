/*
 * Runs a task center in a child process and lets the parent drive it over the process channel. It
 * waits for a card, builds keyrings and the task service on it, registers the executors that the
 * given module returns, and then serves calls by name. Snapshots and answers go out through one
 * `send`. The current serial and user are local variables that the service reads through closures,
 * so each change is made first and `sync` is called after it.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { EventBridge } from '@corvel/shell-host';
import { windowsPath } from '@corvel/windows-files';
import type { Events } from '#shared/events';
import type { TaskSnapshot } from '#shared/tasks';
import { KeyClient } from '../../src/main/gm/key-client';
import { createKeyrings, type Keyrings } from '../../src/main/gm/wiring';
import { NO_CARD_SIGNATURE } from '../../src/main/server-api/server-api-client';
import type { TaskExecutor } from '../../src/main/task/task-executor';
import type { TaskService } from '../../src/main/task/task-service';
import { createTasks } from '../../src/main/task/wiring';
import { cardHostProgram, startWatchedCard, type WatchedCard } from '../card/card-host-process';
import type { Encryption } from '../crypto/encryption';

export interface JobsSettings {
  serverUrl: string;
  session: Encryption['session'];
  /** Native path. */
  cardFolder: string;
  installDir: string;
}

/** What an area's executors are made from. */
export interface JobsWorld extends JobsSettings {
  tasks: TaskService;
  keyrings: Keyrings;
  watched: WatchedCard;
  /** The card counts as verified for as long as it is inserted. */
  verifiedSerial(): string | null;
  /** Before the task center follows the change, as in the client. */
  onAccessChange(listener: () => void): void;
  /** The same file as the test's `encryption.path(name)`. */
  path(name: string): string;
}

export interface JobsArea {
  executors: TaskExecutor[];
  /** What the test may `call`; arguments and results are cloned. */
  commands?: Record<string, (...args: never[]) => unknown>;
}

/** The default export of the module given to `startJobs`. */
export type JobsModule = (world: JobsWorld) => JobsArea | Promise<JobsArea>;

export interface JobsCall {
  id: number;
  name: string;
  args: never[];
}

/**
 * A message with `snapshot` comes unasked; one with `id` answers the call of that number.
 */
export type JobsMessage = { snapshot: TaskSnapshot } | { id: number; result?: unknown; failure?: string };

/** The client's task center with an area's executors, serving the test that started this process. */
export async function runJobs(module: JobsModule, settings: JobsSettings): Promise<void> {
  const { serverUrl, session, cardFolder, installDir } = settings;
  const send = (message: JobsMessage) => process.send?.(message);
  const program = cardHostProgram(cardFolder);
  const watched = startWatchedCard(program);
  const client = new KeyClient({ baseUrl: serverUrl, session: () => session, signCard: NO_CARD_SIGNATURE });
  const keyrings = createKeyrings(watched.gm, client);
  // Looks every 20 ms, with no time limit, until the newest event is an insertion; an older one
  // followed by another event does not count.
  while (watched.events.at(-1)?.type !== 'inserted') await pause(20);

  let serial: string | null = program.card.identity().serial;
  let userId: string | null = session.userId;
  const events = new EventBridge<Events>(({ payload }) => send({ snapshot: payload as TaskSnapshot }));
  const { service, sync, forQuitGuard } = createTasks(
    { events, env: { installDir } },
    { keyrings, userId: () => userId, verifiedSerial: () => serial, refreshSpace: () => undefined },
  );
  const listeners: (() => void)[] = [];
  const area = await module({
    ...settings,
    tasks: service,
    keyrings,
    watched,
    verifiedSerial: () => serial,
    onAccessChange: (listener) => void listeners.push(listener),
    path: (name) => windowsPath.join(installDir, name),
  });
  // Executors are registered before the first `follow` at the end, so the service has them when it
  // first syncs.
  for (const executor of area.executors) service.register(executor);

  // The list is built anew on each run, so listeners added later are included, and `sync` stays
  // last.
  const follow = () => {
    for (const listener of [...listeners, sync]) listener();
  };
  watched.clientCard.onEvent(({ type }) => {
    if (type !== 'inserted' && type !== 'removed') return;
    serial = type === 'inserted' ? program.card.identity().serial : null;
    follow();
  });

  // The user must change before `sync`, which would otherwise still read the old one.
  const signIn = (isSignedIn: boolean) => {
    userId = isSignedIn ? session.userId : null;
    sync();
  };
  // The area's commands are spread last, so one named like a built-in command replaces it.
  const commands: JobsArea['commands'] = {
    submit: service.submit.bind(service),
    control: service.control.bind(service),
    wait: service.wait.bind(service),
    writesEnded: () => service.writesEnded(),
    suspend: forQuitGuard.suspendJobs,
    signIn,
    signOutAfter: (id: string) => service.wait(id).then(() => signIn(false)),
    ...area.commands,
  };
  // Calls are not queued: a long `wait` leaves others free to finish first, and the `id` pairs
  // each answer with its call. An unknown name throws inside the `try` and comes back as a
  // failure.
  process.on('message', async ({ id, name, args }: JobsCall) => {
    try {
      send({ id, result: await commands[name]!(...args) });
    } catch (error) {
      send({ id, failure: (error as Error).stack ?? String(error) });
    }
  });
  // The card went in before the listener above was attached, so the first round is started by
  // hand.
  follow();
}
