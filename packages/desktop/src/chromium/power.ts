/*
 * Spawns a helper program and turns matching lines of its output into suspend and resume signals.
 * The environment or the platform picks the program, along with the patterns that its lines are
 * tested against. Both signals exist before `start`, so listeners can be added first and miss
 * nothing.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { windowsTool } from '@corvel/windows-files';
import type { DesktopPower } from '..';
import { Signal } from '../signal';

/** A program that tells of sleep and waking in lines of its own, until its input ends. */
interface PowerProgram {
  command: string;
  args: readonly string[];
  suspend: RegExp;
  resume: RegExp;
}

/**
 * `cat` holds the shell until its input ends; the EXIT trap then kills the monitor. The TERM trap
 * turns that signal into a normal exit, so that the EXIT trap runs for it as well.
 */
const LINUX: PowerProgram = {
  command: 'sh',
  args: [
    '-c',
    // Watched from inside, so that no monitor outlives a client that was killed.
    `gdbus monitor --system --dest org.freedesktop.login1 --object-path /org/freedesktop/login1 &
    trap 'kill $!' EXIT
    trap exit TERM
    cat >/dev/null`,
  ],
  suspend: /PrepareForSleep \(true/,
  resume: /PrepareForSleep \(false/,
};

/**
 * This loop doesn't read its input. It looks at least about every ten seconds whether this process
 * still runs, and ends by itself when it doesn't.
 */
const WINDOWS: PowerProgram = {
  command: windowsTool('powershell.exe'),
  args: [
    '-NoProfile',
    '-Command',
    `Register-CimIndicationEvent -ClassName Win32_PowerManagementEvent -SourceIdentifier power
    while (Get-Process -Id ${process.pid} -ErrorAction SilentlyContinue) {
      $event = Wait-Event -SourceIdentifier power -Timeout 10
      if ($event) {
        [Console]::WriteLine('type ' + $event.SourceEventArgs.NewEvent.EventType)
        Remove-Event -EventIdentifier $event.EventIdentifier
      }
    }`,
  ],
  suspend: /^type 4$/,
  resume: /^type 7$/,
};

function powerProgram(env: NodeJS.ProcessEnv): PowerProgram {
  const named = env.CVL_POWER_PROGRAM;
  if (named) return { command: named, args: [], suspend: /^suspend$/, resume: /^resume$/ };
  return process.platform === 'win32' ? WINDOWS : LINUX;
}

export interface PowerReport extends DesktopPower {
  start(): void;
  stop(): void;
}

export function createPower(env: NodeJS.ProcessEnv): PowerReport {
  const suspend = new Signal();
  const resume = new Signal();
  // Null until `start`, and `stop` does nothing then.
  let child: ChildProcess | null = null;
  return {
    onSuspend: (listener) => suspend.on(listener),
    onResume: (listener) => resume.on(listener),
    start: () => {
      const program = powerProgram(env);
      const reporter = spawn(program.command, program.args, {
        stdio: ['pipe', 'pipe', 'ignore'],
        windowsHide: true,
      });
      // A computer that doesn't tell of its sleep is used without it.
      reporter.on('error', () => undefined);
      reporter.stdin.on('error', () => undefined);
      createInterface({ input: reporter.stdout }).on('line', (line) => {
        // Other lines are passed over: a `gdbus` line with `PrepareForSleep (true,)` raises
        // suspend, one with `(false,)` resume.
        if (program.suspend.test(line)) suspend.raise();
        else if (program.resume.test(line)) resume.raise();
      });
      child = reporter;
    },
    stop: () => {
      // The end of the input comes with the signal because a shell runs its TERM trap only once
      // the command in front, here `cat`, has returned.
      child?.stdin?.end();
      child?.kill();
    },
  };
}
