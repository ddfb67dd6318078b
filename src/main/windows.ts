/*
 * Builds the manager of the client's frameless windows and publishes an event whenever one of them
 * is maximised or restored. The listener for new windows is registered before the manager is made,
 * so that its first window is covered too.
 */
import { WindowManager } from '@corvel/shell-contract';
import { createWindowFactory } from '@corvel/shell-host';
import { windowsPath } from '@corvel/windows-files';
import { WINDOW_STATE_TOPIC } from '#shared/window-state';
import type { ClientContext } from './context';

/** Opens the client's windows; each tells its page whether it is maximised. */
export function createWindowManager({ desktop, files, env, events }: ClientContext): WindowManager {
  const { app, windows } = desktop;
  windows.onCreated((window) => {
    // Asks the window at the time of the event, so one handler serves both directions.
    const publish = () => events.publish(WINDOW_STATE_TOPIC, { maximized: window.isMaximized() });
    window.on('maximize', publish);
    window.on('unmaximize', publish);
  });
  const icon = windowsPath.join(app.mainScriptDir, 'icon.ico');
  return new WindowManager(
    createWindowFactory(
      { windows, mainScriptDir: app.mainScriptDir, devServerUrl: env.devServerUrl },
      {
        iconPath: files.existsSync(icon) ? icon : undefined,
        frameless: true,
        size: { width: 1600, height: 1000, minWidth: 1200, minHeight: 800 },
        autoOpenDevTools: env.devPanel,
      },
    ),
  );
}
