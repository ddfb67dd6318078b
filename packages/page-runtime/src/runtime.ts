/*
 * Builds the bus, lifecycle host and atom registry that a page shares, and tears them down
 * together. createRuntime checks the id, creates the parts around one bus, and emits the creation
 * event once the runtime object exists. Teardown runs its steps strictly one after another,
 * collects their failures and rejects with them at the end. If a part can't be built, what exists
 * already is cleaned up in the background while the caller gets an error.
 */
import { log } from '@corvel/log';
import { createTypedAtomRegistry, type TypedAtomRegistry } from './atom-registry';
import { messageOf, toError } from './errors';
import { type BusEnvelope, EventBus } from './event-bus';
import { createLifecycleHost, type LifecycleHost, type TransitionRecord } from './lifecycle-host';
import type { AtomSnapshot } from './state-atom';

/** Everything a page's components share. */
export interface Runtime {
  readonly runtimeId: string;
  readonly bus: EventBus;
  readonly lifecycle: LifecycleHost;
  readonly atoms: TypedAtomRegistry;
  /** Every call gives the same result. */
  destroy(): Promise<void>;
  readonly destroyed: boolean;
}

export interface BeforeDestroyInfo {
  readonly runtimeId: string;
  readonly atomsSnapshot: readonly AtomSnapshot[];
  readonly busHistory: readonly BusEnvelope[];
  readonly lifecycleHistory: readonly TransitionRecord[];
  readonly timestamp: number;
}

export interface RuntimeOptions {
  runtimeId?: string;
  /** Of the bus. */
  historyCapacity?: number;
  /** Of the lifecycle host. */
  diagnosticCapacity?: number;
  onBeforeDestroy?: (info: BeforeDestroyInfo) => unknown;
}

export class RuntimeInitError extends Error {
  override readonly name = 'RuntimeInitError';
}

export interface DestroyStepError {
  step:
    | 'on-before-destroy'
    | 'atoms-dispose-all'
    | 'lifecycle-destroy'
    | 'runtime-container-destroyed-emit'
    | 'bus-destroy';
  error: Error;
}

export class RuntimeDestroyError extends AggregateError {
  override readonly name = 'RuntimeDestroyError';
  /**
   * Narrows the type only. A real field here could be initialised after super() and wipe the list
   * that AggregateError has just set.
   */
  declare readonly errors: DestroyStepError[];

  constructor(
    readonly runtimeId: string,
    errors: readonly DestroyStepError[],
  ) {
    super(errors, `runtime.destroy() encountered ${errors.length} step error(s) during cleanup`);
  }
}

export function createRuntime(options: RuntimeOptions = {}): Runtime {
  const { historyCapacity, diagnosticCapacity, onBeforeDestroy } = options;
  // Checked before any part exists, so a refused id leaves nothing to clean up.
  const runtimeId = runtimeIdOf(options.runtimeId);
  const bus = new EventBus({ historyCapacity });
  const { lifecycle, atoms } = createParts(bus, diagnosticCapacity);
  let teardown: Promise<void> | null = null;
  let destroyed = false;

  async function tearDown(): Promise<void> {
    const errors: DestroyStepError[] = [];
    // Turns a throw or a rejection into an entry in the error list, so the later steps still run.
    // Awaiting here also makes each step finish before the next one starts.
    const step = async (name: DestroyStepError['step'], run: () => unknown) => {
      try {
        await run();
      } catch (error) {
        errors.push({ step: name, error: toError(error) });
      }
    };
    if (onBeforeDestroy) {
      // Gathered before the first step, while the atoms are still live and the bus still has its
      // history.
      const info: BeforeDestroyInfo = Object.freeze({
        runtimeId,
        atomsSnapshot: atoms.snapshotAll(),
        busHistory: bus.history(),
        lifecycleHistory: lifecycle.history(),
        timestamp: Date.now(),
      });
      await step('on-before-destroy', () => onBeforeDestroy(info));
    }
    // The bus goes last, so that its listeners still hear of the end.
    await step('atoms-dispose-all', () => atoms.disposeAll());
    await step('lifecycle-destroy', () => lifecycle.destroy());
    await step('runtime-container-destroyed-emit', () => {
      bus.emit('runtime:container:destroyed', { runtimeId, timestamp: Date.now() });
    });
    await step('bus-destroy', () => bus.destroy());
    // Set before the throw below, so whoever catches the error already reads true.
    destroyed = true;
    if (errors.length > 0) throw new RuntimeDestroyError(runtimeId, errors);
  }

  const runtime: Runtime = Object.freeze({
    runtimeId,
    bus,
    lifecycle,
    atoms,
    destroy() {
      // The promise is kept even if it rejects: a failed teardown is not retried, and later
      // callers get the same error.
      teardown ??= tearDown();
      return teardown;
    },
    // Has to be a getter: a plain property of the frozen object would stay false for good.
    get destroyed() {
      return destroyed;
    },
  });
  bus.emit('runtime:container:created', { runtimeId, timestamp: Date.now() });
  return runtime;
}

function runtimeIdOf(given: unknown): string {
  // Only undefined gets a random id; null fails the next test, as it is not a string.
  if (given === undefined) return crypto.randomUUID();
  if (typeof given !== 'string') throw new RuntimeInitError('createRuntime: runtimeId must be a string');
  const runtimeId = given.trim();
  if (runtimeId === '') throw new RuntimeInitError('createRuntime: runtimeId must be non-empty after trim');
  return runtimeId;
}

function createParts(
  bus: EventBus,
  diagnosticCapacity: number | undefined,
): { lifecycle: LifecycleHost; atoms: TypedAtomRegistry } {
  // Declared outside the try so that the catch can tell whether the host was created before the
  // failure.
  let lifecycle: LifecycleHost | undefined;
  try {
    lifecycle = createLifecycleHost({ bus, diagnosticCapacity });
    return { lifecycle, atoms: createTypedAtomRegistry(bus) };
  } catch (cause) {
    // Nothing waits for this cleanup, because createRuntime is synchronous and throws first. The
    // first catch turns a failed lifecycle cleanup into a normal result, so the bus is destroyed
    // either way.
    const ended = lifecycle?.destroy() ?? Promise.resolve();
    ended
      .catch((error: unknown) => log.warn('[createRuntime] lifecycle cleanup failed', error))
      .then(() => bus.destroy())
      .catch((error: unknown) => log.warn('[createRuntime] bus cleanup failed', error));
    throw new RuntimeInitError(`createRuntime failed: ${messageOf(cause)}`, { cause });
  }
}
