import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';

/** Where programs keep each user's data. */
export function applicationData(env: NodeJS.ProcessEnv): string {
  if (process.platform === 'win32') return env.APPDATA || join(homedir(), 'AppData', 'Roaming');
  return env.XDG_CONFIG_HOME || join(homedir(), '.config');
}

export function documentsFolder(env: NodeJS.ProcessEnv): string {
  if (process.platform === 'win32') return join(homedir(), 'Documents');
  // The desktop's own list of the user's folders, in lines like XDG_DOCUMENTS_DIR="$HOME/Documents".
  try {
    const list = readFileSync(
      join(env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'user-dirs.dirs'),
      'utf8',
    );
    const folder = /^XDG_DOCUMENTS_DIR="(.*)"$/m.exec(list)?.[1]?.replace(/^\$HOME/, homedir());
    if (folder && isAbsolute(folder)) return folder;
  } catch {
    // No list: the usual name.
  }
  return join(homedir(), 'Documents');
}
