/*
 * Types the window's one event and its four requests; the event and `window.state` share one
 * payload type.
 */
import type { Request } from './requests';

/**
 * `WindowEvents` spells this name out again as its key, so both must change together.
 */
export const WINDOW_STATE_TOPIC = 'host.window.state';

export interface WindowEvents {
  'host.window.state': WindowState;
}

export interface WindowState {
  maximized: boolean;
}

/** Before any event has told otherwise. */
export const INITIAL_WINDOW_STATE: WindowState = { maximized: false };

export interface WindowRequests {
  'window.minimize': Request<undefined, undefined>;
  'window.toggleMaximize': Request<undefined, undefined>;
  'window.close': Request<undefined, undefined>;
  'window.state': Request<undefined, WindowState>;
}
