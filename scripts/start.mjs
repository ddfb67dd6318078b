// Starts the client, with the simulated card and the simulated service beside it. Arguments go to the client.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { runService } from './service.mjs';
import { root, run, setUp } from './setup.mjs';

const SERVER_PORT = Number(process.env.CVL_SERVER_PORT || 8443);
const onWindows = process.platform === 'win32';
/** npm passes Ctrl+C on to whoever has heard of it already, from the terminal; keys held down repeat it. */
const ONE_PRESS_MS = 1000;
/** When this process was last told to end. */
let toldAt = null;
const parent = process.ppid;
/** Told to end, npm passes that on to its shell alone. */
const isLeftByNpm = () => process.env.npm_lifecycle_event !== undefined && process.ppid !== parent;

setUp();
// In a process of its own: this one lasts as long as the client, and would keep the bundler's memory.
if (!run(process.execPath, [join(root, 'scripts/build.mjs')], { shell: false })) process.exit(1);
if (isLeftByNpm()) process.exit(1);

const env = { ...process.env, CVL_NATIVE_HOST: process.env.CVL_NATIVE_HOST ?? '1' };
env.CVL_REAL_BACKEND ??= '1';
if (env.CVL_REAL_BACKEND === '1' && !env.CVL_SERVER_URL) {
  env.CVL_SERVER_URL = `http://127.0.0.1:${SERVER_PORT}`;
  void runService(join(root, 'dist/main/server.js'), SERVER_PORT, env, () => toldAt === null);
}

const client = spawn(
  process.execPath,
  ['--enable-source-maps', join(root, 'dist/main/index.js'), ...process.argv.slice(2)],
  {
    env,
    // By the channel the client knows when this process is gone, and quits.
    stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
    // Ctrl+C is for the client alone: its window and its card host must last until it has closed the card's space.
    detached: !onWindows,
  },
);
// On Windows the client hears of Ctrl+C by itself, as all programs in a terminal do, and a signal would only kill it.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => {
    const now = performance.now();
    const isRepeated = toldAt !== null && now - toldAt < ONE_PRESS_MS;
    toldAt = now;
    if (!onWindows && !isRepeated) client.kill(signal);
  });
}
client.on('exit', (code) => process.exit(code ?? 1));
setInterval(() => isLeftByNpm() && process.exit(), 500);
