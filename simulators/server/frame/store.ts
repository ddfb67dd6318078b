import { closeSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { flushFolderSync, flushSync, onceFreeSync } from '@corvel/windows-files';
import { makeFolder } from './files';
import { type Line, MARK, type Place, RecordLog } from './record-log';

/** A record written anew, or without its third part a record taken away. */
type Change = [collection: string, id: string, record?: object];

/** A record in the memory, without the long texts: these are read from the log whenever the record is asked for. */
interface Held<T> {
  record: T;
  texts?: Readonly<Record<string, Place>>;
}

/** In characters. */
const LONG_TEXT = 1024;
/** What a change takes in the log, long texts aside; roughly. */
const CHANGE_BYTES = 250;
/** With less that is outdated a log isn't worth writing anew. */
const FEW_BYTES = 2 ** 18;
const BLOCK_LENGTH = 2 ** 20;

/**
 * Everything the service remembers: collections of small records, held in memory and kept in one log. A change
 * only adds a line, so its cost doesn't grow with what is stored. A line is a whole transaction: after a kill or a
 * power cut at any moment each of them is there or isn't.
 */
export class Store {
  private readonly collections = new Map<string, Collection<object>>();
  private log: RecordLog | null = null;
  private transaction: { changes: Change[]; undo: (() => void)[] } | null = null;

  constructor(readonly folder: string) {}

  /** Declares a collection; only before `open`. No index may come from a long text. */
  collection<T extends object, Index extends string = never>(
    name: string,
    indexes: Record<Index, (record: T) => string | null> = {} as never,
  ): Collection<T, Index> {
    const collection = new Collection<T, Index>(
      (id, record) => this.write(name, id, record),
      (place) => this.opened().textAt(place),
      indexes,
    );
    if (this.collections.has(name)) throw new Error(`two collections are named ${name}`);
    this.collections.set(name, collection as never);
    return collection;
  }

  get isOpen(): boolean {
    return this.log !== null;
  }

  open(): void {
    makeFolder(this.folder);
    const path = join(this.folder, 'records.log');
    // A kill can have left it, and it may be large.
    rmSync(`${path}.tmp`, { force: true });
    const isOutdated = this.read(path);
    flushFolderSync(this.folder);
    if (isOutdated) this.writeAnew(path);
  }

  close(): void {
    this.log?.close();
    this.log = null;
  }

  /** Once all changes until now are on the disk. Nobody may hear of one before, be it their own or another's. */
  async flushed(): Promise<void> {
    await this.log?.flushed();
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

  private opened(): RecordLog {
    if (!this.log) throw new Error('the store is closed');
    return this.log;
  }

  private write(name: string, id: string, record: object | undefined): void {
    const collection = this.collections.get(name)!;
    const former = collection.held(id);
    this.atomically(() => {
      this.transaction?.changes.push(record ? [name, id, record] : [name, id]);
      this.transaction?.undo.push(() => collection.take(id, former));
      collection.take(id, record && { record });
    });
  }

  private append(changes: Change[]): void {
    if (changes.length === 0) return;
    const line = this.opened().append(changes);
    for (const [name, id, record] of changes) {
      const collection = this.collections.get(name)!;
      // A later change of the same transaction may have replaced it.
      if (record && collection.held(id)?.record === record) collection.take(id, heldOf(record, line));
    }
  }

  /** Tells whether much of the log is outdated. */
  private read(path: string): boolean {
    for (const collection of this.collections.values()) collection.clear();
    let [written, current] = [0, 0];
    this.log = new RecordLog(path, (changes, line) => {
      for (const [name, id, record] of changes as Change[]) {
        const collection = this.collections.get(name);
        const held = record && heldOf(record, line);
        written += bytesOf(held);
        current += bytesOf(held) - bytesOf(collection?.held(id));
        collection?.take(id, held);
      }
    });
    return written - current > written / 3 + FEW_BYTES;
  }

  /** Without the room for it the old log will do, until the next start. */
  private writeAnew(path: string): void {
    const temporary = `${path}.tmp`;
    try {
      this.copy(temporary);
      // Windows replaces no open file.
      this.close();
      onceFreeSync(() => renameSync(temporary, path));
      flushFolderSync(this.folder);
    } catch (error) {
      rmSync(temporary, { force: true });
      if (!('syscall' in (error as NodeJS.ErrnoException))) throw error;
    }
    if (!this.isOpen) this.read(path);
  }

  private copy(path: string): void {
    const file = openSync(path, 'w');
    try {
      let block = '';
      for (const [name, collection] of this.collections) {
        for (const [id, record] of collection.entries()) {
          block += `${MARK}${JSON.stringify([[name, id, record]])}\n`;
          if (block.length < BLOCK_LENGTH) continue;
          writeFileSync(file, block);
          block = '';
        }
      }
      writeFileSync(file, block);
      flushSync(file);
    } finally {
      closeSync(file);
    }
  }
}

function heldOf<T extends object>(record: T, { at, bytes }: Line): Held<T> {
  const texts: Record<string, Place> = {};
  const others = Object.entries(record).filter(([field, text]) => {
    // A text with line breaks, say, looks different in the log, and stays in the memory.
    const offset = typeof text === 'string' && text.length >= LONG_TEXT ? bytes.indexOf(text) : -1;
    if (offset >= 0) texts[field] = { at: at + offset, length: Buffer.byteLength(text) };
    return offset < 0;
  });
  return Object.keys(texts).length > 0 ? { record: Object.fromEntries(others) as T, texts } : { record };
}

function bytesOf(held: Held<object> | undefined): number {
  if (!held) return 0;
  return Object.values(held.texts ?? {}).reduce((sum, { length }) => sum + length, CHANGE_BYTES);
}

/** Records by their id, and by what its indexes derive from them. A record is replaced, never changed. */
export class Collection<T extends object, Index extends string = never> {
  private readonly records = new Map<string, Held<T>>();
  /** Ids by what an index gives. */
  private readonly found: Record<Index, Map<string, Set<string>>>;

  constructor(
    private readonly write: (id: string, record: T | undefined) => void,
    private readonly textAt: (place: Place) => string,
    private readonly indexes: Record<Index, (record: T) => string | null>,
  ) {
    this.found = Object.fromEntries(Object.keys(indexes).map((index) => [index, new Map()])) as never;
  }

  get size(): number {
    return this.records.size;
  }

  get(id: string): Readonly<T> | undefined {
    const held = this.records.get(id);
    return held && this.whole(held);
  }

  put(id: string, record: T): void {
    this.write(id, record);
  }

  delete(id: string): void {
    if (this.records.has(id)) this.write(id, undefined);
  }

  *entries(): Generator<[string, Readonly<T>]> {
    for (const [id, held] of this.records) yield [id, this.whole(held)];
  }

  /** The records whose index has this value, in the order in which they came to have it. */
  where(index: Index, value: string): readonly Readonly<T>[] {
    return Array.from(this.found[index].get(value) ?? [], (id) => this.get(id)!);
  }

  first(index: Index, value: string): Readonly<T> | undefined {
    const [id] = this.found[index].get(value) ?? [];
    return id === undefined ? undefined : this.get(id);
  }

  /** This and what follows are for the store alone: they change the memory, not the log. */
  held(id: string): Held<T> | undefined {
    return this.records.get(id);
  }

  take(id: string, held: Held<T> | undefined): void {
    const former = this.records.get(id);
    if (held) this.records.set(id, held);
    else this.records.delete(id);
    for (const index of Object.keys(this.indexes) as Index[]) {
      const before = former ? this.indexes[index](former.record) : null;
      const after = held ? this.indexes[index](held.record) : null;
      if (before === after) continue;
      const entries = this.found[index];
      if (before !== null) {
        entries.get(before)?.delete(id);
        if (entries.get(before)?.size === 0) entries.delete(before);
      }
      if (after !== null) {
        if (!entries.has(after)) entries.set(after, new Set());
        entries.get(after)?.add(id);
      }
    }
  }

  clear(): void {
    this.records.clear();
    for (const index of Object.keys(this.indexes) as Index[]) this.found[index].clear();
  }

  private whole({ record, texts }: Held<T>): T {
    if (!texts) return record;
    const read = Object.entries(texts).map(([field, place]) => [field, this.textAt(place)]);
    return { ...record, ...Object.fromEntries(read) };
  }
}
