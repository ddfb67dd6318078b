/*
 * Builds the desktop out of windows, the instance lock, power, dialogs and storage, and ties their
 * lifetimes together. A closed window moves from live to leaving until its browser has gone; the
 * end waits for that, then frees the lock and exits. Quitting runs from app.quit through the
 * windows' consent to the closing of the last one. Failures meet in onFailure, which sets the exit
 * code and starts the message about a full disk. Second starts are kept back until whenReady has
 * run its continuation.
 */
import { readFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { toNative, toWindows } from '@corvel/windows-files';
import type { Cancellable, Desktop, DesktopApp, DesktopWindows, PageChannels } from '..';
import { mayGoOn, Signal } from '../signal';
import { askInWindow } from './ask-in-window';
import { browserFolders } from './browser-folders';
import { startChild } from './child';
import { createDialogs } from './dialogs';
import { applicationData, documentsFolder } from './folders';
import { isDiskFull, tellDiskFull } from './full-disk';
import { InstanceLock } from './instance-lock';
import { createPower } from './power';
import { createProtectedStorage } from './protected-storage';
import { askInOwnWindow } from './question-window';
import { createShell } from './shell';
import { valueCodec } from './values';
import { ChromiumWindow, type WindowHost } from './window';

/** How often a window's browser that breaks down is started again. */
const LIVES = 5;

export interface ChromiumDesktopOptions {
  /** Native folder of the main script; the program's folder lies two levels above it. */
  mainScriptDir: string;
  /** Whether this is an installed build; otherwise `CVL_INSTALLED` says so. */
  installed?: boolean;
  /** Ends this process. */
  exit?: () => void;
}

/** The client's variables, without those that may hold a secret: the main process alone needs them. */
function pageVariables(env: NodeJS.ProcessEnv): Record<string, string> {
  const variables: Record<string, string> = {};
  for (const [name, value = ''] of Object.entries(env)) {
    // PIN counts only at the end of a name: CVL_PIN is held back, CVL_PINNED would pass. A new
    // variable with a secret needs one of these words, in capitals, to stay out of the pages.
    if (name.startsWith('CVL_') && !/PIN$|KEY|SECRET|TOKEN|PASSWORD/.test(name)) variables[name] = value;
  }
  return variables;
}

/** The desktop over this computer's own browser and its system's programs. */
export function createChromiumDesktop({ mainScriptDir, ...options }: ChromiumDesktopOptions): Desktop {
  const env = process.env;
  const programDir = join(mainScriptDir, '..', '..');
  const questionPage = join(mainScriptDir, '..', 'renderer', 'question.html');
  const codec = valueCodec();

  // Keeps the order of creation, so the oldest open window comes first where none has the focus.
  const live = new Map<number, ChromiumWindow>();
  // Closed windows whose browser may still be running.
  const leaving = new Set<ChromiumWindow>();
  const created = new Signal<ChromiumWindow>();
  const focused = new Signal<ChromiumWindow>();
  const beforeQuit = new Signal<Cancellable>();
  const allClosed = new Signal();
  const secondInstance = new Signal<readonly string[]>();
  // One responder for each channel; a later one takes the place of the earlier.
  const responders = new Map<string, Parameters<PageChannels['handle']>[1]>();
  let lastPage = 0;
  let name = 'CvlClient';
  let quitting = false;

  /** Second starts that came before the ready continuation had run. */
  let held: (readonly string[])[] | null = [];
  const lock = new InstanceLock((commandLine) => {
    if (held) held.push(commandLine);
    else secondInstance.raise(commandLine);
  });

  // Worked out at each call, because setName can change the name. What is stored before that call
  // lies under the old one.
  const nativeUserData = () => join(applicationData(env), name);

  const profiles = () => join(browserFolders(env).data, name, 'window');
  /** The message about a start that failed; the process lasts until it has been read. */
  let lastWords: Promise<void> | undefined;

  const host = (bridgeScript: string): WindowHost => ({
    profiles: profiles(),
    bridgeScript: () => readFileSync(toNative(bridgeScript), 'utf8'),
    // The end of the user's session reaches the browser too, while the client still has work to do.
    get lives() {
      // Read through a getter, so windows that were made earlier see the change too.
      return lock.isEnding ? 0 : LIVES;
    },
    env: pageVariables(env),
    onRequest: (channel, value, window, own) => {
      const responder = responders.get(channel);
      if (!responder) return Promise.reject(new Error(`nobody answers on ${channel}`));
      return responder(value, window.pageId, own);
    },
    onFocus: (window) => focused.raise(window),
    onClosed: (window, failure) => {
      // Comes before the rest, so that the message is already under way if this closing leads to
      // the end.
      if (failure) onFailure(failure);
      live.delete(window.pageId);
      // Has to be in the set before end() can run below, which waits for exactly these windows.
      leaving.add(window);
      void window.whenGone().then(() => leaving.delete(window));
      if (live.size > 0) return;
      // While quitting, the last window ends the process. Otherwise the client is only told, and
      // goes on without windows unless it asks to quit.
      if (quitting) void end();
      else allClosed.raise();
    },
  });

  /** Gives whether the user is told the cause. */
  function onFailure(failure: unknown): boolean {
    process.exitCode = 1;
    if (!isDiskFull(failure, nativeUserData())) return false;
    // Several failures share one message. Nothing waits for it here; end() does.
    lastWords ??= tellDiskFull(env, questionPage);
    return true;
  }

  const power = createPower(env);

  const frontWindow = (): ChromiumWindow | undefined =>
    [...live.values()].find((window) => window.isFocused()) ?? [...live.values()][0];

  async function end(): Promise<void> {
    // The lock is freed only when the closed windows' browsers have gone, so that a next start
    // doesn't meet profiles still in use. The message is waited for last: it may stay open for
    // long, and the lock isn't held meanwhile.
    await Promise.all([...leaving].map((window) => window.whenGone()));
    power.stop();
    lock.release();
    await lastWords;
    // Without an argument process.exit takes process.exitCode, and so keeps the 1 of a failed
    // start.
    (options.exit ?? (() => process.exit()))();
  }

  const app: DesktopApp = {
    installed: options.installed ?? env.CVL_INSTALLED === '1',
    version: (JSON.parse(readFileSync(join(programDir, 'package.json'), 'utf8')) as { version: string })
      .version,
    programDir: toWindows(programDir),
    resourcesDir: toWindows(join(programDir, 'resources')),
    mainScriptDir: toWindows(mainScriptDir),
    documentsDir: toWindows(documentsFolder(env)),
    hostName: hostname(),
    commandLine: process.argv.slice(2),
    setName: (next) => {
      name = next;
    },
    get name() {
      return name;
    },
    get userDataDir() {
      return toWindows(nativeUserData());
    },
    requestSingleInstanceLock: () =>
      lock.take(nativeUserData(), process.argv.slice(2)).catch((error: unknown) => {
        // A full disk looks to the caller like a lock that another instance holds, and the user
        // learns the cause from the message. Other errors are thrown on.
        if (onFailure(error)) return false;
        throw error;
      }),
    onSecondInstance: (listener) => secondInstance.on(listener),
    holdSecondStarts: (onStart) => lock.holdSecondStarts(onStart),
    whenReady: async (continuation) => {
      // Lets the caller finish its current work before the power watch and the continuation begin.
      await new Promise(setImmediate);
      power.start();
      await continuation?.();
      // Without a continuation of its own, what the caller does next comes first.
      setImmediate(() => {
        // Set to null before the list is handed on, so a start that comes from now on is raised at
        // once. A second whenReady finds nothing waiting.
        const waiting = held ?? [];
        held = null;
        for (const commandLine of waiting) secondInstance.raise(commandLine);
      });
    },
    quit: () => {
      // Not within the event that asks for it.
      setImmediate(() => {
        // A quit that is under way makes further ones void, and a listener of beforeQuit can still
        // stop this one.
        if (quitting || !mayGoOn(beforeQuit)) return;
        // Stops at the first window that refuses: later ones aren't asked, quitting stays false
        // and a new attempt is possible. With no window open the result is true.
        quitting = [...live.values()].every((window) => window.askToClose());
        if (quitting) lock.holdSecondStarts();
        // With windows still open, the last one's onClosed calls end() instead.
        if (quitting && live.size === 0) void end();
      });
    },
    onBeforeQuit: (listener) => beforeQuit.on(listener),
    onAllWindowsClosed: (listener) => allClosed.on(listener),
    removeMenu: () => undefined,
  };

  const windows: DesktopWindows = {
    create: (windowOptions) => {
      const window = new ChromiumWindow(++lastPage, windowOptions, host(windowOptions.bridgeScript));
      // Entered before the event, so that its listeners already find the window through byPage and
      // all.
      live.set(window.pageId, window);
      created.raise(window);
      return window;
    },
    all: () => [...live.values()],
    byPage: (pageId) => live.get(pageId),
    focused: () => [...live.values()].find((window) => window.isFocused()),
    onCreated: (listener) => created.on(listener),
    onFocus: (listener) => focused.on(listener),
  };

  return {
    app,
    windows,
    channels: {
      handle: (channel, responder) => void responders.set(channel, responder),
      broadcast: (channel, value) => {
        // Written once, and the same parts go to each window, so more windows don't mean more
        // encoding.
        const parts = codec.write({ kind: 'event', channel }, value);
        for (const window of live.values()) window.post(parts);
      },
    },
    dialogs: createDialogs(env, {
      // Looked up at each question, since the front window changes; null if none is open.
      window: () => frontWindow()?.displayWindow ?? null,
      askInWindow: (question, until) => {
        // Taken once, so that the icon and the owner come from the same window even if the focus
        // moves.
        const owner = frontWindow();
        const place = { page: questionPage, profiles: profiles(), icon: owner?.options.icon, owner, until };
        return askInWindow(
          question,
          (asked, follow) => askInOwnWindow(asked, place, follow),
          documentsFolder(env),
        );
      },
    }),
    shell: createShell(env, async (text) => {
      await frontWindow()?.copyText(text);
    }),
    power,
    secrets: createProtectedStorage(nativeUserData),
    startChild,
  };
}
