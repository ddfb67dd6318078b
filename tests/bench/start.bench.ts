/*
 * Times the client and a copy of it with an empty page, each from spawning the process until a
 * click in the page shows its effect, and prints the ratio of the medians. The copy keeps the rest
 * of dist, so the ratio shows what the client's own page adds. Starts take turns, each with a new
 * home folder, and each is killed before the next.
 */
import { spawn } from 'node:child_process';
import {
  chmodSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
// @ts-expect-error Plain scripts, without types.
import { root } from '../../scripts/setup.mjs';
import { PageSession } from '../client/bridge-context';
import { median } from './timing';

const ROUNDS = 7;
/**
 * Carries the test id that answersClick() looks for, and its script sets the attribute read there;
 * without either the wait would have no end.
 */
const EMPTY_PAGE = `<!doctype html><title>Corvel</title><button data-testid="nav-tasks">Corvel</button>
  <script src="click.js"></script>`;
const EMPTY_SCRIPT = `const button = document.querySelector('button');
  button.onclick = () => button.setAttribute('aria-current', 'page');`;

/** From the start of the program until its page answers a click, against an empty page in the same window. */
export default async function bench(): Promise<void> {
  // Inside the project, so that the program finds its packages.
  const folder = mkdtempSync(join(root, '.build-bench-'));
  try {
    cpSync(join(root, 'package.json'), join(folder, 'package.json'));
    cpSync(join(root, 'dist'), join(folder, 'dist'), { recursive: true });
    rmSync(join(folder, 'dist/renderer'), { recursive: true });
    mkdirSync(join(folder, 'dist/renderer'));
    writeFileSync(join(folder, 'dist/renderer/index.html'), EMPTY_PAGE);
    writeFileSync(join(folder, 'dist/renderer/click.js'), EMPTY_SCRIPT);

    const times: [client: number, empty: number][] = [];
    for (let round = 0; round <= ROUNDS; round++) {
      times.push([await timeToFirstClick(root, folder), await timeToFirstClick(folder, folder)]);
    }
    // The first round fills the system's caches.
    const medianOf = (side: 0 | 1) => median(times.slice(1).map((pair) => pair[side]));
    const [client, empty] = [medianOf(0), medianOf(1)];
    const ratio = (client / empty).toFixed(2);
    console.log(
      `start until the first click against an empty page: ${ratio}, at most 1.5 (${client.toFixed(0)} ms)`,
    );
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

async function timeToFirstClick(program: string, scratch: string): Promise<number> {
  const home = mkdtempSync(join(scratch, 'home-'));
  const browser = join(home, 'browser');
  // Port 0 lets the browser choose a free port, which it writes to DevToolsActivePort in its
  // profile. With exec it takes the shell's place instead of running as its child.
  writeFileSync(browser, '#!/bin/sh\nexec chromium --remote-debugging-port=0 "$@"\n');
  chmodSync(browser, 0o700);
  const begun = performance.now();
  const client = spawn(process.execPath, [join(program, 'dist/main/index.js')], {
    env: { PATH: process.env.PATH, HOME: home, XDG_CONFIG_HOME: home, CVL_BROWSER: browser },
    stdio: 'ignore',
    detached: true,
  });
  try {
    const page = await PageSession.open(await debugEndpoint(join(home, 'CvlClient/window')));
    while (!(await answersClick(page))) await pause(5);
    return performance.now() - begun;
  } finally {
    // Listens before the kill, so the exit can't be missed.
    const ended = new Promise((done) => client.once('exit', done));
    // The negative id means the whole process group that the detached client leads, so children
    // that stayed in it end too.
    process.kill(-client.pid!, 'SIGKILL');
    await ended;
  }
}

async function debugEndpoint(profiles: string): Promise<string> {
  while (true) {
    try {
      const [profile = ''] = readdirSync(profiles);
      // The port is on the first line and the path on the second. A file that is only half written
      // has no path yet, and is read again after 5 ms like one that is missing.
      const [port, path] = readFileSync(join(profiles, profile, 'DevToolsActivePort'), 'utf8').split('\n');
      if (path) return `ws://127.0.0.1:${port}${path}`;
    } catch {
      // Not yet.
    }
    await pause(5);
  }
}

async function answersClick(page: PageSession): Promise<boolean> {
  // Each call clicks anew, since a click before the page has set its handlers is lost. A change
  // that shows only later is seen by the next call.
  const { result } = await page.send<{ result: { value?: boolean } }>('Runtime.evaluate', {
    expression: `(() => {
      const item = document.querySelector('[data-testid="nav-tasks"]');
      item?.click();
      return item?.getAttribute('aria-current') === 'page';
    })()`,
    returnByValue: true,
  });
  return result.value === true;
}
