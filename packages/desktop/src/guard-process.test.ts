/*
 * Runs the guard's source in a fresh Node process, with SIGUSR1 raised either after it or before
 * it, and reads from the output that neither an inspector address nor the TLS override is left.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';

const guard = readFileSync(new URL('guard-process.ts', import.meta.url), 'utf8');
const signal = `process.kill(process.pid, 'SIGUSR1'); await new Promise((done) => setTimeout(done, 300));`;
/**
 * Repeats the signal until the port is really open, so that the guard has something to close.
 */
const opened = `while (!inspector.url()) { ${signal} }`;

it.skipIf(process.platform === 'win32').each([
  ['after its first line', `${guard}${signal}`],
  ['before its first line', `${opened}${guard}`],
])('has no debug port after a signal %s, and believes no false server', (_when, program) => {
  const script = `import inspector from 'node:inspector'; ${program}
    console.log(inspector.url(), process.env.NODE_TLS_REJECT_UNAUTHORIZED)`;
  const output = execFileSync(process.execPath, ['--input-type=module', '--debug-port=0'], {
    input: script,
    env: { NODE_TLS_REJECT_UNAUTHORIZED: '0' },
    stdio: 'pipe',
  });
  expect(output.toString()).toBe('undefined undefined\n');
});
