import { dirname } from 'node:path';
import { toNative } from '@corvel/windows-files';
import type { DesktopShell } from '..';
import { runProgram } from './run-program';

const onWindows = process.platform === 'win32';

/** The program that opens a path or an address with whatever this computer uses for it. */
function open(target: string, env: NodeJS.ProcessEnv) {
  if (env.CVL_OPEN_PROGRAM) return runProgram(env.CVL_OPEN_PROGRAM, [target]);
  if (onWindows) return runProgram('rundll32.exe', ['url.dll,FileProtocolHandler', target]);
  return runProgram('xdg-open', [target]);
}

export function createShell(env: NodeJS.ProcessEnv, copy: (text: string) => Promise<void>): DesktopShell {
  return {
    openExternal: async (url) => {
      if (/^https?:\/\//.test(url)) await open(url, env);
    },
    openPath: async (path) => {
      let native: string;
      try {
        native = toNative(path);
      } catch (error) {
        return (error as Error).message;
      }
      const { code, errors } = await open(native, env);
      return code === 0 ? '' : errors.trim() || 'the path could not be opened';
    },
    showInFolder: (path) => {
      const native = toNative(path);
      if (env.CVL_OPEN_PROGRAM || !onWindows) void open(dirname(native), env);
      else void runProgram('explorer.exe', [`/select,${native}`]);
    },
    writeClipboard: copy,
  };
}
