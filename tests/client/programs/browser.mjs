#!/usr/bin/env node
// In place of the browser: starts the same one with a debug port for the test beside the client's own pipe. The
// client's first command waits until the test has attached itself, so that it misses nothing of the page.
import { spawn } from 'node:child_process';
import { Socket } from 'node:net';
import { createInterface } from 'node:readline';
import { callTest } from './line.mjs';

const CLIENT_COMMANDS = 3;
const CLIENT_ANSWERS = 4;

const browser = spawn(process.env.TEST_BROWSER, ['--remote-debugging-port=0', ...process.argv.slice(2)], {
  stdio: ['ignore', 'ignore', 'pipe', 'pipe', CLIENT_ANSWERS],
});
browser.on('exit', (code) => process.exit(code ?? 1));
browser.stdio[3].on('error', () => undefined);

const line = callTest('browser');
createInterface({ input: browser.stderr }).on('line', (text) => {
  const endpoint = /^DevTools listening on (ws:.*)$/.exec(text)?.[1];
  if (endpoint) line.say({ endpoint });
});
line.heard.once('line', () => new Socket({ fd: CLIENT_COMMANDS }).pipe(browser.stdio[3]));
