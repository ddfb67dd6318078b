// Starts the client, with the simulated card and the simulated service beside it. Arguments go to the client.
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { root, setUp } from './setup.mjs';

const SERVER_PORT = Number(process.env.CVL_SERVER_PORT ?? 8443);

setUp();
const { build } = await import('./build.mjs');
await build();

const answers = (port) =>
  new Promise((resolve) => {
    const socket = connect(port, '127.0.0.1', () => {
      socket.destroy();
      resolve(true);
    });
    socket.on('error', () => resolve(false));
  });

const env = { ...process.env, CVL_NATIVE_HOST: process.env.CVL_NATIVE_HOST ?? '1' };
const serverProgram = join(root, 'dist/main/server.js');
let server;
if (existsSync(serverProgram) && env.CVL_REAL_BACKEND !== '0') {
  env.CVL_REAL_BACKEND = '1';
  if (!env.CVL_SERVER_URL) {
    env.CVL_SERVER_URL = `http://127.0.0.1:${SERVER_PORT}`;
    if (!(await answers(SERVER_PORT))) {
      server = spawn(process.execPath, [serverProgram], {
        env: { ...env, CVL_SERVER_PORT: String(SERVER_PORT) },
        stdio: 'inherit',
      });
    }
  }
}

const client = spawn(
  process.execPath,
  ['--enable-source-maps', join(root, 'dist/main/index.js'), ...process.argv.slice(2)],
  {
    env,
    stdio: 'inherit',
  },
);
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => client.kill(signal));
client.on('exit', (code) => {
  server?.kill();
  process.exit(code ?? 1);
});
