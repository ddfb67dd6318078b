/*
 * Tests how `spawnInstaller` starts a verified installer through a script host, with a program of
 * the tests in the host's place. The "installer" is a small text file whose content steers that
 * program, such as "decline" for a refusal. `verified` prepares a folder, and its `launch` turns
 * the outcome into one value; the logs beside the installer tell the rest.
 */
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { toWindows } from '@corvel/windows-files';
import { afterAll, expect, it } from 'vitest';
import { spawnInstaller } from '../../src/main/update/update-installer';

const SCRIPT_HOST = join(import.meta.dirname, '..', 'client', 'programs', 'powershell.exe');
const base = mkdtempSync(join(tmpdir(), 'corvel-launch-'));
afterAll(() => rmSync(base, { recursive: true }));

/** An installer as it was verified, in a folder of that name. */
function verified(folder: string, content = 'check') {
  const path = join(base, folder, 'setup.exe');
  // Fails if the folder exists, so each test needs a name of its own.
  mkdirSync(dirname(path));
  writeFileSync(path, content);
  // Taken from the original content. A file altered afterwards no longer matches it.
  const sha512 = createHash('sha512').update(content).digest('hex');
  const beside = (name: string) => join(dirname(path), name);
  return {
    path,
    beside,
    output: () => readFileSync(beside('installer-launch.ps.log'), 'utf8'),
    launch: (program = SCRIPT_HOST) =>
      new Promise((tell) => {
        // Swaps just the program. Arguments and options stay as `spawnInstaller` made them, so the
        // real command line is tested.
        const start = ((_name: string, args: string[], options: object) =>
          spawn(program, args, options)) as typeof spawn;
        // `failed` passes on its value: an exit code, or null when there is none.
        const hooks = { launched: () => tell('launched'), failed: tell };
        if (!spawnInstaller({ path: toWindows(path), sha512 }, hooks, start)) tell('not started');
      }),
  };
}

// PowerShell takes the curly quotes ‘ ’ ‚ ‛ for single quotes too. Unless they are doubled as
// well, such a name would end a quoted path early, and the rest would run as commands.
it.each(['plain', '李明 的文件', "O'Brien", 'a’; calc; ‘b', 'x‚y‛z'])(
  'starts the installer in a folder named %s',
  async (folder) => {
    const installer = verified(folder);
    expect([await installer.launch(), installer.output()]).toEqual([
      'launched',
      `[installer] ${installer.path}\n`,
    ]);
    // Windows PowerShell reads a script without a byte order mark in the system's code page. The
    // mark is therefore expected as soon as the path holds a character outside printable ASCII.
    const script = readFileSync(installer.beside('elevate-install.ps1'), 'utf8');
    expect([script.startsWith('\uFEFF'), script.endsWith('}\r\n')]).toEqual([
      /[^ -~]/.test(installer.path),
      true,
    ]);
  },
);

it('passes the steps as a command when the script can’t be written', async () => {
  const installer = verified('没有脚本');
  // A folder in the script's place makes writing it fail.
  mkdirSync(installer.beside('elevate-install.ps1'));
  expect(await installer.launch()).toBe('launched');
  expect(readFileSync(installer.beside('installer-launch.log'), 'utf8')).toMatch(
    /rev=2026-08-11-r6\n.*\n.* write \.ps1 failed → fallback -Command: .*\n.* launch mode=command · .*\n.*exit code=0\n$/,
  );
});

it.each([
  ['altered', (path: string) => writeFileSync(path, 'check, and something else')],
  ['gone', (path: string) => rmSync(path)],
])('doesn’t start an installer that is %s', async (name, tamper) => {
  const installer = verified(name);
  tamper(installer.path);
  // Exit code 2 in both cases, and an empty log: the installer didn't run.
  expect([await installer.launch(), installer.output()]).toEqual([2, '']);
});

it('tells a refusal from a script host that is missing or can’t be asked', async () => {
  const installer = verified('refused', 'decline');
  const results = [
    await installer.launch(),
    await installer.launch(join(base, 'none')),
    await installer.launch(''),
  ];
  // The declined start ends with code 1. A missing program gives no exit code, and an empty
  // program name makes `spawn` throw at once.
  expect(results).toEqual([1, null, 'not started']);
});
