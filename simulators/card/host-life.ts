import { existsSync, readFileSync } from 'node:fs';
import { uptime } from 'node:os';

/** A process by its number, and when it began: after a power cut the numbers are given anew. */
export interface HostLife {
  pid: number;
  /** An earlier version didn't say. */
  began?: number;
}

/** Times of one process differ by less than this, since a clock can be set: 1 s on Linux, elsewhere 100. */
const SAME = 100;

/** On Linux of the process, in hundredths of a second after the machine's start; elsewhere of the machine. */
function beginningOf(pid: number): number | null {
  try {
    if (!existsSync('/proc/self/stat')) {
      process.kill(pid, 0);
      return Math.round(Date.now() / 1000 - uptime());
    }
    // Its name, in brackets, may hold anything.
    const [state = '', ...fields] = readFileSync(`/proc/${pid}/stat`, 'latin1')
      .split(') ')
      .at(-1)!
      .split(' ');
    // A process that was killed keeps its number until somebody collects it.
    return 'ZX'.includes(state) ? null : Number(fields[18]);
  } catch {
    return null;
  }
}

/** Null when there is no such process. */
export function lifeOf(pid: number): Required<HostLife> | null {
  const began = beginningOf(pid);
  return began === null ? null : { pid, began };
}

export const ownLife = () => lifeOf(process.pid)!;

/** Whether that process still runs, and is another than this one. */
export function isAnotherHost({ pid, began }: HostLife): boolean {
  const now = pid === process.pid ? null : lifeOf(pid);
  return now !== null && (began === undefined || Math.abs(now.began - began) < SAME);
}
