import {
  appendFileSync,
  closeSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  truncateSync,
} from 'node:fs';
import { join } from 'node:path';

/** A record written anew, or without its third part a record taken away. */
type Change = [collection: string, id: string, record?: object];

/** Below this many outdated changes a log isn't worth writing anew. */
const FEW_CHANGES = 1000;

/**
 * Everything the service remembers: collections of small records, held in memory and kept in one log. A change
 * only adds a line, so its cost doesn't grow with what is stored. A line is a whole transaction: after a kill at
 * any moment each of them is there or isn't.
 */
export class Store {
  private readonly collections = new Map<string, Collection<object>>();
  private log: number | null = null;
  private transaction: { changes: Change[]; undo: (() => void)[] } | null = null;

  constructor(readonly folder: string) {}

  /** Declares a collection; only before `open`. */
  collection<T extends object, Index extends string = never>(
    name: string,
    indexes: Record<Index, (record: T) => string | null> = {} as never,
  ): Collection<T, Index> {
    const collection = new Collection<T, Index>((id, record) => this.write(name, id, record), indexes);
    if (this.collections.has(name)) throw new Error(`two collections are named ${name}`);
    this.collections.set(name, collection as never);
    return collection;
  }

  get isOpen(): boolean {
    return this.log !== null;
  }

  open(): void {
    mkdirSync(this.folder, { recursive: true, mode: 0o700 });
    const path = join(this.folder, 'records.log');
    const changes = existsSync(path) ? this.read(path) : 0;
    const records = [...this.collections.values()].reduce((sum, { size }) => sum + size, 0);
    if (changes > 2 * records + FEW_CHANGES) this.writeAnew(path);
    this.log = openSync(path, 'a');
  }

  close(): void {
    if (this.log !== null) closeSync(this.log);
    this.log = null;
  }

  /** All changes that `work` makes, or none if it throws. */
  atomically<T>(work: () => T extends Promise<unknown> ? never : T): T {
    if (this.transaction) return work();
    const transaction = { changes: [], undo: [] };
    this.transaction = transaction;
    try {
      const result = work();
      this.append(transaction.changes);
      return result;
    } catch (error) {
      for (const undo of (transaction.undo as (() => void)[]).reverse()) undo();
      throw error;
    } finally {
      this.transaction = null;
    }
  }

  private write(name: string, id: string, record: object | undefined): void {
    const collection = this.collections.get(name)!;
    const former = collection.get(id);
    this.atomically(() => {
      this.transaction?.changes.push(record ? [name, id, record] : [name, id]);
      this.transaction?.undo.push(() => collection.take(id, former));
      collection.take(id, record);
    });
  }

  private append(changes: Change[]): void {
    if (changes.length === 0) return;
    if (this.log === null) throw new Error('the store is closed');
    try {
      appendFileSync(this.log, `${JSON.stringify(changes)}\n`);
    } catch (error) {
      // Nothing may follow half a line: the next start cuts it off.
      this.close();
      throw error;
    }
  }

  /** Gives how many changes the log holds. */
  private read(path: string): number {
    const bytes = readFileSync(path);
    // A kill can leave part of a last line, whose request was never answered.
    const whole = bytes.lastIndexOf(10) + 1;
    if (whole < bytes.length) truncateSync(path, whole);
    let changes = 0;
    for (const line of bytes.toString('utf8', 0, whole).split('\n')) {
      if (line === '') continue;
      for (const [name, id, record] of JSON.parse(line) as Change[]) {
        this.collections.get(name)?.take(id, record);
        changes++;
      }
    }
    return changes;
  }

  private writeAnew(path: string): void {
    const temporary = `${path}.tmp`;
    const file = openSync(temporary, 'w');
    for (const [name, collection] of this.collections) {
      for (const [id, record] of collection.entries()) {
        appendFileSync(file, `${JSON.stringify([[name, id, record]])}\n`);
      }
    }
    fsyncSync(file);
    closeSync(file);
    renameSync(temporary, path);
  }
}

/** Records by their id, and by what its indexes derive from them. A record is replaced, never changed. */
export class Collection<T extends object, Index extends string = never> {
  private readonly records = new Map<string, T>();
  private readonly found: Record<Index, Map<string, Map<string, T>>>;

  constructor(
    private readonly write: (id: string, record: T | undefined) => void,
    private readonly indexes: Record<Index, (record: T) => string | null>,
  ) {
    this.found = Object.fromEntries(Object.keys(indexes).map((index) => [index, new Map()])) as never;
  }

  get size(): number {
    return this.records.size;
  }

  get(id: string): Readonly<T> | undefined {
    return this.records.get(id);
  }

  put(id: string, record: T): void {
    this.write(id, record);
  }

  delete(id: string): void {
    if (this.records.has(id)) this.write(id, undefined);
  }

  entries(): IterableIterator<[string, Readonly<T>]> {
    return this.records.entries();
  }

  /** The records whose index has this value, in the order in which they came to have it. */
  where(index: Index, value: string): readonly Readonly<T>[] {
    return [...(this.found[index].get(value)?.values() ?? [])];
  }

  first(index: Index, value: string): Readonly<T> | undefined {
    return this.found[index].get(value)?.values().next().value;
  }

  /** For the store alone: changes the memory, not the log. */
  take(id: string, record: T | undefined): void {
    const former = this.records.get(id);
    if (record) this.records.set(id, record);
    else this.records.delete(id);
    for (const index of Object.keys(this.indexes) as Index[]) {
      const before = former ? this.indexes[index](former) : null;
      const after = record ? this.indexes[index](record) : null;
      const entries = this.found[index];
      if (before !== null && before !== after) {
        entries.get(before)?.delete(id);
        if (entries.get(before)?.size === 0) entries.delete(before);
      }
      if (after !== null) {
        if (!entries.has(after)) entries.set(after, new Map());
        entries.get(after)?.set(id, record!);
      }
    }
  }
}
