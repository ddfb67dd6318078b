/**
 * People with their clients in this process, over real card hosts, files and a service. None has a push channel until
 * the test starts it, so each request is one that the test has caused.
 */
import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { CardFlowSession } from '@corvel/account-host';
import { EventBridge } from '@corvel/shell-host';
import { toNative, toWindows } from '@corvel/windows-files';
import type { Events } from '#shared/events';
import type { TaskStage } from '#shared/tasks';
import { cardFolder } from '../../src/main/card-scope';
import { KeyClient } from '../../src/main/gm/key-client';
import { createKeyrings } from '../../src/main/gm/wiring';
import { NO_CARD_SIGNATURE } from '../../src/main/server-api/server-api-client';
import { createTasks } from '../../src/main/task/wiring';
import { cardHostProgram, startWatchedCard } from '../card/card-host-process';
import { eventually } from '../client/eventually';
import { newRunFolder } from '../client/run-folders';
import type { Server } from '../client/server';
import { hearSteps } from '../tasks/surroundings';
import { composeConversations, PIN } from './conversation-area';
import { namesIn, userOf } from './user';

/**
 * Derived from what startPerson resolves to, so a member added there appears here by itself.
 */
export type Person = Awaited<ReturnType<typeof startPerson>>;

/**
 * Raised before use, so each account made through this module has its own phone: the first is 139
 * followed by 00000001.
 */
let people = 0;

/**
 * Makes the account and its session directly in the service's world, so no client request appears
 * for it. The result serves both as the session of a run and, by its phone, as the argument of
 * giveCard.
 */
export function newAccount({ world }: Server) {
  const { userId, phone, handle } = world.accounts.create(
    `139${String(++people).padStart(8, '0')}`,
    'none',
    null,
  );
  const { token, accountDeviceSession } = world.sessions.open(userId, 'installation', 'computer');
  return { phone, handle, userId, authToken: token, accountDeviceId: accountDeviceSession.accountDeviceId };
}

/** Makes the two contacts, in the service alone. Gives their conversation's id. */
export function introduce(
  { world: { relationships } }: Server,
  one: { userId: string },
  other: { userId: string },
) {
  const ask = (from: string, targetUserId: string) =>
    relationships.request(from, {
      targetUserId,
      searchResolutionToken: relationships.searchToken(from, targetUserId),
      idempotencyKey: randomUUID(),
    });
  // The first request is left unanswered until the second one crosses it. The second answer is the
  // one that carries the conversation's id, which is why the first is dropped.
  ask(one.userId, other.userId);
  return ask(other.userId, one.userId).relationship.conversationId!;
}

export async function startPerson(server: Server) {
  const program = cardHostProgram();
  program.card.putIntoService(PIN);
  const watched = startWatchedCard(program);
  const installDir = toWindows(newRunFolder());
  // Replaced by becomeAnother and renew. Whatever needs the present account must read this
  // variable at the time of use.
  let account = newAccount(server);
  const serial = () => program.card.identity().serial;
  const keyClient = new KeyClient({
    baseUrl: server.url,
    // A function, because the key client and the keyrings outlive the runs and the accounts.
    session: () => account,
    signCard: NO_CARD_SIGNATURE,
  });
  const keyrings = createKeyrings(watched.gm, keyClient);
  let onStep: ((stage: TaskStage, done: number, id: string) => void) | null = null;

  /** One run of the program. */
  function startRun() {
    // A run starts signed in, with the account of that moment, but with no verified card. A later
    // change of the account reaches a running state only through become.
    const state = { serial: null as string | null, session: account as CardFlowSession | null };
    const listeners: (() => void)[] = [];
    const verifiedSerial = () => state.serial;
    const tasks = createTasks(
      { events: new EventBridge<Events>(() => undefined), env: { installDir } },
      {
        keyrings,
        verifiedSerial,
        userId: () => state.session?.userId ?? null,
        refreshSpace: () => undefined,
      },
    );
    // The order of the arguments changes here. onStep is looked up at each step, so a watcher may
    // be set while a job is running.
    hearSteps(tasks.service, (id, stage, done) => onStep?.(stage, done, id));
    const area = composeConversations({
      ...{ serverUrl: server.url, installDir, keyrings, watched, verifiedSerial, tasks: tasks.service },
      signedIn: () => state.session,
      cardIdOf: (cardSn) => server.world.cards.bySerial(cardSn)?.cardId ?? null,
      onAccessChange: (listener) => void listeners.push(listener),
    });
    const become = (changes: Partial<typeof state>) => {
      // The state changes before anyone is told, because the listeners read it back through
      // verifiedSerial and signedIn. The tasks come after the listeners of the conversations.
      Object.assign(state, changes);
      for (const listener of [...listeners, tasks.sync]) listener();
    };
    const end = async () => {
      // Access goes first, then push, then the running jobs, and the data area is closed last.
      // Files may be changed once this has resolved.
      become({ serial: null, session: null });
      area.conversations.push?.stop();
      await tasks.service.suspend(10_000);
      await area.conversations.dataArea.whileClosed(async () => undefined);
    };
    return { ...area, tasks: tasks.service, become, end };
  }

  let run = startRun();
  const user = userOf({
    installDir,
    // Looks up the run at each call, so the same user goes on working after a restart.
    ask: (method, params) => run.ask(method, params),
    choose: (chosen) => Object.assign(run.levers, { chosen }),
  });
  const person = {
    ...user,
    ...{ card: program.card, keyrings, installDir, serial },
    // Getters, because the values change. A test that destructures userId keeps the old one after
    // renew.
    get account() {
      return account;
    },
    get userId() {
      return account.userId;
    },
    get run() {
      return run;
    },
    areaDir: () => cardFolder(installDir, 'conversation', serial()),
    /** The card's verification ends. */
    lock: () => run.become({ serial: null }),
    async unlock(): Promise<void> {
      // Tries the PIN until the card takes it. Only then does the run hear of the serial, and the
      // last wait is for what opens after that.
      await eventually(async () => {
        if ((await run.logIn(serial())).kind !== 'ok') throw new Error('the card takes no PIN yet');
      });
      run.become({ serial: serial() });
      await user.isReady();
    },
    /** Nothing stays but the files, with which `between` may do what it likes. */
    async restart(between?: () => unknown): Promise<void> {
      await run.end();
      await between?.();
      // The new run copies the account when it starts, so an account changed by `between` is
      // already the one it signs in with.
      run = startRun();
      await person.unlock();
    },
    /** The same card and computer with a new account. */
    async becomeAnother(): Promise<void> {
      account = newAccount(server);
      // The card must belong to the new account before the run hears of that account. The serial
      // stays verified throughout.
      server.giveCard(account.phone, program.card.identity());
      run.become({ session: account });
      await user.isReady();
    },
    /** A new account, on a computer that has never seen the card. */
    renew: (): Promise<void> =>
      person.restart(() => {
        // Otherwise a watcher that never fired in one test would act on a job of the next.
        onStep = null;
        account = newAccount(server);
        server.giveCard(account.phone, program.card.identity());
        for (const name of namesIn(installDir)) rmSync(join(toNative(installDir), name), { recursive: true });
      }),
    /** Acts once, as soon as a job has come that far in that stage. */
    onProgress(stage: TaskStage, bytes: number, act: (id: string) => unknown): void {
      onStep = (now, done, id) => {
        if (now !== stage || done < bytes) return;
        // Cleared before acting, so steps caused by the act itself can't set it off again. There
        // is room for one watcher: a second call replaces the first.
        onStep = null;
        act(id);
      };
    },
    async stop(): Promise<void> {
      await run.end();
      await watched.stop();
      program.remove();
    },
  };
  server.giveCard(account.phone, program.card.identity());
  await person.unlock();
  return person;
}

/** The paths of the requests from now on. */
export function watchRequests(server: Server, method: string, pattern: RegExp): () => string[] {
  // Each call of the returned function gives everything since this point, not since the call
  // before. With 40 requests logged now and 43 later, it looks at the last three. The pattern must
  // not have the g flag, with which test would go on from its last match.
  const before = server.log().length;
  return () =>
    server
      .log()
      .slice(before)
      .flatMap((request) => (request.method === method && pattern.test(request.path) ? request.path : []));
}
