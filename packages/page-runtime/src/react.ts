/*
 * Connects a runtime to React through a context, and its atoms and lifecycle phase through
 * external-store subscriptions. A provider passes on a given runtime or makes one in an effect and
 * destroys it on unmount. The hooks depend on stable snapshots: slices are cached per atom value,
 * and each lifecycle host has one shared phase store, so that drawing again neither loops nor
 * subscribes anew.
 */
import { log } from '@corvel/log';
import {
  createContext,
  createElement,
  type ReactNode,
  useContext,
  useEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { LIFECYCLE_PHASES, type LifecycleHost, type LifecyclePhase } from './lifecycle-host';
import type { Runtime } from './runtime';
import type { StateAtom } from './state-atom';

/**
 * Null means that no provider stands above, which `useRuntime` turns into an error.
 */
export const CvlRuntimeContext = createContext<Runtime | null>(null);

export class ProviderMissingError extends Error {
  override readonly name = 'ProviderMissingError';

  constructor(readonly hookName: string) {
    super(
      `[@corvel/page-runtime/react] ${hookName}() called outside <RuntimeProvider>. Wrap the component tree in a RuntimeProvider, given either a runtime or a factory that calls createRuntime.`,
    );
  }
}

interface FactoryProps {
  /** Taken from the first render. */
  factory: () => Runtime;
  /** Shown until the runtime is there. */
  fallback?: ReactNode;
  onDestroyError?: (error: unknown) => void;
  children?: ReactNode;
}

export function RuntimeProvider(props: { runtime: Runtime; children?: ReactNode } | FactoryProps): ReactNode {
  // Decided by the presence of the key, not its value. A runtime passed in stays the caller's:
  // nothing here destroys it.
  if ('runtime' in props) {
    return createElement(CvlRuntimeContext, { value: props.runtime }, props.children);
  }
  return createElement(FactoryRuntimeProvider, props);
}
RuntimeProvider.displayName = 'RuntimeProvider';

/** Owns the runtime it makes: the runtime ends when the component goes. */
export function FactoryRuntimeProvider({
  factory,
  fallback = null,
  onDestroyError = (error) => log.error('[page-runtime] destroy failed', error),
  children,
}: FactoryProps): ReactNode {
  // The runtime is made in an effect, so the first drawing always shows the fallback.
  const [runtime, setRuntime] = useState<Runtime | null>(null);
  const firstFactory = useRef(factory);
  // Refreshed after each drawing, so the cleanup below calls the latest callback without the
  // effect having to run again and replace the runtime.
  const latestOnDestroyError = useRef(onDestroyError);
  useEffect(() => {
    latestOnDestroyError.current = onDestroyError;
  });

  // Development mode mounts twice: each mounting gets a runtime of its own, since the first one is destroyed.
  useEffect(() => {
    const made = firstFactory.current();
    setRuntime(made);
    return () => {
      // React does not wait for a cleanup, so a failed destruction can only be reported through
      // the callback.
      made.destroy().catch((error: unknown) => latestOnDestroyError.current(error));
    };
  }, []);

  return runtime === null ? fallback : createElement(CvlRuntimeContext, { value: runtime }, children);
}
FactoryRuntimeProvider.displayName = 'FactoryRuntimeProvider';

export function useRuntime(): Runtime {
  const runtime = useContext(CvlRuntimeContext);
  if (runtime === null) throw new ProviderMissingError('useRuntime');
  return runtime;
}

export function useAtomValue<Value>(atom: StateAtom<Value>): Value {
  // Both functions are passed bare, so an atom's `subscribe` and `get` must work without `this`.
  return useSyncExternalStore(atom.subscribe, atom.get);
}

/** Draws again only when the slice changes by `equals`. */
export function useAtomSelector<Value, Slice>(
  atom: StateAtom<Value>,
  selector: (value: Value) => Slice,
  equals: (a: Slice, b: Slice) => boolean = Object.is,
): Slice {
  // The slice last put on screen. It carries over to a new `read`, whose own cache starts empty.
  const drawn = useRef<{ slice: Slice } | null>(null);
  const read = useMemo(() => {
    let last: { value: Value; slice: Slice } | null = null;
    return () => {
      const value = atom.get();
      // React reads the snapshot repeatedly and expects the same result while the store is
      // unchanged. A selector that builds new objects would otherwise cause endless drawing.
      if (last !== null && Object.is(last.value, value)) return last.slice;
      const slice = selector(value);
      // A selector written in place is a new function at each drawing; what is on screen outlives it.
      const known = last ?? drawn.current;
      // An equal slice is replaced by the known one. If `{ text: 'one' }` is built again, the
      // older object is returned, and React sees no change.
      last = { value, slice: known !== null && equals(known.slice, slice) ? known.slice : slice };
      return last.slice;
    };
  }, [atom, selector, equals]);
  const slice = useSyncExternalStore(atom.subscribe, read);
  // Done in an effect, so a drawing that React throws away does not count as shown.
  useEffect(() => {
    drawn.current = { slice };
  }, [slice]);
  return slice;
}

/** Null before the first phase. */
export function useLifecyclePhase(): LifecyclePhase | null {
  const { subscribe, getPhase } = phaseStoreOf(useRuntime());
  return useSyncExternalStore(subscribe, getPhase);
}

interface PhaseStore {
  subscribe(listener: () => void): () => void;
  getPhase(): LifecyclePhase | null;
}

/**
 * One store for each host keeps `subscribe` the same function between drawings; a new one would
 * make React subscribe again each time.
 */
const phaseStores = new WeakMap<LifecycleHost, PhaseStore>();

function phaseStoreOf(runtime: Runtime): PhaseStore {
  const known = phaseStores.get(runtime.lifecycle);
  if (known) return known;
  const store = createPhaseStore(runtime);
  phaseStores.set(runtime.lifecycle, store);
  return store;
}

/** Listens to the bus only while somebody listens to it, and tells of a run of announcements once. */
function createPhaseStore({ bus, lifecycle }: Runtime): PhaseStore {
  // Each subscription gets an object of its own, so the same listener subscribed twice counts as
  // two.
  const listeners = new Set<{ call: () => void }>();
  let stopListening: (() => void)[] = [];
  let isScheduled = false;

  function onAnnouncement(): void {
    if (isScheduled) return;
    isScheduled = true;
    // The exit event comes before the host changes its phase. Listeners called at once would read
    // the old phase; a microtask later the new one is in place.
    queueMicrotask(() => {
      isScheduled = false;
      // Goes through a copy, since a listener may subscribe or unsubscribe while it is called.
      for (const { call } of [...listeners]) call();
    });
  }

  return {
    getPhase: () => lifecycle.current(),
    subscribe(listener) {
      const entry = { call: listener };
      // The first listener starts 16 bus subscriptions, two for each of the 8 phases; later
      // listeners share them.
      if (listeners.size === 0) {
        stopListening = LIFECYCLE_PHASES.flatMap((phase) => [
          bus.on(`lifecycle:${phase}:enter`, onAnnouncement),
          bus.on(`lifecycle:${phase}:exit`, onAnnouncement),
        ]);
      }
      listeners.add(entry);
      return () => {
        // A second call finds its entry gone and does nothing. Only the removal of the last
        // listener ends the bus subscriptions.
        if (!listeners.delete(entry) || listeners.size > 0) return;
        for (const stop of stopListening) stop();
        stopListening = [];
      };
    },
  };
}
