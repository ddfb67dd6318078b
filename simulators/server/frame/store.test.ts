import { appendFileSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { Store } from './store';

interface Note {
  owner: string;
  text: string;
}

let folder: string;
const opened: Store[] = [];
beforeEach(() => {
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
  appendFileSync(join(folder, 'records.log'), '[["notes","d",{"owner":"li","te');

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
  const log = join(folder, 'records.log');
  const grownBy = (work: () => void) => {
    const before = statSync(log).size;
    work();
    return statSync(log).size - before;
  };
  const change = () => notes.put('n1', { owner: 'li', text: 'changed' });
  notes.put('n1', { owner: 'li', text: '1' });
  const few = grownBy(change);
  for (let n = 2; n < 3000; n++) notes.put(`n${n}`, { owner: 'li', text: `${n}` });
  expect(grownBy(change)).toBe(few);
  for (let n = 0; n < 9000; n++) change();
  const whole = statSync(log).size;
  store.close();
  expect(openNotes().notes.size).toBe(2999);
  expect(statSync(log).size).toBeLessThan(whole / 3);
  expect(openNotes().notes.get('n1')).toEqual({ owner: 'li', text: 'changed' });
});
