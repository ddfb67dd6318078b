/*
 * Serves the page's own window controls and the question whether the window is maximized. Each
 * request looks its window up anew from the sender's page id. When there is no such window, the
 * actions do nothing and the state request answers with the initial state.
 */
import type { DesktopWindow, DesktopWindows } from '@corvel/desktop';
import type { CallContext } from '@corvel/shell-contract';
import { INITIAL_WINDOW_STATE } from '#shared/window-state';
import type { Handlers } from './frame';

/** Every method acts on the window whose page sent the request. */
export function windowHandlers(windows: Pick<DesktopWindows, 'byPage'>): Handlers<'window'> {
  // The id comes from the call context, not the parameters, so a page can't name another window.
  const senderWindow = ({ senderPageId }: CallContext): DesktopWindow | undefined =>
    senderPageId === undefined ? undefined : windows.byPage(senderPageId);

  return {
    'window.minimize': (_params, context) => {
      senderWindow(context)?.minimize();
    },
    'window.toggleMaximize': (_params, context) => {
      const window = senderWindow(context);
      // A missing window also lands in the else branch, where the optional call does nothing.
      if (window?.isMaximized()) window.unmaximize();
      else window?.maximize();
    },
    'window.close': (_params, context) => {
      senderWindow(context)?.close();
    },
    'window.state': (_params, context) => {
      const window = senderWindow(context);
      return window ? { maximized: window.isMaximized() } : INITIAL_WINDOW_STATE;
    },
  };
}
