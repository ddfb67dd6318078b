import type { CardEvents } from './card';

/** Every event the main process publishes: topic to payload. */
export interface Events extends CardEvents {
  'host.window.state': { maximized: boolean };
}

export type EventTopic = keyof Events;
