import { randomBytes } from 'node:crypto';
import {
  appendFileSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { Store } from './store';

/** What the disk refuses from now on. */
const disk = vi.hoisted(() => ({ isFull: false, cutsBack: true, onFlush: null as (() => void) | null }));
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  const failure = (code: string) => Object.assign(new Error(code), { code, syscall: 'write' });
  return {
    ...fs,
    writeSync: (file: number, bytes: Buffer, offset: number, length: number, at: number) => {
      if (!disk.isFull) return fs.writeSync(file, bytes, offset, length, at);
      fs.writeSync(file, bytes, offset, length >> 1, at);
      throw failure('ENOSPC');
    },
    writeFileSync: (...all: Parameters<typeof fs.writeFileSync>) => {
      if (disk.isFull) throw failure('ENOSPC');
      fs.writeFileSync(...all);
    },
    ftruncateSync: (file: number, length: number) => {
      if (!disk.cutsBack) throw failure('EIO');
      fs.ftruncateSync(file, length);
    },
    fdatasync: (file: number, done: (error: Error | null) => void) => {
      const fail = disk.onFlush;
      if (!fail) return fs.fdatasync(file, done);
      disk.onFlush = null;
      fail();
      done(failure('EIO'));
    },
  };
});

interface Note {
  owner: string;
  text: string;
}

let folder: string;
const opened: Store[] = [];
const log = () => join(folder, 'records.log');
beforeEach(() => {
  Object.assign(disk, { isFull: false, cutsBack: true, onFlush: null });
  folder = mkdtempSync(join(tmpdir(), 'store-'));
});
afterEach(() => {
  for (const store of opened.splice(0)) store.close();
  rmSync(folder, { recursive: true });
});

function openNotes() {
  const store = new Store(folder);
  const notes = store.collection('notes', { owner: (note: Note) => note.owner });
  store.open();
  opened.push(store);
  return { store, notes };
}

it('finds everything again after a kill in the middle of a write', () => {
  const { notes } = openNotes();
  notes.put('a', { owner: 'li', text: 'one' });
  notes.put('b', { owner: 'li', text: 'two' });
  notes.put('b', { owner: 'wu', text: 'two' });
  notes.put('c', { owner: 'li', text: 'gone' });
  notes.delete('c');
  appendFileSync(log(), '[["notes","d",{"owner":"li","te');

  const after = openNotes().notes;
  after.put('e', { owner: 'wu', text: 'three' });
  const again = openNotes().notes;
  expect([...again.entries()]).toEqual([
    ['a', { owner: 'li', text: 'one' }],
    ['b', { owner: 'wu', text: 'two' }],
    ['e', { owner: 'wu', text: 'three' }],
  ]);
  expect(again.where('owner', 'wu').map(({ text }) => text)).toEqual(['two', 'three']);
  expect(again.where('owner', 'li')).toHaveLength(1);
});

it('makes all changes of a transaction or none', () => {
  const { store, notes } = openNotes();
  notes.put('a', { owner: 'li', text: 'one' });
  const failing = () =>
    store.atomically(() => {
      notes.put('a', { owner: 'wu', text: 'changed' });
      notes.put('b', { owner: 'wu', text: 'new' });
      notes.delete('a');
      throw new Error('refused');
    });
  expect(failing).toThrow('refused');
  for (const { entries, where } of [notes, openNotes().notes].map((found) => ({
    entries: [...found.entries()],
    where: found.where('owner', 'wu'),
  }))) {
    expect(entries).toEqual([['a', { owner: 'li', text: 'one' }]]);
    expect(where).toEqual([]);
  }
});

it('writes a change alone, however much is stored, and drops outdated ones at a start', () => {
  const { store, notes } = openNotes();
  const grownBy = (work: () => void) => {
    const before = statSync(log()).size;
    work();
    return statSync(log()).size - before;
  };
  const change = () => notes.put('n1', { owner: 'li', text: 'changed' });
  notes.put('n1', { owner: 'li', text: '1' });
  const few = grownBy(change);
  for (let n = 2; n < 3000; n++) notes.put(`n${n}`, { owner: 'li', text: `${n}` });
  expect(grownBy(change)).toBe(few);
  for (let n = 0; n < 9000; n++) change();
  const whole = statSync(log()).size;
  store.close();
  expect(openNotes().notes.size).toBe(2999);
  expect(statSync(log()).size).toBeLessThan(whole / 3);
  expect(openNotes().notes.get('n1')).toEqual({ owner: 'li', text: 'changed' });
});

it.each([
  ['is cut back', true],
  ["can't be cut back at once", false],
])('goes on after a full disk whose half line %s', (_case, cutsBack) => {
  const { notes } = openNotes();
  notes.put('a', { owner: 'li', text: 'one' });
  Object.assign(disk, { isFull: true, cutsBack });
  expect(() => notes.put('a', { owner: 'wu', text: 'refused'.repeat(50) })).toThrow('ENOSPC');
  expect([notes.get('a')?.text, notes.where('owner', 'wu')]).toEqual(['one', []]);
  Object.assign(disk, { isFull: false, cutsBack: true });
  notes.put('b', { owner: 'wu', text: 'two' });
  expect([...openNotes().notes.entries()]).toEqual([...notes.entries()]);
});

it('writes again what the disk has lost in a failed flush', async () => {
  const { store, notes } = openNotes();
  const long = '长'.repeat(2000);
  notes.put('a', { owner: 'li', text: 'one' });
  await store.flushed();
  const before = statSync(log()).size;
  notes.put('b', { owner: 'li', text: long });
  disk.onFlush = () => {
    const { size } = statSync(log());
    truncateSync(log(), before);
    truncateSync(log(), size);
  };
  await expect(store.flushed()).rejects.toThrow('may not be on the disk');
  expect(notes.get('b')?.text).toBe(long);
  await store.flushed();
  expect([notes, openNotes().notes].map((each) => each.get('b')?.text)).toEqual([long, long]);
});

it('reads long texts wherever they lie, also after the log was written anew', async () => {
  const { store, notes } = openNotes();
  const texts = [randomBytes(150_000).toString('hex'), '长'.repeat(5000), 'line\n'.repeat(1000), 'short'];
  for (let time = 0; time < 4; time++)
    for (const [n, text] of texts.entries()) notes.put(`${n}`, { owner: 'li', text });
  await store.flushed();
  const seen = (found: typeof notes) => found.where('owner', 'li').map(({ text }) => text);
  expect(seen(notes)).toEqual(texts);
  const whole = statSync(log()).size;
  store.close();
  disk.isFull = true;
  expect(seen(openNotes().notes)).toEqual(texts);
  expect([statSync(log()).size, readdirSync(folder)]).toEqual([whole, ['records.log']]);
  disk.isFull = false;
  const again = openNotes().notes;
  expect(seen(again)).toEqual(texts);
  expect(statSync(log()).size).toBeLessThan(whole / 3);
  again.put('0', { ...again.get('0')!, owner: 'wu' });
  expect(openNotes().notes.get('0')).toEqual({ owner: 'wu', text: texts[0] });
});

/** Three lines, the last two written before the second was flushed; then zeros in place of the second, or what is given. */
async function logWithDamage(isFlushedBetween: boolean, damage: (line: string) => string) {
  const { store, notes } = openNotes();
  for (const id of ['a', 'b', 'c']) {
    if (id === 'b' || isFlushedBetween) await store.flushed();
    notes.put(id, { owner: 'li', text: id });
  }
  store.close();
  const lines = readFileSync(log(), 'utf8').split('\n');
  writeFileSync(log(), [lines[0], damage(lines[1]!), ...lines.slice(2)].join('\n'));
}

it('goes on with what was flushed when a power cut has spoiled the rest', async () => {
  await logWithDamage(false, (line) => line.slice(0, 20) + '\0'.repeat(line.length - 20));
  expect([...openNotes().notes.entries()]).toEqual([['a', { owner: 'li', text: 'a' }]]);
});

it.each([
  ['zeros', (line: string) => '\0'.repeat(line.length)],
  ['other bytes', (line: string) => line.replace('{', 'x')],
])('passes over no damage to what was flushed: %s', async (_case, damage) => {
  await logWithDamage(true, damage);
  const damaged = readFileSync(log());
  expect(openNotes).toThrow(/damaged at byte \d+/);
  expect(readFileSync(log()).equals(damaged)).toBe(true);
});

it.each([
  [
    'an earlier version wrote',
    () => writeFileSync(log(), readFileSync(log(), 'utf8').replaceAll(/^ /gm, '')),
  ],
  ['was written anew', () => openNotes().store.close()],
])('drops nothing that follows zeros in a log that %s', (_case, prepare) => {
  const { store, notes } = openNotes();
  for (let n = 0; n < 900; n++) notes.put(`${n % 3}`, { owner: 'li', text: '.'.repeat(1024) });
  store.close();
  const before = statSync(log()).size;
  prepare();
  expect(statSync(log()).size).toBeLessThan(before);
  const [first, second, ...others] = readFileSync(log(), 'utf8').split('\n');
  const damaged = [first, '\0'.repeat(second!.length), ...others].join('\n');
  writeFileSync(log(), damaged);
  expect(openNotes).toThrow('damaged');
  expect(readFileSync(log(), 'utf8')).toBe(damaged);
});
