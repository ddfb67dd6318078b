import type { DesktopApp } from '@corvel/desktop';
import { log } from '@corvel/log';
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
  // The end of the user's session: every process hears of it, and this one again from whoever started it.
  for (const signal of ['SIGTERM', 'SIGHUP'] as const) process.on(signal, quitUnasked);
  process.once('SIGINT', () => {
    // A second Ctrl+C ends the process at once. Left to the system, it would leave open dialogs on the screen.
    process.once('SIGINT', () => process.exit(1));
    if (guard.leavesDriveOpen())
      log.info(
        '[client] closing the encrypted drive. Ctrl+C again ends the client at once, but leaves all files of the drive readable until the next start',
      );
    quitUnasked();
  });
  // Whoever started the client over a channel of theirs, and is gone, can't end it any more.
  process.once('disconnect', quitUnasked);
  app.onBeforeQuit((event) => guard.onBeforeQuit(event));
  app.onAllWindowsClosed(() => {
    // Those that the guard didn't let go broke down, or went with their screen: nobody is left who could be asked.
    guard.stopAsking();
    app.quit();
  });
}
