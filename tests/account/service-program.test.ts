/*
 * Runs `runService` in separate Node processes and judges it by what they print and by how the
 * service answers over HTTP. `startedOn` starts such a process, records it for `afterEach` to
 * kill, and gathers its output in an object that the tests poll. The tests that use the default
 * program build first, since it lies in `dist`.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { afterEach, expect, it, onTestFinished } from 'vitest';
// @ts-expect-error Plain scripts, without types.
import { build } from '../../scripts/build.mjs';
// @ts-expect-error
import { root } from '../../scripts/setup.mjs';
import { freePort } from '../client/free-port';
import { newRunFolder } from '../client/run-folders';

const starts: ChildProcess[] = [];
afterEach(() => {
  // `splice(0)` empties the list as it hands the processes over, so a later test's cleanup does
  // not meet them again.
  for (const start of starts.splice(0)) start.kill('SIGKILL');
});

/** What the terminal of one more `npm start` shows of the service. */
function startedOn(
  port: number,
  folder: string,
  program = 'dist/main/server.js',
): { text: string; process: ChildProcess } {
  // Both values are pasted into source text, so `Number.NaN` arrives as the literal `NaN`.
  const script = `import { runService } from './scripts/service.mjs';
    runService('${program}', ${port}, process.env);`;
  const env = { ...process.env, CVL_SERVER_FOLDER: folder };
  const child = spawn(process.execPath, ['--input-type=module', '-e', script], { cwd: root, env });
  starts.push(child);
  // Returned before anything is printed and then changed in place: read `text` anew at each poll,
  // since a copied string would stay as it was.
  const terminal = { text: '', process: child };
  for (const output of [child.stdout, child.stderr]) {
    output.on('data', (words) => {
      terminal.text += words;
    });
  }
  return terminal;
}

it('serves every start of the client until the last of them has ended', async () => {
  await build();
  const port = await freePort();
  const folder = newRunFolder();
  const sendSms = (phone: string) =>
    fetch(`http://127.0.0.1:${port}/v1/account/send-sms`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ phone, purpose: 'register' }),
    }).then(({ status }) => status);

  const first = startedOn(port, folder);
  // Waiting for output here settles which start came first before the second begins.
  await expect.poll(() => first.text).toContain('[service]');
  const second = startedOn(port, folder);
  await expect.poll(() => second.text).toContain('[service]');
  expect(await sendSms('13800000001')).toBe(200);
  // One request, yet its code has to show in both terminals. The `m` flag lets the pattern match a
  // single line amid other output.
  for (const terminal of [first, second]) {
    await expect.poll(() => terminal.text).toMatch(/^\[sms\] .*13800000001.*\b\d{6}$/m);
  }
  // SIGKILL leaves the first start no chance to hand anything over, and the service must still
  // answer for the second.
  first.process.kill('SIGKILL');
  expect(await sendSms('13800000002')).toBe(200);
  await expect.poll(() => second.text).toContain('13800000002');
  second.process.kill('SIGKILL');
  // A request that still succeeds gives 200 and the poll goes on; only a rejected one becomes
  // 'gone'.
  await expect.poll(() => sendSms('13800000003').catch(() => 'gone')).toBe('gone');
});

it('waits for a service that takes its time to start', async () => {
  const slow = join(newRunFolder(), 'slow.mjs');
  // Listens only after 11 seconds and exits by itself after 40. The answer is written but never
  // ended, so its body stays open.
  writeFileSync(
    slow,
    `import { createServer } from 'node:http';
    const greet = (_request, answer) => answer.writeHead(200, { 'x-service': 'corvel' }).write('hello');
    setTimeout(() => createServer(greet).listen(process.env.CVL_SERVER_PORT, '127.0.0.1'), 11_000);
    setTimeout(() => process.exit(), 40_000);`,
  );
  const terminal = startedOn(await freePort(), '', slow);
  // An exact match: nothing else may be printed during the wait.
  await expect.poll(() => terminal.text).toBe('hello');
});

it('says why it does not start', async () => {
  await build();
  const folder = newRunFolder();
  const damaged = join(folder, 'damaged');
  mkdirSync(damaged);
  // The record breaks off inside an object, so the line cannot be parsed as JSON.
  writeFileSync(join(damaged, 'records.log'), '[["accounts","1",{\n');
  const file = join(folder, 'file');
  writeFileSync(file, '');
  const port = await freePort();
  // Whoever wants no such answer may reset the connection.
  const other = createServer((socket) => socket.on('error', () => undefined).end('not HTTP'));
  other.listen(port, '127.0.0.1');
  onTestFinished(() => void other.close());

  // All four start at once, each with one obstacle: a port taken by a server that speaks no HTTP,
  // a damaged log, a file where a folder belongs, and a port that is no number.
  const words = [
    [startedOn(port, folder), `CVL_SERVER_FOLDER=${folder} npm start`],
    [startedOn(await freePort(), damaged), `data in ${damaged} is damaged`],
    [startedOn(await freePort(), file), 'Name another one in CVL_SERVER_FOLDER'],
    [startedOn(Number.NaN, folder), 'CVL_SERVER_PORT is no port'],
  ] as const;
  for (const [terminal, expected] of words) {
    await expect.poll(() => terminal.text).toContain(expected);
  }
  // Starts that fail may leave nothing behind: these two entries are the test's own.
  expect(readdirSync(folder).sort()).toEqual(['damaged', 'file']);
});

it('leaves a folder to the service that has it, whatever the port', async () => {
  await build();
  const folder = newRunFolder();
  const first = startedOn(await freePort(), folder);
  await expect.poll(() => first.text).toContain('[service]');
  const port = await freePort();
  const second = startedOn(port, folder);
  const status = () => fetch(`http://127.0.0.1:${port}/v1/recovery-key`).then(({ status }) => status);
  // The second service already answers on its own port, but with 503 while the first has the
  // folder. Refused connections count as 'starting', so the poll outlasts them.
  await expect.poll(() => status().catch(() => 'starting')).toBe(503);
  // Nothing restarts the second one: it has to take the folder over by itself once the first is
  // gone.
  first.process.kill('SIGKILL');
  await expect.poll(() => second.text).toContain('its SMS codes appear here');
});
