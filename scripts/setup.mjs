// Brings a fresh clone to the point where it can build: packages by the lock file, and a browser.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { findBrowser } from '../packages/desktop/src/find-browser.mjs';

export { findBrowser };

export const root = fileURLToPath(new URL('..', import.meta.url));
const onWindows = process.platform === 'win32';

/** Runs a command to its end with its output shown; gives whether it succeeded. */
export function run(command, args, options = {}) {
  const result = spawnSync(command, args, { cwd: root, stdio: 'inherit', shell: onWindows, ...options });
  return result.status === 0;
}

function ensurePackages() {
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  const stamp = join(root, 'node_modules', '.installed-lock');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === lock) return;
  if (!matchesLock()) {
    console.log('Installing packages…');
    // After Ctrl+C npm goes on for a while, and another start beside it would fail: this process ends after it.
    const outlast = () => undefined;
    process.on('SIGINT', outlast);
    // The tools for building too, also where NODE_ENV says "production".
    // No warnings: the PDF renderer asks for a newer Node, although it runs in the browser alone.
    const options = ['--include=dev', '--no-audit', '--no-fund', '--loglevel=error'];
    if (!run('npm', ['ci', ...options])) process.exit(1);
    process.off('SIGINT', outlast);
  }
  writeFileSync(stamp, lock);
}

/** Whether npm's own list of what is installed already has every locked version, say after "npm install". */
function matchesLock() {
  try {
    const packagesOf = (file) => JSON.parse(readFileSync(join(root, file), 'utf8')).packages;
    const installed = packagesOf('node_modules/.package-lock.json');
    return Object.entries(packagesOf('package-lock.json')).every(
      ([path, { version, optional }]) =>
        !path.startsWith('node_modules/') ||
        optional ||
        (path in installed && installed[path].version === version),
    );
  } catch {
    return false;
  }
}

/** Where it may: as root, on a system with Debian's packages. */
function installPackages(...names) {
  if (process.getuid?.() !== 0 || !run('apt-get', ['--version'], { stdio: 'ignore' })) return;
  console.log(`Installing ${names.join(', ')}…`);
  const quiet = { env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } };
  run('apt-get', ['update', '-qq'], quiet);
  run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...names], quiet);
}

export function ensureBrowser() {
  if (findBrowser()) return;
  installPackages('chromium');
  if (findBrowser()) return;
  console.error(
    'The client needs Chromium, Chrome or Edge: install the package "chromium", or name a browser in CVL_BROWSER.',
  );
  process.exit(1);
}

/** Gives whether it is there. */
export function ensureWine() {
  const isThere = () => run('wine', ['--version'], { stdio: 'ignore' });
  if (!isThere()) installPackages('wine', 'wine64');
  return isThere();
}

export function setUp() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    console.error(`Node.js 20.19 or later is needed; this is ${process.versions.node}.`);
    process.exit(1);
  }
  ensurePackages();
  ensureBrowser();
}
