// Runs the simulated service beside the client, and shows what it says: the SMS codes above all.
import { spawn } from 'node:child_process';
import { get } from 'node:http';
import { setTimeout as pause } from 'node:timers/promises';

const PAUSE_MS = 100;

/**
 * Settles when the service's words end: true if it was there. Every start of the client listens to the same one,
 * which ends by itself after the last of them.
 */
function listen(port) {
  return new Promise((done) => {
    const request = get({ host: '127.0.0.1', port, path: '/console' }, (answer) => {
      const isService = answer.headers['x-service'] === 'corvel';
      if (isService) answer.on('data', (words) => process.stdout.write(words));
      else answer.destroy();
      answer.on('close', () => done(isService));
    });
    request.on('error', () => done(false));
  });
}

export async function runService(program, port, env) {
  let service = null;
  for (;;) {
    // Asked first: one that ends because another has the port leaves it to that one.
    const hasEnded = service && (service.exitCode ?? service.signalCode) !== null;
    if (await listen(port)) service = null;
    else if (hasEnded) break;
    else if (service) await pause(PAUSE_MS);
    else {
      service = spawn(process.execPath, ['--enable-source-maps', program], {
        env: { ...env, CVL_SERVER_PORT: String(port), CVL_SERVER_SHARED: '1' },
        stdio: 'ignore',
        // Ctrl+C ends this start, not the service of another.
        detached: true,
      });
      service.unref();
    }
  }
  console.error(`[service] does not answer on port ${port}; CVL_SERVER_PORT names another one`);
}
