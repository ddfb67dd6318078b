/** Every event the main process publishes: topic to payload. */
export interface Events {
  'host.window.state': { maximized: boolean };
}

export type EventTopic = keyof Events;
