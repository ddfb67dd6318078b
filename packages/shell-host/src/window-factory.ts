import type { DesktopWindow, DesktopWindows, PageKey } from '@corvel/desktop';
import {
  type CloseGuard,
  type WindowFactory,
  type WindowKind,
  type WindowPort,
  type WindowSize,
  windowRouteHash,
} from '@corvel/shell-contract';
import { windowsPath } from '@corvel/windows-files';

export interface WindowFactoryOptions {
  windows: DesktopWindows;
  /** Bridge script and page lie in folders beside this one. */
  mainScriptDir: string;
  /** For window and taskbar. */
  iconPath?: string;
  /** The page draws its own title bar. */
  frameless?: boolean;
  /** In place of each kind's own size. */
  size?: WindowSize;
  /** Pages load from here instead of the program's files, and developer tools exist. */
  devServerUrl?: string;
  /** Opens the developer tools after the first load. Only together with `devServerUrl`. */
  autoOpenDevTools?: boolean;
}

/** Windows start hidden and show themselves maximised once their page is ready. */
export function createWindowFactory(options: WindowFactoryOptions): WindowFactory {
  const { windows, mainScriptDir, iconPath, frameless = false, devServerUrl } = options;
  return {
    create(spec) {
      const { width, height, minWidth, minHeight } = options.size ?? spec;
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
      });
      window.on('ready-to-show', () => {
        window.maximize();
        window.show();
      });
      if (devServerUrl) giveDevTools(window, options.autoOpenDevTools ?? true);
      return wrapWindow(window, (kind) => {
        if (devServerUrl) window.loadUrl(devServerUrl + windowRouteHash(kind));
        else window.loadFile(windowsPath.join(mainScriptDir, '..', 'renderer', 'index.html'), `/${kind}`);
      });
    },
  };
}

function wrapWindow(window: DesktopWindow, loadRoute: (kind: WindowKind) => void): WindowPort {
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
