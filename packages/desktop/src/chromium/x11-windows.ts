import { setTimeout as pause } from 'node:timers/promises';
import { XConnection } from './x11';

/** Whether a window is the one looked for, by its class and the process that owns it. */
type IsWanted = (className: string, pid: number) => boolean;

/** Window managers put a window into a frame of their own, so it may lie some levels deep. */
async function findWindow(display: XConnection, parent: number, isWanted: IsWanted): Promise<number | null> {
  for (const window of await display.children(parent)) {
    try {
      const className = (await display.property(window, 'WM_CLASS')).toString().split('\0')[1];
      if (className === undefined) {
        const inner = await findWindow(display, window, isWanted);
        if (inner !== null) return inner;
        continue;
      }
      const pid = await display.property(window, '_NET_WM_PID');
      if (pid.length >= 4 && isWanted(className, pid.readUInt32LE(0))) return window;
    } catch {
      // Closed while we looked.
    }
  }
  return null;
}

async function onDisplay<T>(env: NodeJS.ProcessEnv, work: (display: XConnection) => Promise<T>): Promise<T> {
  const display = await XConnection.open(env.DISPLAY ?? '', env);
  return work(display).finally(() => display.close());
}

/** Flag of the size hints that makes the smallest size count. */
const MINIMUM_SIZE = 1 << 4;

/** What isn't named stays as it is. */
export interface WindowDress {
  /** Without the window manager's title bar. */
  frameless?: boolean;
  /** In the display's own pixels. */
  smallest?: { width: number; height: number };
  /** The window that it stays above, and whose keys it gets. */
  above?: number | null;
}

/** Gives the window's number. */
export function dressWindow(
  isWanted: IsWanted,
  { frameless, smallest, above }: WindowDress,
  env: NodeJS.ProcessEnv,
): Promise<number | null> {
  return onDisplay(env, async (display) => {
    const window = await findWindow(display, display.root, isWanted);
    if (window === null) return null;
    if (frameless) {
      // Flags (here: decorations), functions, decorations, input mode, status.
      await display.setProperty(window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', [2, 0, 0, 0, 0]);
    }
    if (smallest) {
      const hints = await display.property(window, 'WM_NORMAL_HINTS');
      const values = Array.from({ length: 18 }, (_, index) =>
        hints.length >= index * 4 + 4 ? hints.readUInt32LE(index * 4) : 0,
      );
      values[0] = (values[0] ?? 0) | MINIMUM_SIZE;
      values[5] = smallest.width;
      values[6] = smallest.height;
      await display.setProperty(window, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', values);
    }
    if (above) {
      await display.setProperty(window, 'WM_TRANSIENT_FOR', 'WINDOW', [above]);
      await display.addState(window, '_NET_WM_STATE_MODAL');
    }
    return window;
  });
}

/**
 * Gives the window an icon, as `iconPixels` reads it, until `gone` settles. The browser puts one of 16 pixels in its
 * place with every document.
 */
export function keepIcon(
  window: number,
  icon: readonly number[],
  gone: Promise<void>,
  env: NodeJS.ProcessEnv,
): Promise<void> {
  return onDisplay(env, async (display) => {
    const restore = async () => {
      // Only its beginning is read, which tells it from the browser's.
      const shown = await display.property(window, '_NET_WM_ICON');
      const isOurs = icon
        .slice(0, 1024)
        .every((value, at) => at * 4 < shown.length && shown.readUInt32LE(at * 4) === value);
      if (!isOurs) await display.setProperty(window, '_NET_WM_ICON', 'CARDINAL', icon);
    };
    await display.watchProperty(window, '_NET_WM_ICON', () => void restore().catch(() => undefined));
    await restore();
    await gone;
  });
}

/** Keeps a dialog that another program shows above the window that it belongs to. */
export function keepAbove(owner: number, dialogPid: number, env: NodeJS.ProcessEnv): Promise<void> {
  return onDisplay(env, async (display) => {
    // The program takes a moment to show it.
    for (let attempt = 0; attempt < 100; attempt++) {
      const dialog = await findWindow(display, display.root, (_class, pid) => pid === dialogPid);
      const isShown = dialog !== null && (await display.property(dialog, 'WM_STATE')).length > 0;
      if (isShown) return display.setProperty(dialog, 'WM_TRANSIENT_FOR', 'WINDOW', [owner]);
      await pause(50);
    }
  });
}
