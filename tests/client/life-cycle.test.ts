/*
 * Follows the client's process from start to end: closing, a second start, a kill, a neighbour and
 * signals. Most tests start a client of their own in `client`, and `afterEach` kills it even if it
 * has already ended. Exit codes, the log and the files in its config folder show the outcome. The
 * last test starts no client and reads the built main script instead.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
// @ts-expect-error Plain scripts, without types.
import { build } from '../../scripts/build.mjs';
// @ts-expect-error
import { root } from '../../scripts/setup.mjs';
import { type Client, startClient } from './start-client';

let client: Client | undefined;
afterEach(() => client?.kill());

it('quits without a question when nothing is at stake', async () => {
  client = await startClient();
  await client.invoke('window.close');
  expect(await client.ended).toBe(0);
  expect(client.dialogs.shown).toEqual([]);
});

it('brings its window back on a second start, and runs once', async () => {
  client = await startClient();
  const { page } = client;
  const devTools = await page.context().newCDPSession(page);
  const windowState = async () => (await devTools.send('Browser.getWindowForTarget')).bounds.windowState;
  await client.invoke('window.minimize');
  // Without this wait the second start could come before the window is minimized, and the check
  // after it would pass at once.
  await expect.poll(windowState).toBe('minimized');
  expect(await client.startAgain()).toBe(0);
  await expect.poll(windowState).not.toBe('minimized');
  expect(page.context().pages()).toHaveLength(1);
});

it('quits when it is started again with --graceful-quit, which alone does nothing', async () => {
  client = await startClient();
  expect(await client.startAgain('--graceful-quit')).toBe(0);
  expect(await client.ended).toBe(0);
  // Counted after the first client has ended, so any further line would come from the start that
  // finds nobody to quit.
  const lines = client.log.length;
  expect(await client.startAgain('--graceful-quit')).toBe(0);
  expect(client.log).toHaveLength(lines);
});

it('starts again after all its processes were killed, and removes what they were writing', async () => {
  client = await startClient();
  await client.kill();
  const folder = join(client.folders.config, 'CvlClient', 'tasks', 'card');
  const leftover = join(folder, '.w-0123456789ab.tmp');
  mkdirSync(folder, { recursive: true });
  writeFileSync(leftover, 'half');
  await client.restart();
  expect(await client.invoke('app.ping')).toMatchObject({ result: 'pong' });
  // Polled, because the client may answer the ping before it has cleared the folder.
  await expect.poll(() => existsSync(leftover)).toBe(false);
});

it('runs beside another one that has folders of its own', async () => {
  client = await startClient();
  const other = await startClient();
  await other.stop();
  expect(await client.invoke('app.ping')).toMatchObject({ ok: true });
});

it.each<[string, string[], (start: ChildProcess) => unknown]>([
  ['the command that started it', ['npm', 'start'], (start) => start.kill()],
  [
    'one Ctrl+C, in order, though npm repeats it',
    [process.execPath, 'scripts/start.mjs'],
    (start) => {
      start.kill('SIGINT');
      // The second signal arrives while the first may still be at work, and must not cut the
      // orderly end short.
      setTimeout(() => start.kill('SIGINT'), 50);
    },
  ],
])('ends with %s', async (_what, [command = '', ...args], end) => {
  // Started and stopped only for its config folder, which the process below then uses through
  // `XDG_CONFIG_HOME`.
  client = await startClient();
  await client.stop();
  const { config } = client.folders;
  const start = spawn(command, args, {
    cwd: root,
    env: {
      ...process.env,
      XDG_CONFIG_HOME: config,
      CVL_REAL_BACKEND: '0',
      CVL_NATIVE_HOST: '0',
      DISPLAY: '',
    },
    stdio: 'ignore',
  });
  const own = join(config, 'CvlClient');
  // The one entry shows that the new process has got as far as its window; an earlier signal would
  // test less of the ending.
  await expect.poll(() => readdirSync(join(own, 'window'))).toHaveLength(1);
  end(start);
  // A client that was killed leaves its lock.
  const locks = () => readdirSync(own).filter((name) => name.startsWith('lock.'));
  await expect.poll(locks).toEqual([]);
});

it('loads no package before its window but the one that it talks to the window with', async () => {
  // Follows relative imports from file to file and keeps the package names, leaving out `node:`
  // modules. Only static import lines match, so a package loaded later through `import()` doesn't
  // count. A package imported by two files would be listed twice and fail the comparison.
  const packagesOf = (file: string): string[] =>
    [...readFileSync(file, 'utf8').matchAll(/^import (?:.* from )?"(?!node:)(.+)";$/gm)].flatMap(
      ([, name = '']) => (name.startsWith('.') ? packagesOf(join(dirname(file), name)) : name),
    );
  await build();
  expect(packagesOf(join(root, 'dist/main/index.js'))).toEqual(['ws']);
});
