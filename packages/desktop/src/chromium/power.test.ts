/*
 * Checks on Linux that a child's output lines become suspend and resume calls, and that `stop`
 * ends the monitor too. A fake `gdbus`, first on the PATH of the spawned shell, prints the lines;
 * the PATH and the folder are put back afterwards.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createPower } from './power';

let folder: string;
let pathBefore: string | undefined;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'power-'));
  pathBefore = process.env.PATH;
});
afterEach(() => {
  process.env.PATH = pathBefore;
  rmSync(folder, { recursive: true });
});

it.skipIf(process.platform !== 'linux')(
  'hears the system tell of sleep, and leaves no monitor behind',
  async () => {
    const line = '/org/freedesktop/login1: org.freedesktop.login1.Manager.PrepareForSleep (%s,)';
    // `printf` uses its format again for the second argument, so two lines come out, `(true,)` and
    // `(false,)`. `exec` keeps the process number, so `pid` names the running `sleep`.
    writeFileSync(
      join(folder, 'gdbus'),
      `#!/bin/sh\necho $$ > ${folder}/pid\nprintf '${line}\\n' true false\nexec sleep 60\n`,
    );
    chmodSync(join(folder, 'gdbus'), 0o700);
    process.env.PATH = `${folder}:${pathBefore}`;
    const heard: string[] = [];
    const power = createPower({});
    power.onSuspend(() => heard.push('suspend'));
    power.onResume(() => heard.push('resume'));
    power.start();
    await vi.waitFor(() => expect(heard).toEqual(['suspend', 'resume']), 5000);

    const pid = readFileSync(join(folder, 'pid'), 'utf8').trim();
    // Otherwise a monitor that had already ended would pass the check after `stop`.
    expect(existsSync(`/proc/${pid}`)).toBe(true);
    power.stop();
    await vi.waitFor(() => expect(existsSync(`/proc/${pid}`)).toBe(false), 5000);
  },
);
