import { type ChildProcess, spawn } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

export interface ProgramEnd {
  /** Null when it could not be started or was killed. */
  code: number | null;
  output: string;
  errors: string;
}

export interface ProgramOptions {
  input?: string;
  env?: NodeJS.ProcessEnv;
  cwd?: string;
  /** On Windows no window of the program shows, unless this is false. */
  windowsHide?: boolean;
  /** On Windows the arguments form the command line as they stand. */
  windowsVerbatimArguments?: boolean;
  onStart?: (pid: number) => void;
  /** Raised, it ends the program. */
  signal?: AbortSignal;
}

/** Runs a program to its end. */
export function runProgram(
  command: string,
  args: readonly string[],
  { input = '', onStart, ...options }: ProgramOptions = {},
): Promise<ProgramEnd> {
  return new Promise((done) => {
    let child: ChildProcess;
    try {
      child = spawn(command, args, { stdio: ['pipe', 'pipe', 'pipe'], windowsHide: true, ...options });
    } catch (error) {
      done({ code: null, output: '', errors: String(error) });
      return;
    }
    if (child.pid !== undefined) onStart?.(child.pid);
    let output = '';
    let errors = '';
    child.stdout?.setEncoding('utf8').on('data', (text) => {
      output += text;
    });
    child.stderr?.setEncoding('utf8').on('data', (text) => {
      errors += text;
    });
    // A program that doesn't read its input may close it first.
    child.stdin?.on('error', () => undefined);
    child.stdin?.end(input);
    child.once('error', (error) => done({ code: null, output, errors: error.message }));
    child.once('close', (code) => done({ code, output, errors }));
  });
}

/** Where this computer has a program; null when it has none of that name. */
export function findProgram(name: string, env: NodeJS.ProcessEnv): string | null {
  for (const folder of (env.PATH ?? '').split(delimiter)) {
    const path = join(folder, name);
    try {
      accessSync(path, constants.X_OK);
      return path;
    } catch {
      // Not here.
    }
  }
  return null;
}
