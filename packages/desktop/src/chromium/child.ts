/*
 * Starts a script as a forked Node process and wraps it in a handle. Messages and the exit code
 * reach listeners through two signals, while post and kill act on the process directly. The exit
 * code is raised at most once, whichever of the process's events brings it.
 */
import { fork } from 'node:child_process';
import { constants } from 'node:os';
import { log } from '@corvel/log';
import { toNative } from '@corvel/windows-files';
import type { ChildHandle, ChildOptions } from '..';
import { Signal } from '../signal';

export function startChild(options: ChildOptions): ChildHandle {
  const messages = new Signal<unknown>();
  const exits = new Signal<number>();
  const child = fork(toNative(options.script), [], {
    env: { ...options.env },
    execArgv: [`--title=${options.serviceName}`],
    // Structured, so that bytes and 64-bit integers arrive as such.
    serialization: 'advanced',
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  });
  let ended = false;
  const end = (code: number) => {
    if (ended) return;
    ended = true;
    exits.raise(code);
  };
  child.on('message', (message) => messages.raise(message));
  // A signal leaves the code null: SIGKILL, number 9, gives 128 + 9 = 137, so a killed child never
  // reports 0.
  child.on('exit', (code, signal) => end(code ?? 128 + constants.signals[signal as NodeJS.Signals]));
  child.on('error', (error) => {
    log.error(`[desktop] ${options.serviceName} failed`, error);
    // A process that never started has no exit of its own.
    if (child.pid === undefined) end(1);
  });
  return {
    post: (message) => {
      if (child.connected) child.send(message as object, () => undefined);
    },
    onMessage: (listener) => messages.on(listener),
    onExit: (listener) => exits.on(listener),
    kill: () => void child.kill('SIGKILL'),
  };
}
