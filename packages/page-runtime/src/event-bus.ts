/*
 * Carries named events from emitters to listeners within the page. An emit first builds a
 * delivery, which fixes the envelope, its number, its place in the history and the listeners of
 * that moment; then it calls the named listeners, then the catch-all ones, and last reports what
 * was dropped or failed. Those reports are events of the bus itself, with limits that keep them
 * from raising each other forever. The deferred form does the same in a microtask and waits for
 * the named listeners. After `destroy` only reading and unsubscribing still work.
 */
import { log } from '@corvel/log';
import { BoundedList } from './bounded-list';
import type { BusEventName, BusEvents } from './bus-events';
import { toError } from './errors';
import { type CopyFailure, frozenCopy } from './frozen-copy';

export interface BusEnvelope<Payload = unknown> {
  readonly id: string;
  readonly name: string;
  readonly payload: Payload;
  readonly timestamp: number;
  /** One series for the whole bus, from 0. */
  readonly sequence: number;
  readonly metadata: Readonly<Record<string, unknown>> & {
    /** "by-reference" when the payload is the emitter's own value. */
    readonly snapshot: 'by-value' | 'by-reference';
    readonly replayable: boolean;
  };
}

export type BusListener<Payload = unknown> = (event: BusEnvelope<Payload>) => unknown;
export type Unsubscribe = () => void;

/**
 * A problem the bus keeps to itself, as raising an event for it could be useless or go in circles.
 */
export interface BusDiagnostic {
  readonly timestamp: number;
  readonly source:
    | 'snapshot-clone-failed'
    | 'snapshot-freeze-failed'
    | 'on-any-listener-error'
    | 'listener-error-recursion'
    | 'listener-error-after-destroy'
    | 'listener-chain-overflow';
  /**
   * Left out when no single event is to blame, as for an overlong listener list.
   */
  readonly originalEventId?: string;
  readonly error: Error;
}

export interface HistoryFilter {
  sinceSequence?: number;
  name?: string;
  limit?: number;
}

export class EventBusInitError extends Error {
  override readonly name = 'EventBusInitError';
}

export class EventBusDestroyedError extends Error {
  override readonly name = 'EventBusDestroyedError';

  constructor(operation: string) {
    super(`EventBus has been destroyed; ${operation}() is no longer available.`);
  }
}

const LISTENER_ERROR = 'eventbus:listener:error';
const HISTORY_OVERFLOW = 'eventbus:history:overflow';
const LISTENER_SOFT_CAP = 32;

/** One `on`: the same listener can be registered more than once. */
interface Registration {
  /**
   * The object around the listener gives each registration its own identity, so that one can be
   * removed without touching its twin.
   */
  readonly listener: BusListener;
}

/** An event on its way: what it carries, who was listening when it was built, and what it pushed out. */
interface Delivery {
  envelope: BusEnvelope;
  named: readonly Registration[];
  any: readonly Registration[];
  evicted: BusEnvelope | undefined;
}

/** The page's own events, in order and with a bounded past. A failing listener disturbs nobody else. */
export class EventBus {
  private readonly past: BoundedList<BusEnvelope>;
  private readonly diagnostics: BoundedList<BusDiagnostic>;
  private readonly listeners = new Map<string, Registration[]>();
  private readonly anyListeners: Registration[] = [];
  /** Lists already warned about; null stands for the catch-all list. */
  private readonly warned = new Set<string | null>();
  /**
   * Also counts the bus's own events, so the history can show gaps where overflow events were
   * numbered but not stored.
   */
  private sequence = 0;
  private destroyed = false;

  constructor({
    historyCapacity = 1000,
    diagnosticsCapacity = 64,
  }: { historyCapacity?: number; diagnosticsCapacity?: number } = {}) {
    // Each envelope needs an id, so this fails at construction rather than at the first emit.
    if (typeof globalThis.crypto?.randomUUID !== 'function') {
      throw new EventBusInitError('EventBus needs crypto.randomUUID, which is missing here.');
    }
    for (const capacity of [historyCapacity, diagnosticsCapacity]) {
      // With a capacity of 0 the list would push out each event as it came in.
      if (!Number.isInteger(capacity) || capacity < 1) {
        throw new EventBusInitError(`EventBus capacity must be a positive integer, got: ${String(capacity)}`);
      }
    }
    this.past = new BoundedList(historyCapacity);
    this.diagnostics = new BoundedList(diagnosticsCapacity);
  }

  /** Every listener has been called when it returns. */
  emit<Name extends BusEventName>(
    name: Name,
    payload: BusEvents[Name],
    metadata?: Record<string, unknown>,
  ): BusEnvelope<BusEvents[Name]> {
    return this.emitUnknown(name, payload, metadata);
  }

  emitAsync<Name extends BusEventName>(
    name: Name,
    payload: BusEvents[Name],
    metadata?: Record<string, unknown>,
  ): Promise<BusEnvelope<BusEvents[Name]>> {
    return this.emitAsyncUnknown(name, payload, metadata);
  }

  on<Name extends BusEventName>(name: Name, listener: BusListener<BusEvents[Name]>): Unsubscribe {
    // The cast drops the payload type only; the name keeps the pairing right for typed callers.
    return this.onUnknown(name, listener as BusListener);
  }

  off<Name extends BusEventName>(name: Name, listener: BusListener<BusEvents[Name]>): void {
    this.offUnknown(name, listener as BusListener);
  }

  emitUnknown<Payload>(
    name: string,
    payload: Payload,
    metadata?: Record<string, unknown>,
  ): BusEnvelope<Payload> {
    this.assertAlive('emit');
    const delivery = this.prepare(name, payload, metadata);
    this.deliver(delivery);
    return delivery.envelope as BusEnvelope<Payload>;
  }

  /** Takes its place in the order now, and is delivered in a microtask. */
  emitAsyncUnknown<Payload>(
    name: string,
    payload: Payload,
    metadata?: Record<string, unknown>,
  ): Promise<BusEnvelope<Payload>> {
    // Outside the promise, so a destroyed bus throws at the call.
    this.assertAlive('emitAsync');
    const delivery = this.prepare(name, payload, metadata);
    // Listener failures are gathered during delivery and don't reject this promise. The listeners
    // were fixed above, so they are called even if the bus is destroyed before the microtask runs.
    return Promise.resolve()
      .then(() => this.deliverAwaiting(delivery))
      .then(() => delivery.envelope as BusEnvelope<Payload>);
  }

  onUnknown(name: string, listener: BusListener): Unsubscribe {
    this.assertAlive('on');
    return this.register(name, listener);
  }

  offUnknown(name: string, listener: BusListener): void {
    const list = this.listeners.get(name);
    // Takes away the earliest registration of this listener and leaves later ones. With none
    // found, nothing happens.
    this.unregister(
      name,
      list?.find((registration) => registration.listener === listener),
    );
  }

  once(name: string, listener: BusListener): Unsubscribe {
    this.assertAlive('once');
    let called = false;
    // What is registered is this wrapper, so `offUnknown` with the original listener doesn't find
    // it; the returned function does.
    const unsubscribe = this.register(name, (event) => {
      // An event raised by an earlier listener of this one can have called it already.
      if (called) return undefined;
      called = true;
      // Before the call, so that a listener that throws is gone as well.
      unsubscribe();
      return listener(event);
    });
    return unsubscribe;
  }

  /** Every event of every name, the bus's own included. */
  onAny(listener: BusListener): Unsubscribe {
    this.assertAlive('onAny');
    const registration = { listener };
    this.anyListeners.push(registration);
    this.warnAboutLength(null, this.anyListeners.length);
    return () => remove(this.anyListeners, registration);
  }

  offAny(listener: BusListener): void {
    remove(
      this.anyListeners,
      this.anyListeners.find((registration) => registration.listener === listener),
    );
  }

  /**
   * `sinceSequence` is exclusive, and `limit` counts from the oldest match: of 2, 3 and 4, a limit
   * of 2 gives 2 and 3. Without a filter everything kept is returned.
   */
  history({ sinceSequence, name, limit }: HistoryFilter = {}): readonly BusEnvelope[] {
    const matching = this.past
      .list()
      .filter(
        (event) =>
          (sinceSequence === undefined || event.sequence > sinceSequence) &&
          (name === undefined || event.name === name),
      );
    // A negative or fractional limit counts as none, while 0 gives an empty list.
    const isLimited = Number.isInteger(limit) && limit! >= 0;
    return Object.freeze(isLimited ? matching.slice(0, limit) : matching);
  }

  clearHistory(): void {
    this.past.clear();
  }

  getInternalDiagnostics(): readonly BusDiagnostic[] {
    return this.diagnostics.list();
  }

  /**
   * The diagnostics stay readable, since failures of listeners still at work are noted after this.
   * Deliveries under way hold their own lists and go on to the end.
   */
  destroy(): void {
    this.destroyed = true;
    this.listeners.clear();
    this.anyListeners.length = 0;
    this.warned.clear();
    this.past.clear();
  }

  private assertAlive(operation: string): void {
    if (this.destroyed) throw new EventBusDestroyedError(operation);
  }

  private register(name: string, listener: BusListener): Unsubscribe {
    const list = this.listeners.get(name) ?? [];
    // Stored before the push, so a first listener's new list is already in the map.
    this.listeners.set(name, list);
    const registration = { listener };
    list.push(registration);
    this.warnAboutLength(name, list.length);
    return () => this.unregister(name, registration);
  }

  private unregister(name: string, registration: Registration | undefined): void {
    const list = this.listeners.get(name);
    if (list === undefined) return;
    remove(list, registration);
    // Names without listeners leave the map, or made-up names would pile up in it.
    if (list.length === 0) this.listeners.delete(name);
  }

  private warnAboutLength(name: string | null, count: number): void {
    // Once per list for the life of the bus, even if the list shrinks and grows past the cap
    // again.
    if (count <= LISTENER_SOFT_CAP || this.warned.has(name)) return;
    this.warned.add(name);
    const where = name === null ? 'onAny' : `event '${name}'`;
    const warning = new Error(
      `[EventBus] listener chain on ${where} exceeded soft cap ${LISTENER_SOFT_CAP} (count=${count}). This may impact dispatch latency. Consider splitting listeners or batching.`,
    );
    warning.name = 'ListenerChainOverflowWarning';
    this.note('listener-chain-overflow', warning);
    log.warn(warning.message);
  }

  /**
   * Everything that depends on the moment of the emit happens here, without calling a listener, so
   * deferred events keep their order and their audience.
   */
  private prepare(name: string, payload: unknown, metadata: Record<string, unknown> = {}): Delivery {
    // The bus's own events carry an envelope, which may hold a payload that couldn't be copied, so
    // they are passed on without trying.
    const isInternal = isInternalEvent(name);
    let kept = payload;
    let failure: CopyFailure | undefined;
    if (!isInternal) {
      try {
        kept = frozenCopy(payload);
      } catch (error) {
        // `frozenCopy` wraps what goes wrong in its steps in a `CopyFailure`. `kept` is then still
        // the emitter's own value.
        failure = error as CopyFailure;
      }
    }
    const isOwnCopy = !isInternal && failure === undefined;
    // The caller's metadata comes first, so it can't override the two marks of the bus. The freeze
    // is shallow: objects inside the metadata stay changeable.
    const envelope: BusEnvelope = Object.freeze({
      id: crypto.randomUUID(),
      name,
      payload: kept,
      timestamp: Date.now(),
      sequence: this.sequence++,
      metadata: Object.freeze({
        ...metadata,
        snapshot: isOwnCopy ? 'by-value' : 'by-reference',
        replayable: isOwnCopy,
      }),
    });
    // Noted only now because the note needs the envelope's id.
    if (failure !== undefined) {
      const source = failure.stage === 'clone' ? 'snapshot-clone-failed' : 'snapshot-freeze-failed';
      this.note(source, failure.cause, envelope);
    }
    // Storing an overflow event would push out another event and raise the next overflow, without
    // end. The listener lists are copied, as listeners may come and go during delivery.
    return {
      envelope,
      evicted: name === HISTORY_OVERFLOW ? undefined : this.past.push(envelope),
      named: [...(this.listeners.get(name) ?? [])],
      any: [...this.anyListeners],
    };
  }

  private deliver({ envelope, named, any, evicted }: Delivery): void {
    // Held back until all listeners were called, so an error event never overtakes the event it is
    // about. Late failures come after this method has returned and are reported directly.
    const failures: unknown[] = [];
    for (const { listener } of named) {
      callListener(
        listener,
        envelope,
        (error) => failures.push(error),
        (error) => this.reportFailure(envelope, error),
      );
    }
    this.callAny(any, envelope);
    // Comes before the failures, since a report of a failure is stored too and may push out a
    // further event.
    this.reportOverflow(evicted);
    for (const error of failures) this.reportFailure(envelope, error);
  }

  private async deliverAwaiting({ envelope, named, any, evicted }: Delivery): Promise<void> {
    const failures: unknown[] = [];
    const pending: unknown[] = [];
    // All are called in order without waiting for each other; only their answers are awaited
    // together.
    for (const { listener } of named) {
      try {
        pending.push(listener(envelope));
      } catch (error) {
        failures.push(error);
      }
    }
    // Waits for every answer, failed or not, so a listener that never answers holds up the rest of
    // this delivery. Thrown errors come first in `failures`, rejections after them.
    for (const result of await Promise.allSettled(pending)) {
      if (result.status === 'rejected') failures.push(result.reason);
    }
    this.callAny(any, envelope);
    this.reportOverflow(evicted);
    for (const error of failures) this.reportFailure(envelope, error);
  }

  private callAny(listeners: readonly Registration[], envelope: BusEnvelope): void {
    // Failures at once and late ones are treated alike here: noted, never raised as an event,
    // because the catch-all listeners would hear that event as well.
    const note = (error: unknown) => this.note('on-any-listener-error', error, envelope);
    for (const { listener } of listeners) callListener(listener, envelope, note, note);
  }

  private reportOverflow(droppedEvent: BusEnvelope | undefined): void {
    // A listener may have destroyed the bus during this very delivery.
    if (droppedEvent !== undefined && !this.destroyed) {
      this.deliver(this.prepare(HISTORY_OVERFLOW, { droppedEvent }));
    }
  }

  private reportFailure(originalEvent: BusEnvelope, thrown: unknown): void {
    // Three ways out: a destroyed bus can only take a note, a failure on one of the bus's own
    // events is noted to stop the recursion, and any other becomes an error event.
    if (this.destroyed) this.note('listener-error-after-destroy', thrown, originalEvent);
    else if (isInternalEvent(originalEvent.name)) {
      this.note('listener-error-recursion', thrown, originalEvent);
    } else this.deliver(this.prepare(LISTENER_ERROR, { originalEvent, error: toError(thrown) }));
  }

  /**
   * Needs no living bus: the list takes notes after `destroy` too, and forgets the oldest when
   * full.
   */
  private note(source: BusDiagnostic['source'], thrown: unknown, event?: BusEnvelope): void {
    this.diagnostics.push(
      Object.freeze({
        timestamp: Date.now(),
        source,
        ...(event !== undefined && { originalEventId: event.id }),
        error: toError(thrown),
      }),
    );
  }
}

/**
 * These names are neither copied when emitted nor given an error event when a listener fails on
 * them.
 */
function isInternalEvent(name: string): boolean {
  return name === LISTENER_ERROR || name === HISTORY_OVERFLOW;
}

/** A listener may answer later: that is not waited for, but a late failure is still heard of. */
function callListener(
  listener: BusListener,
  envelope: BusEnvelope,
  onThrow: (error: unknown) => void,
  onLateFailure: (error: unknown) => void,
): void {
  try {
    const result = listener(envelope);
    // Wrapped first, because a bare thenable need not have a `catch`.
    if (isPending(result)) Promise.resolve(result).catch(onLateFailure);
  } catch (error) {
    onThrow(error);
  }
}

function isPending(result: unknown): result is PromiseLike<unknown> {
  // The optional access covers null and undefined, the usual answers of a listener.
  return typeof (result as PromiseLike<unknown> | undefined)?.then === 'function';
}

function remove<Item>(list: Item[], item: Item | undefined): void {
  // An item that is already gone gives -1 and changes nothing, which lets an unsubscribe function
  // be called twice.
  const at = item === undefined ? -1 : list.indexOf(item);
  if (at >= 0) list.splice(at, 1);
}
