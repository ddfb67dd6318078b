import { mkdirSync, mkdtempSync, rmSync, statfsSync } from 'node:fs';
import { join } from 'node:path';
import { lookup } from '@corvel/i18n';
import { log } from '@corvel/log';
import { askInWindow } from './ask-in-window';
import { hasScreen } from './browser';
import { browserFolders } from './browser-folders';
import { tellByPowerShell } from './dialog-programs';
import { type MessageQuestion, messageProgram } from './dialogs';
import { askInOwnWindow } from './question-window';

/** With less the browser can't lay out its profile, and ends without saying why. */
const LEAST_FREE_BYTES = 8 * 2 ** 20;

/** Whether a failure to start goes back to the disk of that folder being full. */
export function isDiskFull(error: unknown, folder: string): boolean {
  if (['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '')) return true;
  try {
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize < LEAST_FREE_BYTES;
  } catch {
    return false;
  }
}

/** Tells the user why the client doesn't start, by the first way that needs no room on the disk. Never fails. */
export async function tellDiskFull(env: NodeJS.ProcessEnv, page: string): Promise<void> {
  log.error('[desktop] the disk is full: the client cannot start');
  const question: MessageQuestion = {
    kind: 'message',
    style: 'warning',
    title: 'Corvel',
    message: lookup('F54_DISK_INSUFFICIENT'),
    buttons: [lookup('window.control.close')],
    defaultButton: 0,
    cancelButton: 0,
  };
  try {
    const program = messageProgram(env, () => null);
    if (program) await program(question);
    else if (process.platform === 'win32') await tellByPowerShell(question);
    else if (hasScreen(env)) await tellFromMemory(question, page, browserFolders(env).memory);
  } catch (error) {
    log.error('[desktop] the message was not shown', error);
  }
}

async function tellFromMemory(question: MessageQuestion, page: string, memory: string): Promise<void> {
  mkdirSync(memory, { recursive: true, mode: 0o700 });
  const profiles = mkdtempSync(join(memory, 'corvel-'));
  try {
    await askInWindow(question, (asked) => askInOwnWindow(asked, { page, profiles }), '');
  } finally {
    rmSync(profiles, { recursive: true, force: true });
  }
}
