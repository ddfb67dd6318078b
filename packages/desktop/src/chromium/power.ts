import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { DesktopPower } from '..';
import { Signal } from '../signal';

/** Lines by which the system's own monitor tells of sleep and waking. */
const LOGIN_MONITOR = {
  command: 'gdbus',
  args: [
    'monitor',
    '--system',
    '--dest',
    'org.freedesktop.login1',
    '--object-path',
    '/org/freedesktop/login1',
  ],
  suspend: /PrepareForSleep \(true/,
  resume: /PrepareForSleep \(false/,
};

export interface PowerReport extends DesktopPower {
  start(): void;
  stop(): void;
}

/** The system's report comes line by line from a small program; `CVL_POWER_PROGRAM` names another one. */
export function createPower(env: NodeJS.ProcessEnv): PowerReport {
  const suspend = new Signal();
  const resume = new Signal();
  const source = env.CVL_POWER_PROGRAM
    ? { command: env.CVL_POWER_PROGRAM, args: [], suspend: /^suspend$/, resume: /^resume$/ }
    : LOGIN_MONITOR;
  let stop: () => void = () => undefined;
  return {
    onSuspend: (listener) => suspend.on(listener),
    onResume: (listener) => resume.on(listener),
    start: () => {
      const child = spawn(source.command, source.args, { stdio: ['ignore', 'pipe', 'ignore'] });
      child.on('error', () => undefined);
      createInterface({ input: child.stdout }).on('line', (line) => {
        if (source.suspend.test(line)) suspend.raise();
        else if (source.resume.test(line)) resume.raise();
      });
      stop = () => void child.kill();
    },
    stop: () => stop(),
  };
}
