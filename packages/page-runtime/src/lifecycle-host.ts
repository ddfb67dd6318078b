/*
 * Moves a host through a fixed graph of phases, one transition at a time, and tells an event bus
 * about each. A trigger passes the gates that throw at once; the run then checks step and payload,
 * announces the start, awaits the enter and exit handlers, announces the end and only then changes
 * the current phase. Runs that pass the checks land in a bounded history, and errors in a bounded
 * list of diagnostics. Destruction is final: it waits for a running transition, skips the table of
 * legal steps and leaves the host inert.
 */
import { BoundedList } from './bounded-list';
import { messageOf } from './errors';
import type { EventBus } from './event-bus';

export const LIFECYCLE_PHASES = Object.freeze([
  'spawn',
  'activate',
  'suspend',
  'resume',
  'recover',
  'complete',
  'abort',
  'destroy',
] as const);

export type LifecyclePhase = (typeof LIFECYCLE_PHASES)[number];

/**
 * Legal steps for `trigger`. After "suspend", for example, "activate" is refused: the way back
 * leads through "resume" or "recover". `destroy()` does not consult this table, so it also works
 * from "spawn", which does not list "destroy".
 */
const NEXT: Readonly<Record<LifecyclePhase, readonly LifecyclePhase[]>> = {
  spawn: ['activate'],
  activate: ['suspend', 'complete', 'abort', 'destroy'],
  suspend: ['resume', 'recover', 'abort', 'destroy'],
  resume: ['activate', 'recover', 'abort', 'destroy'],
  recover: ['activate', 'recover', 'abort', 'destroy'],
  complete: ['destroy'],
  abort: ['destroy'],
  destroy: [],
};

export interface TriggerPayload {
  reason?: string;
  /**
   * Must be something `structuredClone` accepts, so a function in it refuses the transition.
   */
  ctx?: unknown;
  /** Needed for "recover", refused for any other phase. */
  checkpoint?: unknown;
}

export interface TransitionPayload extends TriggerPayload {
  prev: LifecyclePhase | null;
  next: LifecyclePhase;
}

export interface TransitionResult {
  prev: LifecyclePhase | null;
  next: LifecyclePhase;
  sequenceEnter: number;
  sequenceExit: number;
  handlerCount: number;
  errorCount: number;
  /**
   * Handler errors of this transition alone, in the order they happened; `errorCount` is their
   * number.
   */
  diagnostics: readonly LifecycleDiagnostic[];
}

export interface TransitionRecord {
  readonly prev: LifecyclePhase | null;
  readonly next: LifecyclePhase;
  /**
   * A transition refused by the checks gets no record at all; "failed" means it had begun.
   */
  readonly status: 'completed' | 'failed';
  /** -1 when the start was never announced. */
  readonly sequenceEnter: number;
  /**
   * Null when the transition failed before its end was announced.
   */
  readonly sequenceExit: number | null;
  readonly timestamp: number;
  /**
   * Counts failed handlers only, so a transition that fails because an announcement throws can be
   * recorded with 0.
   */
  readonly errorCount: number;
}

export interface LifecycleDiagnostic {
  readonly timestamp: number;
  readonly source:
    | 'illegal-transition'
    | 'checkpoint-clone-failed'
    | 'ctx-clone-failed'
    | 'handler-error'
    | 'transition-fatal'
    | 'reentrancy-rejected'
    | 'destroyed-call'
    | 'abort-signal';
  readonly phase?: LifecyclePhase;
  readonly stage?: Stage;
  /** A plain record, never the error object. */
  readonly error?: PlainError;
  readonly meta?: Readonly<Record<string, unknown>>;
}

export interface PlainError {
  name: string;
  message: string;
  stack?: string;
  cause?: { name: string; message: string };
}

/**
 * The returned value is ignored but awaited, so a handler that returns a promise holds up the
 * transition.
 */
export type LifecycleHandler = (transition: Readonly<TransitionPayload>) => unknown;
type Stage = 'enter' | 'exit';

export class LifecycleInitError extends Error {
  override readonly name = 'LifecycleInitError';
}
export class LifecycleStateError extends Error {
  override readonly name = 'LifecycleStateError';
}
/**
 * Covers an unwanted checkpoint and a checkpoint or ctx that cannot be cloned. A missing
 * checkpoint is a LifecycleStateError instead.
 */
export class LifecycleCheckpointError extends Error {
  override readonly name = 'LifecycleCheckpointError';
}
/**
 * Carries what the handler threw as its `cause`.
 */
export class LifecycleSpawnError extends Error {
  override readonly name = 'LifecycleSpawnError';
}
export class LifecycleDestroyedError extends Error {
  override readonly name = 'LifecycleDestroyedError';
}

const DEFAULT_CAPACITY = 64;
/**
 * Entries are never taken out, so a bus stays claimed after its host is destroyed. Being weak, the
 * set does not keep a bus alive.
 */
const busesWithHost = new WeakSet<EventBus>();

export interface LifecycleHostOptions {
  bus: EventBus;
  historyCapacity?: number;
  diagnosticCapacity?: number;
}

export function createLifecycleHost(options: LifecycleHostOptions): LifecycleHost {
  if (!options) throw new LifecycleInitError('createLifecycleHost: options is required');
  if (!options.bus) throw new LifecycleInitError('createLifecycleHost: options.bus is required');
  if (busesWithHost.has(options.bus)) {
    throw new LifecycleInitError(
      'createLifecycleHost: bus already has a LifecycleHost attached (INV-023-13).',
    );
  }
  busesWithHost.add(options.bus);
  const host = new LifecycleHost(options);
  // Freezing stops callers from adding or replacing properties on the host. Private fields are not
  // affected, so its state can still change.
  Object.freeze(host);
  return host;
}

/** Moves through the phases one transition at a time and announces each at its start and at its end. */
export class LifecycleHost {
  readonly #bus: EventBus;
  readonly #history: BoundedList<TransitionRecord>;
  readonly #diagnostics: BoundedList<LifecycleDiagnostic>;
  /**
   * The lists in these maps are replaced, never changed in place, so a running transition keeps
   * the handlers it started with.
   */
  readonly #handlers: Record<Stage, Map<LifecyclePhase, LifecycleHandler[]>> = {
    enter: new Map(),
    exit: new Map(),
  };
  /**
   * Changes only when a transition completes; a refused or failed one leaves it as it was.
   */
  #current: LifecyclePhase | null = null;
  #inFlight: LifecyclePhase | null = null;
  /** The transition in flight, or the last one. */
  #settled: Promise<unknown> = Promise.resolve();
  /**
   * Set by the first `destroy()` and never cleared. It also serves as the flag that makes
   * `trigger` refuse.
   */
  #destroying: Promise<void> | null = null;
  #inert = false;

  constructor({ bus, historyCapacity, diagnosticCapacity }: LifecycleHostOptions) {
    this.#bus = bus;
    this.#history = new BoundedList(capacityOf(historyCapacity));
    this.#diagnostics = new BoundedList(capacityOf(diagnosticCapacity));
  }

  get inert(): boolean {
    return this.#inert;
  }

  current(): LifecyclePhase | null {
    return this.#current;
  }

  /** Target of the transition under way; `current` still gives the phase before it. */
  inFlight(): LifecyclePhase | null {
    return this.#inFlight;
  }

  status(): Readonly<{ current: LifecyclePhase | null; inFlight: LifecyclePhase | null; inert: boolean }> {
    return Object.freeze({ current: this.#current, inFlight: this.#inFlight, inert: this.#inert });
  }

  history(): readonly TransitionRecord[] {
    return this.#history.list();
  }

  getDiagnostics(): readonly LifecycleDiagnostic[] {
    return this.#diagnostics.list();
  }

  /** Throws at once while another transition is under way; every other refusal fails the result. */
  trigger(phase: LifecyclePhase, payload: TriggerPayload = {}): Promise<TransitionResult> {
    // Must come before the next check: `#destroying` stays set after the end, so in the other
    // order an inert host would report a pending destruction.
    if (this.#inert) throw new LifecycleDestroyedError('trigger: host is inert (INV-023-4).');
    if (this.#destroying !== null) {
      throw new LifecycleDestroyedError(
        'trigger: host.destroy() requested; cannot trigger new transitions (INV-023-7 destroy mode).',
      );
    }
    // The run sets `#inFlight` before it first awaits, so of two calls made in a row the second is
    // caught here.
    if (this.#inFlight !== null) {
      const meta = { attemptedPhase: phase, currentInFlight: this.#inFlight };
      this.#note('reentrancy-rejected', { phase, meta });
      throw new LifecycleStateError(
        `trigger('${phase}'): another transition is in flight ('${this.#inFlight}') (INV-023-7).`,
      );
    }
    // The run is async, so its refusals of step or payload reach the caller as a rejected promise.
    return this.#start(phase, payload, false);
  }

  onPhase(phase: LifecyclePhase, handler: LifecycleHandler, options: { stage?: string } = {}): () => void {
    // Handlers can still be added while a destruction is pending. One for "destroy" takes part if
    // it is there before that transition reads its list.
    if (this.#inert) {
      this.#note('destroyed-call', { meta: { api: 'onPhase' } });
      throw new LifecycleDestroyedError('onPhase: host already inert (INV-023-4 / INV-023-8).');
    }
    if (!LIFECYCLE_PHASES.includes(phase)) {
      throw new LifecycleStateError(`onPhase: unknown phase '${phase}' (INV-023-1).`);
    }
    const handlers = this.#handlers[stageOf(options)];
    handlers.set(phase, [...(handlers.get(phase) ?? []), handler]);
    // The same function may be registered twice. Without this flag, calling one remover twice
    // would take out both registrations.
    let removed = false;
    return () => {
      if (!removed) this.offPhase(phase, handler, options);
      removed = true;
    };
  }

  /**
   * Removes the first match for this phase and stage, and does nothing if there is none.
   */
  offPhase(phase: LifecyclePhase, handler: LifecycleHandler, options: { stage?: string } = {}): void {
    const handlers = this.#handlers[stageOf(options)];
    const list = handlers.get(phase) ?? [];
    const at = list.indexOf(handler);
    if (at >= 0) handlers.set(phase, list.toSpliced(at, 1));
  }

  /** Destroys the host once the signal fires. */
  observe(signal: AbortSignal): () => void {
    if (this.#inert) return () => undefined;
    // A signal that has already fired sends no further abort event, so a listener alone would wait
    // for good.
    if (signal.aborted) {
      this.#note('abort-signal', { meta: { reason: 'already-aborted' } });
      void this.destroy();
      return () => undefined;
    }
    const onAbort = () => {
      this.#note('abort-signal', {});
      void this.destroy();
    };
    signal.addEventListener('abort', onAbort, { once: true });
    // Stops listening only; a destruction already begun goes on.
    return () => signal.removeEventListener('abort', onAbort);
  }

  /** Never fails. Waits for a transition under way. */
  destroy(): Promise<void> {
    // Begun a moment later: whoever is told of it may call this again.
    this.#destroying ??= Promise.resolve().then(() => this.#destroyOnce());
    return this.#destroying;
  }

  async #destroyOnce(): Promise<void> {
    // No new transition can begin by now, because `trigger` refuses from the moment `destroy()` is
    // called. A failure of the running one is noted and does not prevent the end.
    if (this.#inFlight !== null) {
      await this.#settled.catch((error: unknown) => {
        this.#note('transition-fatal', { error, meta: { phase: 'pre-destroy-settle' } });
      });
    }
    // "destroy" may already have been reached through `trigger`; then only the inert mark is left
    // to set.
    if (this.#current !== 'destroy') {
      await this.#start('destroy', { reason: 'host.destroy()' }, true).catch((error: unknown) => {
        this.#note('transition-fatal', { phase: 'destroy', error, meta: { where: 'destroy-mode-fatal' } });
      });
    }
    // Reached even when the last transition failed, since its error is caught above.
    this.#inert = true;
  }

  #start(phase: LifecyclePhase, payload: TriggerPayload, isDestroying: boolean): Promise<TransitionResult> {
    const transition = this.#run(phase, payload, isDestroying);
    // Stored once the synchronous part of the run is over. A `destroy()` called from within that
    // part looks here a microtask later, so it finds this promise.
    this.#settled = transition;
    return transition;
  }

  async #run(
    next: LifecyclePhase,
    payload: TriggerPayload,
    isDestroying: boolean,
  ): Promise<TransitionResult> {
    // Both checks come before anything is announced or marked in flight, so a refusal leaves no
    // trace in phase or history.
    const prev = this.#current;
    if (!isDestroying) this.#assertLegal(prev, next);
    this.#assertPayload(next, payload);

    const { reason, ctx, checkpoint } = payload;
    // Both lists are fixed here: handlers added or removed during the transition count from the
    // next one. Exit handlers run last registered first, so A, B run as B, A.
    const enterHandlers = this.#handlers.enter.get(next) ?? [];
    const exitHandlers = (this.#handlers.exit.get(next) ?? []).toReversed();
    const failures: LifecycleDiagnostic[] = [];
    let sequenceEnter = -1;
    let sequenceExit: number | null = null;
    // Reads the sequence numbers when called, so it must come after they are set.
    const record = (status: TransitionRecord['status']) => {
      const errorCount = failures.length;
      const timestamp = Date.now();
      this.#history.push(
        Object.freeze({ prev, next, status, sequenceEnter, sequenceExit, timestamp, errorCount }),
      );
    };
    // Also without handlers it takes a moment: a transition is never over before `trigger` has returned.
    const runHandlers = async (
      handlers: readonly LifecycleHandler[],
      stage: Stage,
      event: TransitionPayload,
    ) => {
      for (const handler of handlers) {
        try {
          await handler(event);
        } catch (error) {
          failures.push(this.#note('handler-error', { phase: next, stage, error }));
          // Failures are otherwise counted and passed over. While entering "spawn" the first one
          // ends the transition, and the remaining handlers do not run.
          if (next === 'spawn' && stage === 'enter' && !isDestroying) {
            throw new LifecycleSpawnError(`spawn handler failed: ${messageOf(error)}`, { cause: error });
          }
        }
      }
    };

    // Set before the first announcement, so that a listener which triggers in turn is refused.
    this.#inFlight = next;
    try {
      // Spreading `false` adds nothing, so listeners find no `reason` or `ctx` key when none was
      // given.
      const entered = this.#bus.emit(`lifecycle:${next}:enter`, {
        prev,
        next,
        ...(reason !== undefined && { reason }),
        ...(ctx !== undefined && { ctx }),
        ...(next === 'recover' && { checkpoint }),
      });
      sequenceEnter = entered.sequence;
      // Handlers and the exit event get the payload that the bus returned, not the caller's
      // object.
      await runHandlers(enterHandlers, 'enter', entered.payload);
      await runHandlers(exitHandlers, 'exit', entered.payload);
      // Announced before the phase changes, so a listener that reads `current()` at once still
      // sees the previous phase.
      sequenceExit = this.#bus.emit(`lifecycle:${next}:exit`, entered.payload).sequence;
      this.#current = next;
      record('completed');
      return {
        prev,
        next,
        sequenceEnter,
        sequenceExit,
        handlerCount: enterHandlers.length + exitHandlers.length,
        errorCount: failures.length,
        diagnostics: failures,
      };
    } catch (error) {
      // A spawn failure was already noted as a handler error; this avoids a second entry for it.
      if (!(error instanceof LifecycleSpawnError)) {
        this.#note('transition-fatal', { phase: next, error, meta: { where: 'unified-catch' } });
      }
      // The phase stays where it was, so a failed first spawn leaves null and "spawn" is legal
      // again.
      record('failed');
      throw error;
    } finally {
      // Cleared before the caller's promise settles, so code that awaits it can trigger the next
      // phase at once.
      this.#inFlight = null;
    }
  }

  /**
   * Notes a refusal before throwing it. From "activate", for example, "complete" passes and
   * "resume" throws; from null only "spawn" passes.
   */
  #assertLegal(prev: LifecyclePhase | null, next: LifecyclePhase): void {
    if (prev === null && next !== 'spawn') {
      const meta = { reason: 'only spawn allowed before any phase' };
      this.#note('illegal-transition', { phase: next, meta });
      throw new LifecycleStateError(
        `trigger('${next}'): only 'spawn' is allowed before any phase (INV-023-2).`,
      );
    }
    if (prev !== null && !NEXT[prev].includes(next)) {
      this.#note('illegal-transition', { phase: next, meta: { from: prev, to: next } });
      throw new LifecycleStateError(
        `trigger('${next}'): transition from '${prev}' to '${next}' is not legal (INV-023-2).`,
      );
    }
  }

  /**
   * Only `undefined` counts as absent, so null is accepted as a checkpoint for "recover" and
   * refused elsewhere.
   */
  #assertPayload(next: LifecyclePhase, { ctx, checkpoint }: TriggerPayload): void {
    if (next === 'recover' && checkpoint === undefined) {
      throw new LifecycleStateError("trigger('recover'): payload.checkpoint is required (INV-023-11).");
    }
    if (next !== 'recover' && checkpoint !== undefined) {
      this.#note('illegal-transition', { phase: next, meta: { reason: 'checkpoint-not-allowed' } });
      throw new LifecycleCheckpointError(
        `trigger('${next}'): checkpoint is only legal when next === 'recover' (INV-023-11).`,
      );
    }
    for (const [what, value] of Object.entries({ checkpoint, ctx })) {
      try {
        // The copy is dropped: this only tests whether one can be made. An absent value is
        // `undefined`, which clones without error.
        structuredClone(value);
      } catch (error) {
        this.#note(`${what as 'checkpoint' | 'ctx'}-clone-failed`, { phase: next, error });
        throw new LifecycleCheckpointError(
          `trigger('${next}'): ${what} is not cloneable: ${messageOf(error)}`,
        );
      }
    }
  }

  /**
   * Takes the raw error out of the details, so that only its plain form is kept. Returns the
   * frozen record because a run also collects its own handler errors.
   */
  #note(
    source: LifecycleDiagnostic['source'],
    { error, ...details }: Pick<LifecycleDiagnostic, 'phase' | 'stage' | 'meta'> & { error?: unknown },
  ): LifecycleDiagnostic {
    const record = Object.freeze({
      timestamp: Date.now(),
      source,
      ...details,
      ...(error !== undefined && { error: plainError(error) }),
    });
    this.#diagnostics.push(record);
    return record;
  }
}

/**
 * Gives a whole number of at least 1: 2.9 becomes 2 and 0.5 becomes 1, while 0, negative numbers,
 * NaN and a missing value give the default of 64.
 */
function capacityOf(given: number | undefined): number {
  return typeof given === 'number' && given > 0 ? Math.max(1, Math.floor(given)) : DEFAULT_CAPACITY;
}

/**
 * A missing stage means "enter"; any other text than "enter" counts as "exit".
 */
function stageOf({ stage = 'enter' }: { stage?: string }): Stage {
  return stage === 'enter' ? 'enter' : 'exit';
}

/**
 * Something thrown that is not an Error becomes its text: throwing 'x' gives the message 'x' under
 * the name "NonErrorThrown". A cause is kept one level deep, without its stack, and only if it is
 * an Error.
 */
function plainError(thrown: unknown): PlainError {
  if (!(thrown instanceof Error)) return { name: 'NonErrorThrown', message: String(thrown) };
  const { name, message, stack, cause } = thrown;
  return {
    name,
    message,
    ...(typeof stack === 'string' && { stack }),
    ...(cause instanceof Error && { cause: { name: cause.name, message: cause.message } }),
  };
}
