/**
 * Starts the whole client in folders of its own: the real main process, and its window in a real browser.
 *
 *   const client = await startClient();
 *   await client.page.getByTestId('nav-vault').click();         // the main window's page
 *   await client.invoke('app.openSiteLink', { key: 'help' });   // the whole response envelope
 *   client.events('host.window.state');                         // what has reached the page so far
 *   client.dialogs.answer({ button: 1 });                       // to the dialog that is open, or to the next
 *   client.power.suspend();
 *   await client.restart();                                     // after kill() or stop(), over the same folders
 *   await client.stop();
 *
 * The client has no door for tests. Its settings name the programs it starts, and the ones in `programs` take
 * the place of the system's own; whatever else belongs to a test's world is added to `startClient` in the same
 * way: a module of its own that gives variables for the client and levers for the test.
 */

import { type ChildProcess, spawn } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { createInterface } from 'node:readline';
import type { IpcEvent, IpcResponse } from '@corvel/shell-contract';
import { type Browser, chromium, type Page } from 'playwright-core';
// @ts-expect-error Plain scripts, without types.
import { build } from '../../scripts/build.mjs';
// @ts-expect-error
import { findBrowser, root } from '../../scripts/setup.mjs';
import type { CardLevers } from '../../simulators/card/levers';
import { BridgeContext } from './bridge-context';
import { cardIn } from './card';
import { type Drives, drivesIn } from './drives';
import { newRunFolder } from './run-folders';
import { type Server, startServer } from './server';
import { type Dialogs, type Power, TestLine } from './test-line';

const PROGRAMS = join(root, 'tests/client/programs');
const START_LIMIT_MS = 30_000;
/** For whatever a test awaits on the page: a busy machine may draw a large picture for half a minute. */
const PAGE_LIMIT_MS = 60_000;
/** A driver that gives no answer holds a client up for thirty seconds. */
const STOP_LIMIT_MS = 45_000;

/** Native paths of what a client keeps. */
export interface ClientFolders {
  /** The user's home; documents lie in it. */
  home: string;
  /** The per-user data of programs. */
  config: string;
  /** Which folder stands behind which drive letter. */
  drives: string;
}

export interface ClientOptions {
  /** The client's variables. */
  env?: Record<string, string>;
  /** To start over existing data: the `folders` of another client that has ended. */
  folders?: ClientFolders;
  /** true: with a service of its own. Another client's `server`: with that one. */
  server?: boolean | Server;
  /** "none": without its card inserted. */
  card?: 'none';
  /** The cards' data lie on a disk of this size, "D:", whose folder is `drives.folder('D')`. */
  diskBytes?: number;
}

export interface Client {
  /** The main window's page. */
  readonly page: Page;
  /** Sends a request over the page's own channel, by any method name. */
  invoke(method: string, params?: unknown): Promise<IpcResponse>;
  /** The same with an envelope as given, however malformed. */
  send(envelope: unknown): Promise<IpcResponse>;
  /** The events that have reached the page so far. */
  events(topic?: string): IpcEvent[];
  readonly dialogs: Dialogs;
  readonly power: Power;
  /** Its cards: plug them in, pull them, spoil their calls. */
  readonly card: CardLevers;
  /** What stands behind its drive letters. */
  readonly drives: Drives;
  /** The service's side; only with the option `server`. */
  readonly server: Server;
  /** Addresses and native paths that the client has had opened. */
  readonly opened: readonly string[];
  /** The main process's console lines so far. */
  readonly log: readonly string[];
  readonly folders: ClientFolders;
  /** Settles once the main process has ended, with its exit code; null when it was killed. */
  readonly ended: Promise<number | null>;
  /** Starts the program a second time, as a user would, and gives that process's exit code. */
  startAgain(...args: string[]): Promise<number | null>;
  /** An orderly quit. */
  stop(): Promise<void>;
  /** An abrupt end of all its processes. */
  kill(): Promise<void>;
  /** Ctrl+C in its terminal. Settles once the main process has ended. */
  interrupt(): Promise<void>;
  /** The user signs out of the computer: all its processes are told to end. Settles once the main process has. */
  endSession(): Promise<void>;
  /** Its processes stand still meanwhile. */
  whileStill<T>(work: () => T): T;
  /** A new start over the same folders. */
  restart(): Promise<Client>;
}

/** All clients of one test run come from the same build. */
let built: Promise<unknown> | undefined;

export async function startClient(options: ClientOptions = {}): Promise<Client> {
  // The variables below would leave it there with the user's own data.
  if (process.platform === 'win32') throw new Error('a client under test needs Linux');
  built ??= build();
  await built;
  const folders = options.folders ?? newFolders();
  const card = cardIn(join(folders.config, 'card'));
  if (options.card === 'none') card.pull();
  const drives = drivesIn(folders.drives);
  if (options.diskBytes) drives.map('D', join(folders.config, 'disk'), options.diskBytes);
  const line = new TestLine();
  const log: string[] = [];
  const server = options.server === true ? await startServer() : options.server || undefined;
  const env = {
    ...systemEnvironment(),
    HOME: folders.home,
    XDG_CONFIG_HOME: folders.config,
    // A browser that is killed leaves its lock there.
    TMPDIR: folders.config,
    CVL_DRIVES: folders.drives,
    // The system's tools have no setting.
    PATH: [PROGRAMS, process.env.PATH].join(delimiter),
    CVL_BROWSER: join(PROGRAMS, 'browser.mjs'),
    CVL_DIALOG_PROGRAM: join(PROGRAMS, 'dialog.mjs'),
    CVL_POWER_PROGRAM: join(PROGRAMS, 'power.mjs'),
    CVL_OPEN_PROGRAM: join(PROGRAMS, 'open.mjs'),
    TEST_BROWSER: options.env?.CVL_BROWSER ?? findBrowser(),
    TEST_LINE: line.path,
    ...card.env,
    ...(options.diskBytes && { CVL_WORKSPACE_INSTALL_DIR: 'D:\\' }),
    ...(server && { CVL_REAL_BACKEND: '1', CVL_SERVER_URL: server.url }),
    ...options.env,
  };
  env.CVL_BROWSER = join(PROGRAMS, 'browser.mjs');

  let run = await launch(env, line, log);
  let requests = 0;

  const client: Client = {
    get page() {
      return run.page;
    },
    get ended() {
      return run.ended;
    },
    invoke: (method, params) =>
      client.send({ v: 1, lane: 'control', kind: 'request', id: `t${requests++}`, method, params }),
    send: (envelope) => run.bridge.send(envelope),
    events: (topic) => run.bridge.events.filter((event) => topic === undefined || event.topic === topic),
    dialogs: line.dialogs,
    power: line.power,
    card,
    drives,
    get server() {
      if (!server) throw new Error('this client was started without the option "server"');
      return server;
    },
    opened: line.opened,
    log,
    folders,
    startAgain: (...args) => exitCode(startProgram(env, log, args)),
    stop: async () => {
      if (run.process.exitCode !== null || run.process.signalCode !== null) return;
      await client.startAgain('--graceful-quit');
      const limit = setTimeout(() => killAll(run.process), STOP_LIMIT_MS);
      const code = await run.ended;
      clearTimeout(limit);
      if (code === null) throw new Error(`the client did not quit:\n${log.join('\n')}`);
    },
    kill: async () => {
      killAll(run.process);
      await run.ended;
    },
    interrupt: async () => {
      run.process.kill('SIGINT');
      await run.ended;
    },
    endSession: async () => {
      signalAll(run.process, 'SIGTERM');
      // Whoever started it passes that on, and terminals end too.
      for (const signal of ['SIGTERM', 'SIGHUP'] as const) {
        await new Promise((done) => setTimeout(done, 20));
        run.process.kill(signal);
      }
      await run.ended;
    },
    whileStill: (work) => {
      signalAll(run.process, 'SIGSTOP');
      try {
        return work();
      } finally {
        signalAll(run.process, 'SIGCONT');
      }
    },
    restart: async () => {
      await client.stop();
      run = await launch(env, line, log);
      return client;
    },
  };
  return client;
}

interface Run {
  process: ChildProcess;
  ended: Promise<number | null>;
  page: Page;
  bridge: BridgeContext;
}

async function launch(env: NodeJS.ProcessEnv, line: TestLine, log: string[]): Promise<Run> {
  const called = line.nextBrowser();
  const process = startProgram(env, log);
  const ended = exitCode(process);
  const failure = new Promise<never>((_done, failed) => {
    const limit = setTimeout(() => failed(new Error('the client did not start')), START_LIMIT_MS);
    limit.unref();
    void ended.then((code) => failed(new Error(`the client ended at its start, code ${code}`)));
  });
  const open = async (): Promise<Run> => {
    const browser = await called;
    const bridge = await BridgeContext.attach(browser.endpoint);
    browser.release();
    const page = await attachLibrary(browser.endpoint);
    await bridge.send({ v: 1, lane: 'control', kind: 'request', id: 'start', method: 'app.ping' });
    return { process, ended, page, bridge };
  };
  try {
    return await Promise.race([open(), failure]);
  } catch (error) {
    killAll(process);
    throw new Error(`${(error as Error).message}:\n${log.join('\n')}`);
  }
}

async function attachLibrary(endpoint: string): Promise<Page> {
  const browser: Browser = await chromium.connectOverCDP(endpoint);
  const page = browser.contexts()[0]?.pages()[0];
  if (!page) throw new Error('the window has no page');
  page.setDefaultTimeout(PAGE_LIMIT_MS);
  // Whether the window may close is the client's to decide: without a listener the library would say yes.
  page.on('dialog', () => undefined);
  await page.waitForLoadState();
  return page;
}

function startProgram(env: NodeJS.ProcessEnv, log: string[], args: string[] = []): ChildProcess {
  const child = spawn(process.execPath, ['--enable-source-maps', join(root, 'dist/main/index.js'), ...args], {
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
    // A group of its own, so that all its processes can be ended at once.
    detached: true,
  });
  for (const output of [child.stdout, child.stderr]) {
    createInterface({ input: output }).on('line', (text) => void log.push(text));
  }
  return child;
}

function exitCode(child: ChildProcess): Promise<number | null> {
  return new Promise((done) => child.once('exit', done));
}

function killAll(child: ChildProcess): void {
  signalAll(child, 'SIGKILL');
}

function signalAll(child: ChildProcess, signal: NodeJS.Signals): void {
  try {
    process.kill(-child.pid!, signal);
  } catch {
    // Already gone.
  }
}

/** Without the developer's own settings, and without a display: no window pops up. */
function systemEnvironment(): NodeJS.ProcessEnv {
  const kept = Object.entries(process.env).filter(
    ([name]) => !/^(CVL_|DISPLAY$|WAYLAND_DISPLAY$)/.test(name),
  );
  return Object.fromEntries(kept);
}

function newFolders(): ClientFolders {
  const base = newRunFolder();
  const folders = { home: join(base, 'home'), config: join(base, 'config'), drives: join(base, 'drives') };
  for (const folder of Object.values(folders)) mkdirSync(folder);
  return folders;
}
