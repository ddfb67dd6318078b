import { type ChildProcess, spawn } from 'node:child_process';
import { accessSync, constants, existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { DevToolsPipe } from './devtools-pipe';

const onWindows = process.platform === 'win32';

/** Names on the search path, then the usual program folders of Windows. */
const NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'chrome',
  'microsoft-edge',
  'msedge',
];
const WINDOWS_PLACES = [
  'Chromium\\Application\\chrome.exe',
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
];

function runnable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** The browser named in the setting, else the first one this computer has. */
export function findBrowser(env: NodeJS.ProcessEnv): string {
  if (env.CVL_BROWSER) return env.CVL_BROWSER;
  const onPath = (env.PATH ?? '')
    .split(delimiter)
    .filter((folder) => folder !== '')
    .flatMap((folder) => NAMES.map((name) => join(folder, onWindows ? `${name}.exe` : name)));
  const inPrograms = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA]
    .filter((folder) => folder !== undefined)
    .flatMap((folder) => WINDOWS_PLACES.map((place) => join(folder, place)));
  const found = [...onPath, ...(onWindows ? inPrograms : [])].find(runnable);
  if (!found) throw new Error('No browser found: install Chromium, or name one in CVL_BROWSER.');
  return found;
}

export function hasDisplay(env: NodeJS.ProcessEnv): boolean {
  return onWindows || process.platform === 'darwin' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);
}

export interface BrowserOptions {
  url: string;
  width: number;
  height: number;
  /** Folder that holds the throw-away profiles. */
  profiles: string;
}

/** One browser process with one program window, whose profile lives no longer than itself. */
export class Browser {
  readonly pipe: DevToolsPipe;
  /** Settles when the process has ended and its profile is removed. */
  readonly ended: Promise<void>;

  private constructor(
    readonly process: ChildProcess,
    profile: string,
  ) {
    const [, , , input, output] = process.stdio;
    this.pipe = new DevToolsPipe(input as Writable, output as Readable);
    this.ended = new Promise<void>((done) => {
      process.once('error', () => done());
      process.once('exit', () => done());
    }).then(() => removeProfile(profile));
  }

  /** Its last window is closed, but that alone doesn't end it everywhere. */
  close(): void {
    this.pipe.send('Browser.close').catch(() => undefined);
    const patience = setTimeout(() => this.process.kill('SIGKILL'), 3000);
    void this.ended.then(() => clearTimeout(patience));
  }

  static start(options: BrowserOptions): Browser {
    mkdirSync(options.profiles, { recursive: true, mode: 0o700 });
    removeLeftProfiles(options.profiles);
    const profile = mkdtempSync(join(options.profiles, `${process.pid}-`));
    const visible = hasDisplay(process.env);
    const args = [
      `--user-data-dir=${profile}`,
      '--remote-debugging-pipe',
      '--incognito',
      '--no-first-run',
      '--no-default-browser-check',
      '--no-service-autorun',
      '--disable-background-networking',
      '--disable-breakpad',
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
      ...(visible ? ['--ozone-platform-hint=x11'] : ['--headless=new', '--screen-info={1920x1080}']),
      // Chromium refuses its sandbox to root, and would say so in a bar across the window.
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
      `--app=${options.url}`,
    ];
    const child = spawn(findBrowser(process.env), args, {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      windowsHide: false,
    });
    return new Browser(child, profile);
  }
}

function removeProfile(profile: string): void {
  try {
    rmSync(profile, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  } catch {
    // A helper process of the browser may still write into it; the next start removes it.
  }
}

/** What a killed client left behind. */
function removeLeftProfiles(profiles: string): void {
  for (const name of readdirSync(profiles)) {
    const owner = Number.parseInt(name, 10);
    if (!isRunning(owner)) removeProfile(join(profiles, name));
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
