import { linkSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { flushFolderSync, onceFreeSync } from '@corvel/windows-files';

/** Older revisions stay for a while, for whoever is still reading or building on one. */
const KEPT = 16;

const isMissing = (error: unknown) => (error as NodeJS.ErrnoException).code === 'ENOENT';
const isTaken = (error: unknown) => (error as NodeJS.ErrnoException).code === 'EEXIST';

/** Windows keeps a file while a scanner reads it, say: then a later change clears it away. */
function discard(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // It counts no more.
  }
}

/**
 * One value that several processes change, in files. Each change is a new file with the next number, and the
 * highest number counts. A number can be taken only once, so of two changes made at the same time one is made
 * again on top of the other; a process killed midway has changed nothing.
 */
export class Revisions<State> {
  private known: { number: number; text: string; state: State } | null = null;

  constructor(
    private readonly folder: string,
    private readonly first: () => State,
    /** What outlasts a power cut as soon as it is changed. The rest may be some seconds older. */
    private readonly lasting: (state: State) => unknown = (state) => state,
  ) {}

  /** The value as it stands now. It is shared: change it through `change` alone. */
  read(): State {
    return this.latest().state;
  }

  /** Applies `work` to the value and keeps what it did. `work` may run again on a newer value. */
  change<Result>(work: (state: State) => Result): Result {
    for (;;) {
      const { number, text } = this.latest();
      const state = JSON.parse(text) as State;
      const lastingText = () => JSON.stringify(this.lasting(state));
      const before = lastingText();
      const result = work(state);
      const next = JSON.stringify(state);
      if (next === text) return result;
      if (!this.write(number + 1, next)) continue;
      if (lastingText() !== before) flushFolderSync(this.folder);
      return result;
    }
  }

  private latest(): { number: number; text: string; state: State } {
    for (;;) {
      const number = this.newest();
      if (this.known?.number === number) return this.known;
      if (number === 0) {
        this.write(1, JSON.stringify(this.first()));
        continue;
      }
      try {
        const text = onceFreeSync(() => readFileSync(this.fileOf(number), 'utf8'));
        this.known = { number, text, state: JSON.parse(text) as State };
        return this.known;
      } catch (error) {
        // Replaced and cleared away since its name was read.
        if (!isMissing(error)) throw error;
      }
    }
  }

  private write(number: number, text: string): boolean {
    const draft = join(this.folder, `${number}.${process.pid}.draft`);
    writeFileSync(draft, text, { flush: true, mode: 0o600 });
    try {
      linkSync(draft, this.fileOf(number));
    } catch (error) {
      if (isTaken(error) || isMissing(error)) return false;
      throw error;
    } finally {
      discard(draft);
    }
    const newest = this.newest();
    // Far behind: the number was free again only because the others are long past it.
    if (newest - number >= KEPT / 2) return false;
    for (const name of readdirSync(this.folder)) {
      if (Number.parseInt(name, 10) <= newest - KEPT) discard(join(this.folder, name));
    }
    return true;
  }

  /** The highest number, 0 before the first value. */
  private newest(): number {
    try {
      let newest = 0;
      for (const name of readdirSync(this.folder)) {
        if (name.endsWith('.json')) newest = Math.max(newest, Number.parseInt(name, 10));
      }
      return newest;
    } catch (error) {
      if (!isMissing(error)) throw error;
      mkdirSync(this.folder, { recursive: true, mode: 0o700 });
      return 0;
    }
  }

  private fileOf(number: number): string {
    return join(this.folder, `${number}.json`);
  }
}
