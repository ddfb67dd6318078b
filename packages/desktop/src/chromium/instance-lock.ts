import { createHash } from 'node:crypto';
import { chmodSync, mkdirSync, openSync, readdirSync, rmSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { log } from '@corvel/log';

/** Whoever starts a second client is told why it doesn't show. */
const PATIENCE_MS = 3000;

/**
 * One running client for each user-data folder. The holder listens on a local socket that the system closes
 * with the process, however it ends. On Windows that is a named pipe. Elsewhere a killed holder leaves the
 * socket's file behind; the next holder takes the next number, so that nobody ever removes a living one.
 */
export class InstanceLock {
  private server: Server | null = null;
  /** Second starts that wait for our end; null while we still take them in. */
  private waiting: Socket[] | null = null;
  private onHeld: (commandLine: readonly string[]) => void = () => undefined;

  constructor(private readonly onSecond: (commandLine: readonly string[]) => void) {}

  /** Gives false, after telling the holder of our command line, when another process holds it. */
  async take(folder: string, commandLine: readonly string[]): Promise<boolean> {
    if (process.platform === 'win32') {
      const name = createHash('sha256').update(folder.toLowerCase()).digest('hex').slice(0, 32);
      const pipe = `\\\\.\\pipe\\corvel-${name}`;
      while (!(await this.listen(pipe))) {
        if (await this.tellHolder(pipe, commandLine)) return false;
      }
      return true;
    }
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    // Also one that was there before.
    chmodSync(folder, 0o700);
    const short = shortPath(folder);
    for (;;) {
      const last = lockNumbers(folder).at(-1) ?? 0;
      if (last > 0 && (await this.tellHolder(lockFile(short, last), commandLine))) return false;
      if (!(await this.listen(lockFile(short, last + 1)))) continue;
      for (const number of lockNumbers(folder)) if (number <= last) removeOld(lockFile(folder, number));
      return true;
    }
  }

  private listen(path: string): Promise<boolean> {
    return new Promise((done, failed) => {
      const server = createServer((socket) => {
        let text = '';
        socket.setEncoding('utf8');
        socket.on('data', (chunk) => {
          text += chunk;
          if (!text.endsWith('\n')) return;
          const commandLine = JSON.parse(text) as string[];
          if (this.waiting) {
            this.waiting.push(socket);
            this.onHeld(commandLine);
            return;
          }
          socket.end('\n');
          this.onSecond(commandLine);
        });
        socket.on('error', () => undefined);
      });
      server.once('error', (error: NodeJS.ErrnoException) => {
        if (error.code === 'EADDRINUSE') done(false);
        else failed(error);
      });
      server.listen(path, () => {
        // The lock alone keeps no process alive.
        server.unref();
        this.server = server;
        done(true);
      });
    });
  }

  private async tellHolder(path: string, commandLine: readonly string[]): Promise<boolean> {
    if (await tell(path, commandLine)) return true;
    // A holder that is just starting has its socket's file a moment before it listens.
    await pause(50);
    return tell(path, commandLine);
  }

  /** Whether second starts wait for our end. */
  get isEnding(): boolean {
    return this.waiting !== null;
  }

  /** From now on a second start waits for our end, and then takes the lock itself. */
  holdSecondStarts(onStart?: (commandLine: readonly string[]) => void): void {
    this.waiting ??= [];
    if (onStart) this.onHeld = onStart;
  }

  release(): void {
    this.server?.close();
    for (const socket of this.waiting ?? []) socket.destroy();
  }
}

function tell(path: string, commandLine: readonly string[]): Promise<boolean> {
  return new Promise((done) => {
    const socket = connect(path, () => socket.write(`${JSON.stringify(commandLine)}\n`));
    const patience = setTimeout(
      () => log.info('[desktop] the client that ran before is still quitting: this one starts after it'),
      PATIENCE_MS,
    );
    socket.once('close', () => clearTimeout(patience));
    socket.once('data', () => {
      done(true);
      socket.destroy();
    });
    socket.once('error', () => done(false));
    socket.once('close', () => done(false));
  });
}

function removeOld(file: string): void {
  try {
    rmSync(file);
  } catch {
    // It may stay: only the highest number counts.
  }
}

function lockNumbers(folder: string): number[] {
  return readdirSync(folder)
    .flatMap((name) => /^lock\.(\d+)$/.exec(name)?.[1] ?? [])
    .map(Number)
    .sort((a, b) => a - b);
}

function lockFile(folder: string, number: number): string {
  return join(folder, `lock.${number}`);
}

/** A socket's path may have about 100 characters only; on Linux an open handle makes any folder's short. */
function shortPath(folder: string): string {
  return process.platform === 'linux' ? `/proc/self/fd/${openSync(folder, 'r')}` : folder;
}
