import {
  chmodSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Desktop, DesktopWindow } from '@corvel/desktop';
import { createChromiumDesktop } from '@corvel/desktop/chromium';
import { RENDERER_SECURITY_BASELINE } from '@corvel/shell-contract';
import { toWindows } from '@corvel/windows-files';
import { chromium, type Page } from 'playwright-core';

export interface OpenDesktop {
  desktop: Desktop;
  window: DesktopWindow;
  /** The window's page through the browser library, as somebody else's program would see it. */
  page: Page;
  /** Address of the window's debug port. */
  endpoint: string;
  folder: string;
  stop(): Promise<void>;
}

const PAGE = '<!doctype html><title>Corvel</title><script src="page.js"></script><main>Corvel</main>';

export interface OpenDesktopOptions {
  /** Text of the bridge script. */
  bridge: string;
  /** Text of the page's script. */
  script?: string;
  /** A built page to show instead: the folder of its index.html. */
  page?: string;
  /** Runs before the window loads its page. */
  prepare?: (desktop: Desktop) => void;
  /** Awaited before the browser library comes in, which slows large messages down by having them copied. */
  alone?: Promise<void>;
}

/** A desktop with one window over a page of its own, in this process. */
export async function openDesktop(options: OpenDesktopOptions): Promise<OpenDesktop> {
  const folder = mkdtempSync(join(tmpdir(), 'desktop-'));
  const write = (name: string, text: string) => writeFileSync(join(folder, name), text);
  mkdirSync(join(folder, 'dist', 'renderer'), { recursive: true });
  mkdirSync(join(folder, 'dist', 'main'));
  write('package.json', '{"version": "1.2.3"}');
  write('dist/renderer/index.html', PAGE);
  write('dist/renderer/question.html', '<!doctype html><title>Question</title>');
  write('dist/renderer/page.js', options.script ?? '');
  if (options.page) cpSync(options.page, join(folder, 'dist', 'renderer'), { recursive: true });
  write('dist/bridge.js', options.bridge);
  write('browser', '#!/bin/sh\nexec chromium --remote-debugging-port=0 "$@"\n');
  chmodSync(join(folder, 'browser'), 0o700);
  const restoreVariables = setVariables({
    XDG_CONFIG_HOME: join(folder, 'data'),
    CVL_BROWSER: join(folder, 'browser'),
    CVL_POWER_PROGRAM: '/bin/true',
  });

  let ended: () => void = () => undefined;
  const whenEnded = new Promise<void>((done) => {
    ended = done;
  });
  const desktop = createChromiumDesktop({ mainScriptDir: join(folder, 'dist', 'main'), exit: () => ended() });
  options.prepare?.(desktop);
  await desktop.app.whenReady();
  const window = desktop.windows.create({
    width: 1600,
    height: 1000,
    minWidth: 1200,
    minHeight: 800,
    frameless: true,
    hidden: true,
    title: 'Corvel',
    bridgeScript: toWindows(join(folder, 'dist', 'bridge.js')),
    security: RENDERER_SECURITY_BASELINE,
  });
  const loaded = new Promise<void>((done) => window.on('loaded', done));
  window.loadFile(toWindows(join(folder, 'dist', 'renderer', 'index.html')), '/workspace');
  await loaded;
  await options.alone;
  return {
    desktop,
    window,
    ...(await shownPage(folder)),
    folder,
    stop: async () => {
      desktop.app.quit();
      await whenEnded;
      restoreVariables();
      await rm(folder, { recursive: true, force: true });
    },
  };
}

/** The page that the window shows now: a browser that is started again has another. */
export async function shownPage(folder: string): Promise<Pick<OpenDesktop, 'page' | 'endpoint'>> {
  const endpoint = `http://127.0.0.1:${await debugPort(folder)}`;
  const browser = await chromium.connectOverCDP(endpoint);
  const page = browser.contexts()[0]?.pages()[0];
  if (!page) throw new Error('the window has no page');
  // Without a listener the library answers the closing question itself.
  page.on('dialog', () => undefined);
  return { page, endpoint };
}

/** Gives the undoing: the benchmarks share one process, and a later one would look for a browser that is gone. */
function setVariables(values: Record<string, string>): () => void {
  const former = Object.keys(values).map((name) => [name, process.env[name]] as const);
  Object.assign(process.env, values);
  return () => {
    for (const [name, value] of former) {
      if (value === undefined) delete process.env[name];
      else process.env[name] = value;
    }
  };
}

/** Of the browser that was started as that one, counted from 0, among those that still run. */
export async function debugPort(folder: string, which = 0): Promise<string> {
  const profiles = join(folder, 'data', 'CvlClient', 'window');
  for (;;) {
    try {
      const made = (name: string) => statSync(join(profiles, name, 'DevToolsActivePort')).mtimeMs;
      const profile = readdirSync(profiles).sort((a, b) => made(a) - made(b))[which] ?? '';
      const [port] = readFileSync(join(profiles, profile, 'DevToolsActivePort'), 'utf8').split('\n');
      // The browser makes the file before it writes into it.
      if (port) return port;
    } catch {
      // There is none yet.
    }
    await pause(20);
  }
}

/** The id of one of the processes behind a page. */
export async function processOf(
  page: Page,
  kind: 'browser' | 'network.mojom.NetworkService',
): Promise<number> {
  const cdp = await page.context().browser()?.newBrowserCDPSession();
  const { processInfo = [] } = (await cdp?.send('SystemInfo.getProcessInfo')) ?? {};
  const id = processInfo.find(({ type }) => type === kind)?.id;
  if (!id) throw new Error(`there is no such process: ${kind}`);
  return id;
}
