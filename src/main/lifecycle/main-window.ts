import type { DesktopApp } from '@corvel/desktop';
import type { WindowManager } from '@corvel/shell-contract';
import type { QuitGuard } from './quit-guard';

/** Makes a running client quit without asking; a process started with it does nothing else. */
export const GRACEFUL_QUIT = '--graceful-quit';

/** Opens the client's window; the guard is asked whenever it is to close. */
export function openMainWindow(windows: WindowManager, guard: QuitGuard): void {
  const main = windows.open('workspace');
  main.setCloseGuard(() => guard.allowsClose(() => main.close()));
}

/** Second starts of the program, and quitting for whatever reason. */
export function watchApplication(app: DesktopApp, windows: WindowManager, guard: QuitGuard): void {
  const quitUnasked = () => {
    guard.confirm();
    app.quit();
  };
  app.onSecondInstance((commandLine) => {
    if (commandLine.includes(GRACEFUL_QUIT)) quitUnasked();
    else if (!windows.focusAny()) windows.open('workspace');
  });
  // From the terminal or the end of the user's session. A second signal ends the process at once.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, quitUnasked);
  // Whoever started the client over a channel of theirs, and is gone, can't end it any more.
  process.once('disconnect', quitUnasked);
  app.onBeforeQuit((event) => guard.onBeforeQuit(event));
  app.onAllWindowsClosed(() => app.quit());
}
