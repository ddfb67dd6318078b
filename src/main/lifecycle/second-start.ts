import type { WindowManager } from '@corvel/shell-contract';
import type { QuitGuard } from './quit-guard';

/** Makes a running client quit without asking; a process started with it does nothing else. */
export const GRACEFUL_QUIT = '--graceful-quit';

/** The program was started again while this instance runs. */
export function onSecondStart(
  commandLine: readonly string[],
  { guard, quit, windows }: { guard: QuitGuard; quit: () => void; windows: WindowManager },
): void {
  if (commandLine.includes(GRACEFUL_QUIT)) {
    guard.confirm();
    quit();
  } else if (!windows.focusAny()) windows.open('workspace');
}
