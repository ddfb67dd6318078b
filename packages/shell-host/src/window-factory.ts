import type { DesktopWindow, DesktopWindows, PageKey } from '@corvel/desktop';
import {
  type CloseGuard,
  RENDERER_SECURITY_BASELINE,
  type WindowFactory,
  type WindowKind,
  type WindowPort,
  type WindowSize,
  windowRouteHash,
} from '@corvel/shell-contract';
import { windowsPath } from '@corvel/windows-files';

/** What the factory makes its windows from. */
export interface WindowFactoryBase {
  windows: DesktopWindows;
  /** Bridge script and page lie in folders beside this one. */
  mainScriptDir: string;
  /** Pages load from here instead of the program's files, and developer tools exist. */
  devServerUrl?: string;
}

export interface WindowFactoryOptions {
  /** For window and taskbar. */
  iconPath?: string;
  /** The page draws its own title bar. */
  frameless?: boolean;
  /** In place of each kind's own size. */
  size?: WindowSize;
  /** Opens the developer tools after the first load, if there are any; true when not given. */
  autoOpenDevTools?: boolean;
}

/** Windows start hidden and show themselves maximised once their page is ready. A bare text is the icon's path. */
export function createWindowFactory(
  { windows, mainScriptDir, devServerUrl }: WindowFactoryBase,
  options: WindowFactoryOptions | string = {},
): WindowFactory {
  const {
    iconPath,
    frameless = false,
    size,
    autoOpenDevTools = true,
  }: WindowFactoryOptions = typeof options === 'string' ? { iconPath: options } : options;
  return {
    create(spec) {
      const { width, height, minWidth, minHeight } = size ?? spec;
      const window = windows.create({
        width,
        height,
        minWidth,
        minHeight,
        frameless,
        hidden: true,
        title: 'Corvel',
        ...(iconPath !== undefined && { icon: iconPath }),
        bridgeScript: windowsPath.join(mainScriptDir, '..', 'bridge', 'bridge.js'),
        security: RENDERER_SECURITY_BASELINE,
      });
      window.on('ready-to-show', () => {
        window.maximize();
        window.show();
      });
      if (devServerUrl) giveDevTools(window, autoOpenDevTools);
      return wrapWindow(window, (kind) => {
        if (devServerUrl) window.loadUrl(devServerUrl + windowRouteHash(kind));
        else window.loadFile(windowsPath.join(mainScriptDir, '..', 'renderer', 'index.html'), `/${kind}`);
      });
    },
  };
}

export function wrapWindow(window: DesktopWindow, loadRoute: (kind: WindowKind) => void): WindowPort {
  let guard: CloseGuard | undefined;
  window.onClose((event) => {
    if (guard && !guard()) event.cancel();
  });
  const once = (event: 'loaded' | 'closed', callback: () => void) => {
    const end = window.on(event, () => {
      end();
      callback();
    });
  };
  return {
    isDestroyed: () => window.isDestroyed(),
    isMinimized: () => window.isMinimized(),
    restore: () => window.restore(),
    focus: () => window.focus(),
    show: () => window.show(),
    close: () => window.close(),
    loadRoute,
    onReady: (callback) => once('loaded', callback),
    onClosed: (callback) => once('closed', callback),
    setCloseGuard: (next) => {
      guard = next;
    },
  };
}

function giveDevTools(window: DesktopWindow, autoOpen: boolean): void {
  const { devTools } = window;
  if (autoOpen) {
    const end = window.on('loaded', () => {
      end();
      devTools.open();
    });
  }
  devTools.onKey((key) => {
    if (!togglesDevTools(key)) return;
    if (devTools.isOpen()) devTools.close();
    else devTools.open();
  });
}

function togglesDevTools({ key, shift, control, meta }: PageKey): boolean {
  return key === 'F12' || (key.toLowerCase() === 'i' && shift && (control || meta));
}
