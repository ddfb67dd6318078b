/*
 * Checks two behaviours of the scripted desktop: the order of steps in quitting, and dialogs
 * answered before or after they are asked.
 */
import { RENDERER_SECURITY_BASELINE } from '@corvel/shell-contract';
import { expect, it } from 'vitest';
import { ScriptedDesktop } from './scripted';

const options = {
  width: 1600,
  height: 1000,
  minWidth: 1200,
  minHeight: 800,
  frameless: true,
  hidden: true,
  title: 'Corvel',
  bridgeScript: 'C:\\bridge.js',
  security: RENDERER_SECURITY_BASELINE,
};

it('quits as the real desktop does: before-quit first, then every window may refuse', () => {
  const desktop = new ScriptedDesktop();
  const steps: string[] = [];
  desktop.app.onBeforeQuit(() => steps.push('before quit'));
  desktop.app.onAllWindowsClosed(() => steps.push('all closed'));
  const window = desktop.windows.create(options);
  const refusal = window.onClose((event) => {
    steps.push('close');
    event.cancel();
  });
  desktop.app.quit();
  // The refused close leaves the window live, so the desktop hasn't ended and a later quit starts
  // from the beginning.
  expect([steps, desktop.hasEnded]).toEqual([['before quit', 'close'], false]);
  refusal();
  desktop.app.quit();
  // Two steps came from the first quit. The second adds only 'before quit', since the refusal is
  // unsubscribed and 'all closed' isn't raised during a quit.
  expect([steps.length, desktop.hasEnded, window.isDestroyed()]).toEqual([3, true, true]);
});

it('gives queued answers first and holds a dialog open without one', async () => {
  const desktop = new ScriptedDesktop();
  desktop.answer('C:\\a.txt');
  expect(await desktop.dialogs.openFile({})).toBe('C:\\a.txt');
  const open = desktop.dialogs.saveFile({ defaultPath: 'b.txt' });
  expect(desktop.shown.at(-1)).toEqual({ kind: 'save', options: { defaultPath: 'b.txt' } });
  // The dialog is already waiting, so null settles it instead of joining the queue.
  desktop.answer(null);
  expect(await open).toBeNull();
});
