/*
 * Starts the whole desktop while mkdirSync fails as on a full disk, and checks that the user is
 * told before the end. The two cases fail at different places, taking the lock and opening a
 * window. A script keeps the question in a file, and the exit option settles the promise that the
 * test waits for.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { RENDERER_SECURITY_BASELINE } from '@corvel/shell-contract';
import { toWindows } from '@corvel/windows-files';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { Desktop } from '..';
import { createChromiumDesktop } from '.';

// The other functions stay real, so the test can still fill its own folder.
vi.mock('node:fs', async (original) => ({
  ...(await original<object>()),
  mkdirSync: () => {
    throw Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
  },
}));

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'full-disk-'));
  writeFileSync(join(folder, 'package.json'), '{"version": "1.2.3"}');
  writeFileSync(join(folder, 'dialog'), `#!/bin/sh\ncat > ${folder}/question\n`, { mode: 0o700 });
  // Also puts the user data below this folder, away from the real one.
  vi.stubEnv('XDG_CONFIG_HOME', folder);
  vi.stubEnv('CVL_DIALOG_PROGRAM', join(folder, 'dialog'));
  vi.spyOn(console, 'error').mockReturnValue();
});
afterEach(() => {
  // The failed start sets this to 1, which would otherwise outlast the case and become the test
  // run's own result.
  process.exitCode = undefined;
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

const SIZE = { width: 800, height: 600, minWidth: 800, minHeight: 600 };

it.skipIf(process.platform === 'win32').each<[string, (desktop: Desktop) => Promise<void>]>([
  [
    'the lock',
    async ({ app }) => {
      expect(await app.requestSingleInstanceLock()).toBe(false);
      app.quit();
    },
  ],
  [
    'the window',
    async ({ app, windows }) => {
      // The window's failure arrives as its closing; without this listener nothing would ask to
      // quit and exit would not be called.
      app.onAllWindowsClosed(() => app.quit());
      const look = { ...SIZE, frameless: true, hidden: true, title: '', bridgeScript: '' };
      const window = windows.create({ ...look, security: RENDERER_SECURITY_BASELINE });
      window.loadFile(toWindows(join(folder, 'index.html')), '');
    },
  ],
])('tells the user before it ends when the disk has no room for %s', async (_what, start) => {
  await new Promise<void>((exit, failed) => {
    start(createChromiumDesktop({ mainScriptDir: join(folder, 'dist', 'main'), exit })).catch(failed);
  });
  expect(JSON.parse(readFileSync(join(folder, 'question'), 'utf8')).message).toContain('磁盘空间不足');
  expect(process.exitCode).toBe(1);
});
