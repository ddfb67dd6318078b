import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join, relative } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { log } from '@corvel/log';
import { findBrowser } from '../find-browser.mjs';
import { browserFolders } from './browser-folders';
import { DevToolsPipe } from './devtools-pipe';
import { iconPixels } from './icon-file';
import { dressWindow, keepIcon, type WindowDress } from './x11-windows';

const CLASS_NAME = 'Corvel';
const CRASHES = 'crashes';

export function hasScreen(env: NodeJS.ProcessEnv): boolean {
  return process.platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);
}

/** X11 wherever there is one: only there can the title bar be taken away. */
function screenArguments(env: NodeJS.ProcessEnv): string[] {
  if (process.platform !== 'linux') return [];
  if (env.DISPLAY) return ['--ozone-platform=x11'];
  if (env.WAYLAND_DISPLAY) return ['--ozone-platform=wayland'];
  log.info('[desktop] no display: the client runs without a visible window');
  return ['--headless=new', '--screen-info={1920x1080}'];
}

const PREFERENCES = {
  // On some desktops Chromium would draw a title bar itself; and it would underline names and codes.
  browser: { custom_chrome_frame: false, enable_spellchecking: false },
  // It offers to send the page's texts away.
  translate: { enabled: false },
};

/** Names are asked only of a resolver over HTTPS, and there is none. */
const LOCAL_STATE = { dns_over_https: { mode: 'secure', templates: '' } };

export interface BrowserOptions {
  url: string;
  /** The client's own addresses, with their ports: it reaches no others. */
  reaches: readonly URL[];
  width: number;
  height: number;
  /** Where on the screen the window's middle is to be. */
  middle?: { x: number; y: number };
  /** Folder that holds the throw-away profiles. */
  profiles: string;
}

/** One browser process with one program window, whose profile lives no longer than itself. */
export class Browser {
  readonly pipe: DevToolsPipe;
  /** Settles when the process has ended and its profile is removed. */
  readonly ended: Promise<void>;
  /** What it said last: the reason, when it doesn't start. */
  lastWords = '';

  private constructor(
    readonly process: ChildProcess,
    private readonly profile: string,
  ) {
    const [, , , input, output] = process.stdio;
    this.pipe = new DevToolsPipe(input as Writable, output as Readable);
    process.stderr?.setEncoding('utf8').on('data', (text) => {
      this.lastWords = (this.lastWords + text).slice(-1000);
    });
    this.ended = new Promise<void>((done) => {
      process.once('error', (error) => {
        this.lastWords = error.message;
        done();
      });
      process.once('exit', () => done());
    }).then(() => removeProfile(profile));
  }

  /** The window's number on an X11 display, for dialogs that belong to it. */
  displayWindow: number | null = null;

  /** Tells an X11 display what the browser has no words for. */
  async dress(look: WindowDress): Promise<void> {
    if (!process.env.DISPLAY) return;
    const isOurs = (className: string, pid: number) =>
      className === CLASS_NAME && descendsFrom(pid, this.process.pid ?? -1);
    try {
      this.displayWindow = await dressWindow(isOurs, look, process.env);
      if (this.displayWindow === null) log.warn('[desktop] the window was not found on the display');
    } catch (error) {
      log.warn('[desktop] the display did not take the look of the window', error);
    }
  }

  /** Once the window is dressed: on an X11 display, in all the sizes of that icon file. */
  async showIcon(file: string): Promise<void> {
    if (this.displayWindow === null) return;
    try {
      await keepIcon(this.displayWindow, iconPixels(readFileSync(file)), this.ended, process.env);
    } catch (error) {
      log.warn('[desktop] the window has no icon', error);
    }
  }

  /** A crash report holds what the page held. The browser keeps its folders for the next one. */
  async removeCrashReports(): Promise<void> {
    try {
      for (const entry of await readdir(join(this.profile, CRASHES), {
        recursive: true,
        withFileTypes: true,
      })) {
        if (entry.name.endsWith('.dmp')) await rm(join(entry.parentPath, entry.name), { force: true });
      }
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
        log.warn('[desktop] a crash report stays', error);
    }
  }

  /** Its last window is closed, but that alone doesn't end it everywhere. */
  close(): void {
    this.pipe.send('Browser.close').catch(() => undefined);
    const patience = setTimeout(() => this.process.kill('SIGKILL'), 3000);
    void this.ended.then(() => clearTimeout(patience));
  }

  static start(options: BrowserOptions): Browser {
    mkdirSync(options.profiles, { recursive: true, mode: 0o700 });
    void removeLeftProfiles(options.profiles);
    const profile = mkdtempSync(join(options.profiles, `${process.pid}-`));
    mkdirSync(join(profile, 'Guest Profile'));
    writeFileSync(join(profile, 'Guest Profile', 'Preferences'), JSON.stringify(PREFERENCES));
    writeFileSync(join(profile, 'Local State'), JSON.stringify(LOCAL_STATE));
    const args = [
      `--user-data-dir=${profile}`,
      '--remote-debugging-pipe',
      // Chrome and Edge that an administrator starts on Windows would start themselves anew, without the pipe.
      '--do-not-de-elevate',
      '--edge-skip-compat-layer-relaunch',
      // Keeps all it learns in memory.
      '--guest',
      // The browser has nobody to talk to but this client. Whatever is meant for others, this computer's other ports
      // included, goes to a proxy that can't be: nobody listens on port 0.
      '--proxy-server=127.0.0.1:0',
      `--proxy-bypass-list=${['<-loopback>', ...options.reaches.map(({ host }) => host)].join(';')}`,
      // Direct connections to other computers take no proxy, and no content policy holds them back.
      '--webrtc-ip-handling-policy=disable_non_proxied_udp',
      '--lang=zh-CN',
      '--no-first-run',
      '--no-default-browser-check',
      '--no-service-autorun',
      '--disable-background-networking',
      '--disable-breakpad',
      '--disable-crash-reporter',
      '--disable-component-update',
      '--disable-default-apps',
      '--disable-extensions',
      '--disable-sync',
      '--disable-search-engine-choice-screen',
      '--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication,GlobalMediaControls',
      '--password-store=basic',
      // A page that is covered or minimised still has events to follow and passwords to forget.
      '--disable-renderer-backgrounding',
      `--window-size=${options.width},${options.height}`,
      ...placeArguments(options),
      `--class=${CLASS_NAME}`,
      ...screenArguments(process.env),
      // Chromium refuses its sandbox to root, and would say so in a bar across the window.
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
      `--app=${options.url}`,
    ];
    // The browser has no use for the client's own settings.
    const env = Object.fromEntries(Object.entries(process.env).filter(([name]) => !name.startsWith('CVL_')));
    const program = findBrowser();
    if (!program) {
      log.error('[desktop] no browser found: install Chromium, or name one in CVL_BROWSER');
      throw new Error('no browser');
    }
    const child = spawn(program, args, {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // A crash report holds what the page held: it must go with the profile.
      env: { ...env, BREAKPAD_DUMP_LOCATION: join(profile, CRASHES) },
      windowsHide: false,
    });
    return new Browser(child, profile);
  }
}

function placeArguments({ middle, width, height }: BrowserOptions): string[] {
  if (!middle) return [];
  return [`--window-position=${Math.round(middle.x - width / 2)},${Math.round(middle.y - height / 2)}`];
}

/** The browser named in a setting may be a script that starts the real one. */
function descendsFrom(pid: number, ancestor: number): boolean {
  for (let current = pid; current > 1; ) {
    if (current === ancestor) return true;
    try {
      // After the name in brackets: state, then parent.
      const stat = readFileSync(`/proc/${current}/stat`, 'utf8');
      current = Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[1]);
    } catch {
      return false;
    }
  }
  return false;
}

/** Chromium for Linux keeps a profile's caches apart. */
function cachesOf(profile: string): string[] {
  const { data, caches } = browserFolders(process.env);
  const place = relative(data, profile);
  return process.platform !== 'linux' || place.startsWith('..') ? [] : [join(caches, place)];
}

async function removeProfile(profile: string): Promise<void> {
  for (const folder of [profile, ...cachesOf(profile)]) {
    // The browser's helper processes may write for a moment longer than it lives itself.
    await rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 }).catch(() => undefined);
  }
}

/** What a killed client left behind. */
async function removeLeftProfiles(profiles: string): Promise<void> {
  for (const name of await readdir(profiles)) {
    if (!isRunning(Number.parseInt(name, 10))) await removeProfile(join(profiles, name));
  }
}

function isRunning(pid: number): boolean {
  if (!(pid > 0)) return false;
  if (process.platform === 'linux') return existsSync(`/proc/${pid}`);
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
