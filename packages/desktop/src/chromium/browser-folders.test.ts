/*
 * Builds a small tree of programs, links and start scripts in a temporary folder, and checks which
 * data folder is derived for each browser. What decides is whether the program leads to a snap,
 * directly or through links and scripts.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { browserFolders } from './browser-folders';

let computer: string;

beforeEach(() => {
  computer = mkdtempSync(join(tmpdir(), 'browsers-'));
  const at = (path: string) => join(computer, path);
  for (const folder of ['usr/bin', 'snap/bin']) mkdirSync(at(folder), { recursive: true });
  const program = (path: string, text: string) => writeFileSync(at(path), text, { mode: 0o700 });
  program('usr/bin/snap', '\x7fELF');
  symlinkSync(at('usr/bin/snap'), at('snap/bin/chromium'));
  // A link to a link: the snap's name has to come from `chromium`, neither from `web` nor from the
  // final target `snap`.
  symlinkSync('chromium', at('snap/bin/web'));
  program('usr/bin/chromium-browser', `#!/bin/sh\nexec ${at('snap/bin/chromium')} "$@"\n`);
  program('usr/bin/google-chrome', '#!/bin/sh\nexec /opt/google/chrome/chrome "$@"\n');
  // Names a snap path but is no script, so the path in it must not count.
  program('usr/bin/edge', '\x7fELF /snap/bin/edge');
  // The expected data folders lie under this home, not that of the user running the tests.
  vi.stubEnv('HOME', at('home'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(computer, { recursive: true });
});

it.skipIf(process.platform !== 'linux').each([
  ['snap/bin/chromium', 'snap/chromium/common'],
  ['snap/bin/web', 'snap/chromium/common'],
  ['usr/bin/chromium-browser', 'snap/chromium/common'],
  ['usr/bin/google-chrome', '.config'],
  ['usr/bin/edge', '.config'],
  ['usr/bin/none', '.config'],
])('%s keeps its data in %s', (browser, folder) => {
  const { data } = browserFolders({ CVL_BROWSER: join(computer, browser) });
  expect(data).toBe(join(computer, 'home', folder));
});

// Both `chromium-browser` and `google-chrome` are in this PATH. The snap folder shows that the
// former is taken when none is named.
it.skipIf(process.platform !== 'linux')('the browser may be found by its name', () => {
  const PATH = join(computer, 'usr/bin');
  const folder = join(computer, 'home/snap/chromium/common');
  expect(browserFolders({ PATH }).data).toBe(folder);
  expect(browserFolders({ PATH, CVL_BROWSER: 'chromium-browser' }).data).toBe(folder);
});
