/*
 * Runs real child processes through startChild, each from a script that start writes to a
 * temporary folder made anew for each test. The exit promise is registered as soon as the child is
 * started, so that no test misses its end.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { toWindows } from '@corvel/windows-files';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { startChild } from './child';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'child-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

function start(script: string) {
  writeFileSync(join(folder, 'child.cjs'), script);
  const child = startChild({
    script: toWindows(join(folder, 'child.cjs')),
    serviceName: 'cvl-test',
    env: { GREETING: 'hello' },
  });
  const exit = new Promise<number>((done) => child.onExit(done));
  return { child, exit };
}

it('exchanges bytes and 64-bit integers, and gives the child its own environment only', async () => {
  // VITEST is set by the test runner in its own environment, so undefined here shows that nothing
  // was inherited. The child exits only in the callback of send, after its answer has gone out.
  const { child, exit } = start(`process.on('message', (message) => {
    process.send({ ...message, seen: [process.env.GREETING, process.env.VITEST, process.title] }, () => process.exit(0));
  })`);
  const answer = new Promise((done) => child.onMessage(done));
  child.post({ data: new Uint8Array([0, 255]), size: 2n ** 40n, none: null });
  expect(await answer).toEqual({
    data: new Uint8Array([0, 255]),
    size: 2n ** 40n,
    none: null,
    // On Windows the title is the terminal's.
    seen: ['hello', undefined, process.platform === 'win32' ? expect.any(String) : 'cvl-test'],
  });
  expect(await exit).toBe(0);
  // Nobody is there any more, which is no failure.
  child.post('late');
});

it('tells a failed and a killed child from one that ended well', async () => {
  expect(await start('process.exit(3)').exit).toBe(3);
  // The interval would keep this child alive for good, so only the kill can end it.
  const { child, exit } = start('setInterval(() => {}, 1000)');
  child.kill();
  expect(await exit).toBeGreaterThan(0);
});
