/*
 * Keeps a named value as a frozen copy and announces its changes on the bus. A write goes through
 * keep, which copies and freezes, and then through announce, which emits: set does both at once,
 * while setBatch stores the value now and leaves the announcement to flush. When the emit throws,
 * the value goes back to what it was before and the atom disposes itself. The ids in use are
 * tracked per bus, and an atom gives its id back on disposal.
 */
import { BoundedList } from './bounded-list';
import { messageOf, toError } from './errors';
import type { EventBus, Unsubscribe } from './event-bus';
import { CopyFailure, frozenCopy } from './frozen-copy';

/** Payload of "state:" + atom id + ":change". */
export interface AtomChange<Value = unknown> {
  readonly atomId: string;
  readonly previousValue: Value;
  readonly nextValue: Value;
  /** Only for coalesced updates: how many went into this one announcement. */
  readonly batchCount?: number;
  readonly droppedIntermediate?: boolean;
}

export interface AtomSnapshot<Value = unknown> {
  readonly atomId: string;
  readonly value: Value;
  /** Bus sequence number of the last announcement; null before the first. */
  readonly atSequence: number | null;
  readonly timestamp: number;
}

export interface AtomDiagnostic {
  readonly timestamp: number;
  readonly atomId: string;
  readonly source:
    | 'atom-clone-failed'
    | 'atom-freeze-failed'
    | 'atom-equals-failed'
    | 'atom-set-rollback'
    | 'atom-set-batch-rollback'
    | 'atom-hydrated'
    | 'atom-disposed';
  readonly error?: Error;
}

export class StateAtomInitError extends Error {
  override readonly name = 'StateAtomInitError';
}
export class StateAtomValueError extends Error {
  override readonly name = 'StateAtomValueError';
}
export class StateAtomDisposedError extends Error {
  override readonly name = 'StateAtomDisposedError';
}

/** A named value, always frozen, whose every change is announced on the bus. */
export interface StateAtom<Value = unknown> {
  readonly atomId: string;
  /** After `dispose` the last value. */
  get(): Value;
  snapshot(): AtomSnapshot<Value>;
  /** Announces the change before it returns. A function is always an updater. */
  set(next: Value | ((previous: Value) => Value)): void;
  /** Readable at once; announced once in a microtask, however many updates come before that. */
  setBatch(update: (previous: Value) => Value): void;
  /** Replaces the value without telling anybody. */
  hydrate(value: Value, options?: { atSequence?: number | null }): void;
  subscribe(callback: () => void): Unsubscribe;
  dispose(): void;
  readonly disposed: boolean;
  getDiagnostics(): readonly AtomDiagnostic[];
}

export interface AtomOptions<Value> {
  equals?: (a: Value, b: Value) => boolean;
}

/**
 * Callbacks for whoever creates the atom. Creation failures have their own, since then there is no
 * atom whose diagnostics could be read.
 */
export interface AtomSinks {
  onDiagnostic?: (record: AtomDiagnostic) => void;
  onCreationFailure?: (record: AtomDiagnostic) => void;
  onDispose?: (atomId: string) => void;
}

const DIAGNOSTICS_CAPACITY = 64;

/** Ids are unique on a bus, across all registries. */
const liveAtoms = new WeakMap<EventBus, Map<string, StateAtom>>();

export function createAtom<Value>(
  bus: EventBus,
  atomId: string,
  initialValue: Value,
  { equals = Object.is }: AtomOptions<Value> = {},
  sinks: AtomSinks = {},
): StateAtom<Value> {
  if (!bus) throw new StateAtomInitError('createAtom: bus is missing');
  if (typeof atomId !== 'string' || atomId === '') {
    throw new StateAtomInitError(`createAtom: atomId must be non-empty string, got: ${String(atomId)}`);
  }
  if (atomId.includes(':')) {
    throw new StateAtomInitError(`createAtom: atomId must not contain ':' (INV-022-8), got: ${atomId}`);
  }
  const siblings = liveAtoms.get(bus) ?? new Map<string, StateAtom>();
  liveAtoms.set(bus, siblings);
  if (siblings.has(atomId)) {
    throw new StateAtomInitError(`createAtom: atomId '${atomId}' already exists on this bus (INV-022-12).`);
  }

  const changeEvent = `state:${atomId}:change` as const;
  const diagnostics = new BoundedList<AtomDiagnostic>(DIAGNOSTICS_CAPACITY);
  const subscriptions = new Set<Unsubscribe>();
  let value: Value;
  let atSequence: number | null = null;
  // Counts announcements started, not finished, so that announce can notice a nested one.
  let announcements = 0;
  // Exists only from the first setBatch until its flush; the baseline is the value from before
  // that first update.
  let batch: { baseline: Value; count: number } | null = null;
  let disposed = false;

  try {
    value = frozenCopy(initialValue);
  } catch (error) {
    const { stage, message, cause } = error as CopyFailure;
    sinks.onCreationFailure?.(diagnosticOf(atomId, `atom-${stage}-failed`, cause));
    throw new StateAtomInitError(
      stage === 'clone'
        ? `createAtom('${atomId}'): initial value not cloneable (INV-022-14): ${message}`
        : `createAtom('${atomId}'): initial value deepFreeze failed (INV-022-7): ${message}`,
    );
  }

  function note(source: AtomDiagnostic['source'], error?: unknown): void {
    const record = diagnosticOf(atomId, source, error);
    diagnostics.push(record);
    sinks.onDiagnostic?.(record);
  }

  function assertLive(operation: string): void {
    if (disposed) {
      throw new StateAtomDisposedError(
        `StateAtom('${atomId}').${operation}() called after dispose (INV-022-9).`,
      );
    }
  }

  // Copies against the current value, so that unchanged parts can be reused. It throws before the
  // caller assigns anything, which leaves the old value in place. Errors that are not copy
  // failures pass through unwrapped.
  function keep(operation: string, next: Value): Value {
    try {
      return frozenCopy(next, value);
    } catch (error) {
      if (!(error instanceof CopyFailure)) throw error;
      note(`atom-${error.stage}-failed`, error.cause);
      const prefix = `StateAtom('${atomId}').${operation}(): `;
      throw new StateAtomValueError(
        error.stage === 'clone'
          ? `${prefix}value not cloneable (INV-022-14): ${error.message}`
          : `${prefix}deepFreeze failed (INV-022-7): ${error.message}`,
      );
    }
  }

  // A comparison that throws counts as a difference: one announcement too many is preferred to a
  // lost change.
  function isEqual(a: Value, b: Value): boolean {
    try {
      return equals(a, b);
    } catch (error) {
      note('atom-equals-failed', error);
      return false;
    }
  }

  function announce(change: AtomChange): void {
    // An outer change takes mark 1; if a listener sets the atom during the emit, that takes mark 2
    // and stores its own sequence. Back in the outer call, 1 no longer equals 2, so the later
    // sequence stays.
    const mark = ++announcements;
    const { sequence } = bus.emit(changeEvent, change);
    // A listener may have changed the atom again: then that later announcement counts.
    if (mark === announcements) atSequence = sequence;
  }

  function flush(): void {
    const flushed = batch;
    // Cleared before the emit, so a setBatch made by a listener opens a new batch with its own
    // baseline and microtask.
    batch = null;
    // Only the two ends are compared: updates that go from 0 to 1 and back to 0 announce nothing.
    if (flushed === null || disposed || isEqual(flushed.baseline, value)) return;
    try {
      announce({
        atomId,
        previousValue: flushed.baseline,
        nextValue: value,
        batchCount: flushed.count,
        droppedIntermediate: flushed.count > 1,
      });
    } catch (error) {
      // Returns to the state before the first coalesced update. No caller is left to catch an
      // error in a microtask, so the failure goes to the diagnostics only.
      value = flushed.baseline;
      note('atom-set-batch-rollback', error);
      atom.dispose();
    }
  }

  const atom: StateAtom<Value> = Object.freeze({
    atomId,
    get: () => value,
    get disposed() {
      return disposed;
    },
    getDiagnostics: () => diagnostics.list(),

    snapshot() {
      assertLive('snapshot');
      return Object.freeze({ atomId, value, atSequence, timestamp: Date.now() });
    },

    set(next) {
      assertLive('set');
      const previousValue = value;
      const given = typeof next === 'function' ? (next as (previous: Value) => Value)(value) : next;
      // Tested before copying, so an equal value costs neither a copy nor an event.
      if (isEqual(previousValue, given)) return;
      // In place before the emit, so a listener that calls get during the event reads the new
      // value.
      value = keep('set', given);
      try {
        announce({ atomId, previousValue, nextValue: value });
      } catch (error) {
        value = previousValue;
        note('atom-set-rollback', error);
        atom.dispose();
        throw new StateAtomDisposedError(
          `StateAtom('${atomId}').set(): EventBus emit failed; atom forced into disposed state (INV-022-10): ${messageOf(error)}`,
        );
      }
    },

    setBatch(update) {
      assertLive('setBatch');
      if (typeof update !== 'function') {
        throw new StateAtomValueError(`StateAtom('${atomId}').setBatch(): updater must be a function.`);
      }
      // Runs before the batch is touched: if the updater or the copy throws, nothing is counted or
      // queued.
      const next = keep('setBatch', update(value));
      if (batch === null) {
        // Only the first update queues a flush. Three increments from 0 leave baseline 0, count 3
        // and value 3, announced as one change from 0 to 3.
        batch = { baseline: value, count: 1 };
        queueMicrotask(flush);
      } else batch.count += 1;
      value = next;
    },

    hydrate(next, options = {}) {
      assertLive('hydrate');
      value = keep('hydrate', next);
      // The presence of the key decides: left out, the old sequence stays; given as undefined or
      // null, it is cleared.
      if (Object.hasOwn(options, 'atSequence')) atSequence = options.atSequence ?? null;
      note('atom-hydrated');
    },

    subscribe(callback) {
      // Unlike set or snapshot, subscribing after disposal doesn't throw; the caller gets a
      // function that does nothing.
      if (disposed) return () => undefined;
      let remove: Unsubscribe;
      try {
        remove = bus.on(changeEvent, () => callback());
      } catch {
        // A bus that refuses a listener is treated like one that refuses an emit: the atom ends.
        atom.dispose();
        return () => undefined;
      }
      const unsubscribe = () => {
        subscriptions.delete(unsubscribe);
        remove();
      };
      subscriptions.add(unsubscribe);
      return unsubscribe;
    },

    dispose() {
      if (disposed) return;
      // Set first, so that a dispose call from one of the sinks returns at once instead of running
      // all this again.
      disposed = true;
      // Each call removes itself from the set during the loop, which a JavaScript Set allows.
      for (const unsubscribe of subscriptions) unsubscribe();
      if (siblings.get(atomId) === atom) siblings.delete(atomId);
      sinks.onDispose?.(atomId);
      note('atom-disposed');
    },
  } satisfies StateAtom<Value>);

  // Comes after everything that can throw, so a failed creation never occupies the id.
  siblings.set(atomId, atom as StateAtom);
  return atom;
}

function diagnosticOf(atomId: string, source: AtomDiagnostic['source'], error?: unknown): AtomDiagnostic {
  return Object.freeze({
    timestamp: Date.now(),
    atomId,
    source,
    ...(error !== undefined && { error: toError(error) }),
  });
}
