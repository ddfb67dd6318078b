import type { Desktop } from '@corvel/desktop';
import { IPC } from '@corvel/shell-contract';
import { EventBridge } from '@corvel/shell-host';
import { type WindowsFiles, windowsFiles } from '@corvel/windows-files';
import type { Events } from '#shared/events';
import { type Environment, readEnvironment } from './environment';
import { createPickers, type Pickers } from './user-files/pickers';

/** The machine and the way to the pages: what the composition root hands to each area's wiring. */
export interface ClientContext {
  desktop: Desktop;
  files: WindowsFiles;
  /** Publishes to every page. */
  events: EventBridge<Events>;
  env: Environment;
  pickers: Pickers;
}

export function createContext(desktop: Desktop): ClientContext {
  return {
    desktop,
    files: windowsFiles,
    events: new EventBridge<Events>(toPages(desktop), `client-bus-${Date.now().toString(36)}`),
    env: readEnvironment(process.env, desktop.app),
    pickers: createPickers(desktop),
  };
}

/** Sends an event's envelope as it is. */
export function toPages({ channels }: Pick<Desktop, 'channels'>): (event: unknown) => void {
  return (event) => channels.broadcast(IPC.event, event);
}
