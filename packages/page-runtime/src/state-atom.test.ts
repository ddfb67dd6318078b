/*
 * Drives atoms through a registry on a real bus and checks what they hold, what they announce and
 * how they end. Before each case a new bus is made and a listener gathers the change payloads of
 * the atom 'a', so cases that watch announcements use that id. Coalesced updates are announced in
 * a microtask, which is why those cases await a resolved promise before they look.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { createTypedAtomRegistry, type TypedAtomRegistry } from './atom-registry';
import { EventBus } from './event-bus';
import { type AtomChange, createAtom } from './state-atom';

describe('StateAtom', () => {
  let bus: EventBus;
  let atoms: TypedAtomRegistry;
  let changes: AtomChange[];

  beforeEach(() => {
    bus = new EventBus();
    atoms = createTypedAtomRegistry(bus);
    changes = [];
    bus.on('state:a:change', ({ payload }) => changes.push(payload));
  });

  it('announces a change before set returns, and nothing for the value it has', () => {
    const atom = atoms.create('a', { n: 1 });
    const first = atom.get();
    atom.set(first);
    expect(atom.snapshot().atSequence).toBeNull();
    // Same contents but another object: the default comparison is Object.is, so this counts as a
    // change.
    atom.set({ n: 1 });
    expect(changes).toEqual([{ atomId: 'a', previousValue: { n: 1 }, nextValue: { n: 1 } }]);
    expect(atom.get()).not.toBe(first);
    // The change was the first event on this bus, hence sequence 0; creating the atom emitted
    // nothing.
    expect(atom.snapshot()).toMatchObject({ atomId: 'a', value: { n: 1 }, atSequence: 0 });
  });

  it('announces three coalesced updates once, readable at once', async () => {
    const atom = atoms.create('a', 0);
    for (const n of [1, 2, 3]) {
      // Each updater gets the result of the one before, so the value goes 0, 1, 2, 3 within one
      // turn.
      atom.setBatch((previous) => previous + 1);
      expect(atom.get()).toBe(n);
    }
    expect(changes).toEqual([]);
    // The flush was queued by the first setBatch, so it runs before this await continues.
    await Promise.resolve();
    expect(changes).toEqual([
      { atomId: 'a', previousValue: 0, nextValue: 3, batchCount: 3, droppedIntermediate: true },
    ]);
  });

  it.each([
    ['a number that comes back to where it was', 5, 0],
    ['a record handed back unchanged, which becomes a new copy', { n: 5 }, 1],
  ])('coalesces %s', async (_case, value, announcements) => {
    const atom = atoms.create<unknown>('a', value);
    // The number is still 5 under Object.is, so the flush stays silent. The record is copied even
    // when handed back as it was, so it is no longer identical to the baseline and is announced
    // once.
    atom.setBatch((previous) => previous);
    await Promise.resolve();
    expect(changes).toHaveLength(announcements);
    expect(atom.get()).toEqual(value);
  });

  it('keeps what did not change, also when a list loses and gains items', () => {
    const job = (id: string, done = 0) => ({ id, done, steps: [{ stage: 'x' }] });
    const atom = atoms.create('a', { version: 1, tasks: [job('1'), job('2'), job('3')] });
    const before = atom.get().tasks;
    atom.set({ version: 2, tasks: [job('2'), job('3', 7), job('4')] });
    const after = atom.get().tasks;
    expect(after).toEqual([job('2'), job('3', 7), job('4')]);
    // Task 2 moved from index 1 to index 0 and is still the same object, so reuse does not depend
    // on the position in the list.
    expect(after[0]).toBe(before[1]);
    // Task 3 has a new done value and so becomes a new object, but its untouched steps list is
    // carried over.
    expect(after[1]!.steps).toBe(before[2]!.steps);
    expect(changes[0]!.nextValue).toBe(atom.get());
    // The clone shares no object with the stored list, so keeping the old list must come from
    // comparing contents.
    atom.set({ version: 3, tasks: structuredClone(after) });
    expect(atom.get().tasks).toBe(after);
  });

  it('takes over what others have frozen, but not their record itself', () => {
    const item = Object.freeze({ steps: Object.freeze([1]) });
    // The second item is frozen only on its surface: its steps array is still open. The first is
    // frozen all the way down.
    const given = Object.freeze({ list: Object.freeze([item, Object.freeze({ steps: [1] })]) });
    const atom = atoms.create('a', given);
    expect(atom.get()).toEqual(given);
    expect(atom.get()).not.toBe(given);
    // Frozen throughout, so it can be shared without a copy.
    expect(atom.get().list[0]).toBe(item);
    expect(Object.isFrozen(atom.get().list[1]?.steps)).toBe(true);
    // The half-frozen item was copied before freezing, so the caller's own array stays as it was.
    expect(Object.isFrozen(given.list[1]?.steps)).toBe(false);
  });

  it('keeps apart what only looks alike', () => {
    const atom = atoms.create<unknown>('a', { a: undefined, list: [] });
    // Each value replaces the one before it, and each pair could be confused by a careless
    // comparison: a missing key reads as undefined like a present one, and an empty list has as
    // many keys as an empty record. toStrictEqual is needed because toEqual ignores undefined
    // keys.
    for (const value of [{ b: undefined, list: [] }, { b: undefined, list: {} }, { b: undefined }]) {
      atom.set(value);
      expect(atom.get()).toStrictEqual(value);
    }
  });

  it('copies dates, maps and circles, and a key named like the prototype', () => {
    const circle: Record<string, unknown> = { at: new Date(5), map: new Map([['k', 1]]) };
    circle.self = circle;
    const atom = atoms.create<Record<string, unknown>>('a', circle);
    const copy = atom.get();
    expect(copy).not.toBe(circle);
    // The circle must close on the copy, not lead back to the caller's object.
    expect(copy.self).toBe(copy);
    expect(copy.at).toEqual(new Date(5));
    // JSON.parse creates an own key of this name, while an object literal would set the prototype
    // instead.
    const named = JSON.parse('{"__proto__":{"polluted":true}}');
    atom.set(named);
    expect(Object.keys(atom.get())).toEqual(['__proto__']);
    // A plain assignment during the copy would have changed the prototype and made this readable.
    expect(atom.get().polluted).toBeUndefined();
  });

  it('refuses what it cannot keep, and keeps its value', () => {
    const atom = atoms.create<unknown>('a', 1);
    // A function can't be cloned, so this fails in the first stage. The typed array below can be
    // cloned, but Object.freeze throws for one that has elements, so it fails in the second.
    expect(() => atom.set({ run: () => 1 })).toThrow(
      /^StateAtom\('a'\)\.set\(\): value not \w+ \(INV-022-14\): /,
    );
    expect(() => atom.setBatch(() => new Uint8Array(1))).toThrow(
      "StateAtom('a').setBatch(): deepFreeze failed (INV-022-7): ",
    );
    expect(atom.get()).toBe(1);
    expect(atoms.getDiagnostics().map(({ source }) => source)).toEqual([
      'atom-clone-failed',
      'atom-freeze-failed',
    ]);
  });

  it('counts values as different when comparing them fails', () => {
    const atom = atoms.create('a', 1, {
      equals: () => {
        throw new Error('x');
      },
    });
    // Normally 1 over 1 would be silent; here the failed comparison leads to an announcement.
    atom.set(1);
    expect(changes).toHaveLength(1);
    expect(atom.getDiagnostics()).toMatchObject([{ source: 'atom-equals-failed' }]);
  });

  it('replaces its value silently', () => {
    const atom = atoms.create('a', 1);
    atom.hydrate(2, { atSequence: 9 });
    expect(atom.snapshot()).toMatchObject({ value: 2, atSequence: 9 });
    expect(changes).toEqual([]);
  });

  it('remembers the last announcement when a listener changes it again', () => {
    const atom = atoms.create('a', 0);
    // Setting 1 emits sequence 0, and this listener then sets 2, which emits sequence 1. The
    // nested call yields 2 again and stops there. When the outer set resumes, its 0 must not
    // replace the 1.
    atom.subscribe(() => atom.set((n) => Math.min(n + 1, 2)));
    atom.set(1);
    expect(atom.get()).toBe(2);
    expect(atom.snapshot().atSequence).toBe(1);
  });

  it('undoes a change that the bus no longer takes, and ends', () => {
    const atom = atoms.create('a', 1);
    bus.destroy();
    expect(() => atom.set(2)).toThrow("StateAtom('a').set(): EventBus emit failed");
    expect(atom.get()).toBe(1);
    expect(atom.disposed).toBe(true);
    expect(atoms.list()).toEqual([]);
  });

  it.each([
    ['a:b', "createAtom: atomId must not contain ':' (INV-022-8), got: a:b"],
    ['', 'createAtom: atomId must be non-empty string, got: '],
    ['taken', "createAtom: atomId 'taken' already exists on this bus (INV-022-12)."],
  ])('refuses the id "%s"', (id, message) => {
    // Takes the id through a second registry, which shows that uniqueness belongs to the bus and
    // not to a registry.
    createTypedAtomRegistry(bus).create('taken', 0);
    expect(() => atoms.create(id, 0)).toThrow(message);
  });

  it('frees its id when it ends, and answers only with its last value', async () => {
    const atom = createAtom(bus, 'a', 1);
    atom.setBatch(() => 2);
    atom.dispose();
    // The queued flush still runs, but finds the atom disposed and announces nothing.
    await Promise.resolve();
    expect(changes).toEqual([]);
    expect(atom.get()).toBe(2);
    expect(() => atom.set(3)).toThrow("StateAtom('a').set() called after dispose (INV-022-9).");
    expect(() => atom.snapshot()).toThrow("StateAtom('a').snapshot() called after dispose (INV-022-9).");
    expect(createAtom(bus, 'a', 5).get()).toBe(5);
  });

  it('lists the live atoms in the order of their creation', () => {
    atoms.create('a', 1);
    const gone = atoms.create('b', 2);
    atoms.create('c', 3);
    gone.dispose();
    expect(atoms.snapshotAll().map(({ atomId, value }) => [atomId, value])).toEqual([
      ['a', 1],
      ['c', 3],
    ]);
    expect(() => atoms.create('d', () => 1)).toThrow(
      /^createAtom\('d'\): initial value not \w+ \(INV-022-14\)/,
    );
    atoms.disposeAll();
    expect(atoms.list()).toEqual([]);
  });
});
