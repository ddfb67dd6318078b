import type { BusEnvelope } from './event-bus';
import type { LifecyclePhase, TransitionPayload } from './lifecycle-host';
import type { AtomChange } from './state-atom';

type TransitionEvents = Record<`lifecycle:${LifecyclePhase}:${'enter' | 'exit'}`, TransitionPayload>;

/** Names and payloads on the page's bus. */
export interface BusEvents extends TransitionEvents {
  /** A listener of the original event failed. */
  'eventbus:listener:error': { originalEvent: BusEnvelope; error: Error };
  'eventbus:history:overflow': { droppedEvent: BusEnvelope };
  'runtime:container:created': { runtimeId: string; timestamp: number };
  'runtime:container:destroyed': { runtimeId: string; timestamp: number };
  [change: `state:${string}:change`]: AtomChange;
  /** What became of an event of the main process. */
  [step: `projection:${string}:${string}`]: { topic: string; [detail: string]: unknown };
}

export type BusEventName = keyof BusEvents & string;
