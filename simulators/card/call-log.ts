import { randomBytes } from 'node:crypto';
import { appendFileSync, mkdirSync, readFileSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';

/** One driver call. Times in milliseconds; without `end` while it is unanswered. */
export interface LoggedCall {
  fn: string;
  begin: number;
  end?: number;
}

/** The log starts a new file at this size and keeps the one before. */
const FILE_BYTES = 8 * 1024 * 1024;

const now = () => performance.timeOrigin + performance.now();

const fileIn = (folder: string) => join(folder, 'calls.log');
const earlierIn = (folder: string) => join(folder, 'calls.earlier.log');

function textOf(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}

/** Notes which driver functions are called, and when; never what with. */
export class CallLog {
  /** Tells this run's calls from those of other card hosts. */
  private readonly run = randomBytes(4).toString('hex');
  private calls = 0;
  private bytes: number;

  constructor(private readonly folder: string) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    this.bytes = statSync(fileIn(folder), { throwIfNoEntry: false })?.size ?? 0;
  }

  /** Gives what notes the end. */
  begin(fn: string): () => void {
    this.calls += 1;
    const id = `${this.run}.${this.calls}`;
    this.add(`${id} ${now()} ${fn}\n`);
    return () => this.add(`${id} ${now()}\n`);
  }

  private add(line: string): void {
    try {
      if (this.bytes > FILE_BYTES) {
        this.bytes = 0;
        renameSync(fileIn(this.folder), earlierIn(this.folder));
      }
      appendFileSync(fileIn(this.folder), line);
      this.bytes += line.length;
    } catch {
      // On Windows a scanner may hold the log, and no call may fail for that.
    }
  }
}

/** The calls in the order in which they began. */
export function readCalls(folder: string): LoggedCall[] {
  const calls = new Map<string, LoggedCall>();
  for (const line of (textOf(earlierIn(folder)) + textOf(fileIn(folder))).split('\n')) {
    const [id, time, fn] = line.split(' ');
    if (!id) continue;
    const begun = calls.get(id);
    if (fn) calls.set(id, { fn, begin: Number(time) });
    else if (begun) begun.end = Number(time);
  }
  return [...calls.values()];
}
