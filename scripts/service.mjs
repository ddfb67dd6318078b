// Runs the simulated service beside the client, and shows what it says: the SMS codes above all.
import { spawn } from 'node:child_process';
import { get } from 'node:http';
import { connect } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';

const PAUSE_MS = 100;
/** A service with the data of years is silent while it starts; another program on its port may be for ever. */
const SILENCE_MS = 1_000;
const LONGEST_SILENCE_MS = 60_000;
/** Exit code of a service that found its port taken. */
const PORT_TAKEN = 2;

/**
 * Settles when the service's words end: true if it was there. Every start of the client listens to the same one,
 * which ends by itself after the last of them.
 */
function listen(port, silenceMs) {
  return new Promise((done) => {
    const request = get({ host: '127.0.0.1', port, path: '/console' }, (answer) => {
      clearTimeout(silence);
      const isService = answer.headers['x-service'] === 'corvel';
      if (isService) answer.on('data', (words) => process.stdout.write(words));
      else answer.destroy();
      answer.on('close', () => done(isService));
    });
    const silence = setTimeout(() => request.destroy(), silenceMs);
    request.on('error', () => done(false));
    request.on('close', () => clearTimeout(silence));
  });
}

function isFree(port) {
  return new Promise((done) => {
    const socket = connect(port, '127.0.0.1', () => {
      socket.destroy();
      done(false);
    });
    socket.on('error', () => done(true));
  });
}

function start(program, port, env) {
  const child = spawn(process.execPath, ['--enable-source-maps', program], {
    env: { ...env, CVL_SERVER_PORT: String(port), CVL_SERVER_SHARED: '1' },
    // Its last words come this way. It goes on without anybody who reads them.
    stdio: ['ignore', 'ignore', 'pipe'],
    // Ctrl+C ends this start, not the service of another.
    detached: true,
  });
  child.unref();
  child.stderr.unref();
  const service = { hasEnded: false, leftPort: false, lastWords: '' };
  child.stderr.setEncoding('utf8').on('data', (words) => {
    service.lastWords += words;
  });
  child.on('close', (code, signal) => {
    service.leftPort = code === PORT_TAKEN;
    if (!service.lastWords.includes('[service]')) {
      const how = signal ? `was ended by ${signal}` : 'ended by an error of its own';
      service.lastWords = `[service] ${how} while it started. Quit this client and start it again; if that doesn't help, report this.\n${service.lastWords}`;
    }
    service.hasEnded = true;
  });
  return service;
}

/** Where the service ends it is started again, for as long as it is wanted. */
export async function runService(program, port, env, isWanted = () => true) {
  let service = null;
  for (;;) {
    // Asked first: one that ends because another has the port leaves it to that one.
    const hasEnded = service?.hasEnded;
    // Nobody can listen to what is no port; the service finds the words for it.
    const wasThere = await listen(port, hasEnded ? LONGEST_SILENCE_MS : SILENCE_MS).catch(() => false);
    if (wasThere) service = null;
    else if (hasEnded && service.leftPort && (await isFree(port))) service = null;
    else if (hasEnded) break;
    else if (service) await pause(PAUSE_MS);
    else if (!isWanted()) return;
    else service = start(program, port, env);
  }
  process.stderr.write(service.lastWords);
}
