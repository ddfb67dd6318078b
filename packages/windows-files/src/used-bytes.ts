import { type FSWatcher, lstatSync, readdirSync, type Stats, statSync, watch } from 'node:fs';
import { join } from 'node:path';

/** What a file takes of its disk: a sparse one less than its length. A tiny one may need no block of its own. */
export const bytesOnDisk = ({ size, blocks }: Stats): number =>
  size < 1024 ? size : Math.min(size, blocks * 512);

/** A count will do for so many times as long as it took: whoever asks stands still meanwhile. */
const REST = 20;

/** Another folder may come to lie at the same path. */
const identityOf = ({ ino, birthtimeMs }: Stats): string => `${ino}:${birthtimeMs}`;

function lookAt(path: string): Stats | null {
  try {
    return lstatSync(path);
  } catch {
    return null;
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/**
 * Keeps count of the bytes below a folder, as a volume does. The folder is walked once; from then on only what the
 * system reports as changed is looked at again.
 */
class UsedBytes {
  private readonly folders = new Map<string, UsedBytes>();
  private readonly changed: Set<string>;
  private watcher: FSWatcher | null = null;
  private sum = 0;
  private restsUntil = 0;
  /** What each entry has put into the sum. */
  private readonly counted = new Map<string, number>();

  constructor(
    private readonly folder: string,
    readonly identity: string,
    private readonly onChange: () => void = () => undefined,
  ) {
    try {
      // On Windows a watch would hold the folder, which could then not be removed: there it is walked each time.
      if (process.platform !== 'win32') {
        this.watcher = watch(folder, { persistent: false }, (_event, name) => this.note(name ?? ''));
        this.watcher.on('error', () => this.stopWatching());
      }
    } catch {
      // The system has no watch left: this folder is listed at each question.
    }
    this.changed = new Set(namesIn(folder));
  }

  /** The total as it was lately. */
  recentTotal(): number {
    const begun = performance.now();
    if (begun < this.restsUntil) return this.sum;
    const total = this.total();
    const ended = performance.now();
    this.restsUntil = ended + REST * (ended - begun);
    return total;
  }

  total(): number {
    const names = new Set(this.changed);
    this.changed.clear();
    if (!this.watcher) {
      for (const name of [...this.counted.keys(), ...namesIn(this.folder)]) names.add(name);
      this.onChange();
    }
    for (const name of names) {
      const bytes = this.measure(name);
      this.sum += bytes - (this.counted.get(name) ?? 0);
      if (bytes === 0) this.counted.delete(name);
      else this.counted.set(name, bytes);
    }
    return this.sum;
  }

  close(): void {
    this.watcher?.close();
    for (const inner of this.folders.values()) inner.close();
  }

  private measure(name: string): number {
    const path = join(this.folder, name);
    const stats = lookAt(path);
    const known = this.folders.get(name);
    if (stats && known?.identity === identityOf(stats)) return known.total();
    known?.close();
    this.folders.delete(name);
    if (!stats?.isDirectory()) return stats ? bytesOnDisk(stats) : 0;
    const inner = new UsedBytes(path, identityOf(stats), () => this.note(name));
    this.folders.set(name, inner);
    return inner.total();
  }

  private note(name: string): void {
    if (name !== '') this.changed.add(name);
    this.onChange();
  }

  private stopWatching(): void {
    this.watcher = null;
    this.onChange();
  }
}

const counts = new Map<string, UsedBytes>();

/** Of the folder behind a drive letter, now or a little while ago. Fails when no folder is there. */
export function usedBytesOf(letter: string, folder: string): number {
  const stats = statSync(folder);
  if (!stats.isDirectory()) throw Object.assign(new Error('ENOTDIR: no folder'), { code: 'ENOTDIR' });
  const identity = `${folder}:${identityOf(stats)}`;
  let count = counts.get(letter);
  if (count?.identity !== identity) {
    count?.close();
    count = new UsedBytes(folder, identity);
    counts.set(letter, count);
  }
  return count.recentTotal();
}
