import { dirname } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { toNative, windowsTool } from '@corvel/windows-files';
import type { DesktopShell } from '..';
import { type ProgramEnd, runProgram } from './run-program';

const onWindows = process.platform === 'win32';

/** Some openers stay as long as the program that they opened. */
const OPENED_AFTER_MS = 5000;

/** Opens a path or an address with whatever this computer uses for it. */
function open(target: string, env: NodeJS.ProcessEnv): Promise<ProgramEnd> {
  const opened = pause(OPENED_AFTER_MS, { code: 0, output: '', errors: '' }, { ref: false });
  return Promise.race([runOpener(target, env), opened]);
}

function runOpener(target: string, env: NodeJS.ProcessEnv): Promise<ProgramEnd> {
  if (env.CVL_OPEN_PROGRAM) return runProgram(env.CVL_OPEN_PROGRAM, [target]);
  if (!onWindows) return runProgram('xdg-open', [target]);
  // By the environment, where no character of a name means anything.
  const command = 'Start-Process -FilePath $env:CORVEL_TARGET -ErrorAction Stop';
  return runProgram(windowsTool('powershell.exe'), ['-NoProfile', '-Command', command], {
    env: { ...env, CORVEL_TARGET: target },
  });
}

async function selectInFolder(native: string): Promise<boolean> {
  if (onWindows) {
    // The file manager reads its own command line: only the path may stand in quotes, which no name can hold.
    const options = { windowsVerbatimArguments: true, windowsHide: false };
    await runProgram(windowsTool('explorer.exe'), [`/select,"${native}"`], options);
    return true;
  }
  const manager = [
    '--dest',
    'org.freedesktop.FileManager1',
    '--object-path',
    '/org/freedesktop/FileManager1',
  ];
  const items = `[${JSON.stringify(pathToFileURL(native).href)}]`;
  const method = ['--method', 'org.freedesktop.FileManager1.ShowItems', items, ''];
  return (await runProgram('gdbus', ['call', '--session', ...manager, ...method])).code === 0;
}

export function createShell(env: NodeJS.ProcessEnv, copy: (text: string) => Promise<void>): DesktopShell {
  return {
    openExternal: async (url) => {
      // Anything else could start a program.
      if (!/^https?:\/\//.test(url)) return false;
      return (await open(url, env)).code === 0;
    },
    openPath: async (path) => {
      let native: string;
      try {
        native = toNative(path);
      } catch (error) {
        return (error as Error).message;
      }
      const { code, errors } = await open(native, env);
      return code === 0 ? '' : errors.trim() || 'nothing on this computer opens it';
    },
    showInFolder: (path) => {
      const native = toNative(path);
      const selected = env.CVL_OPEN_PROGRAM ? Promise.resolve(false) : selectInFolder(native);
      void selected.then(async (done) => {
        if (!done) await open(dirname(native), env);
      });
    },
    writeClipboard: copy,
  };
}
