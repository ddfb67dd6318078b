import type { Desktop } from '@corvel/desktop';
import type { EventBridge } from '@corvel/shell-host';
import type { WindowsFiles } from '@corvel/windows-files';
import type { Events } from '#shared/events';
import type { Environment } from './environment';
import type { Pickers } from './pickers';

/** The machine and the way to the pages: what the composition root hands to each area's wiring. */
export interface ClientContext {
  desktop: Desktop;
  files: WindowsFiles;
  /** Publishes to every page. */
  events: EventBridge<Events>;
  env: Environment;
  pickers: Pickers;
}
