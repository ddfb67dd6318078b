import { existsSync, readFileSync, readlinkSync, realpathSync, statSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { findBrowser } from '../find-browser.mjs';
import { applicationData } from './folders';
import { findProgram } from './run-program';

/** Where the browser may write. */
export interface BrowserFolders {
  data: string;
  /** Chromium for Linux keeps a profile's caches apart, in the same place below this one. */
  caches: string;
  /** Takes no room on the disk, where the system has such a folder. */
  memory: string;
}

/** Those where all programs write, but for a snap: it reaches no hidden folder of the home, and no temporary one. */
export function browserFolders(env: NodeJS.ProcessEnv): BrowserFolders {
  const snap = process.platform === 'linux' ? snapOf(findBrowser(env) ?? '', env) : null;
  if (snap !== null) {
    const data = join(homedir(), 'snap', snap, 'common');
    const memory = env.XDG_RUNTIME_DIR ? join(env.XDG_RUNTIME_DIR, `snap.${snap}`) : data;
    return { data, caches: join(data, '.cache'), memory };
  }
  return {
    data: applicationData(env),
    caches: env.XDG_CACHE_HOME || join(homedir(), '.cache'),
    memory: existsSync('/dev/shm') ? '/dev/shm' : tmpdir(),
  };
}

const LONGEST_SCRIPT = 2 ** 16;

/**
 * The snap that a program starts, as Ubuntu's Chromium is one: a link to the program "snap" with the name of the
 * snap, or a script that calls it.
 */
function snapOf(program: string, env: NodeJS.ProcessEnv): string | null {
  try {
    const path = program.includes('/') ? program : (findProgram(program, env) ?? '');
    const file = realpathSync(path);
    if (basename(file) === 'snap') {
      let name = '';
      for (let link = path; basename(link) !== 'snap'; link = resolve(dirname(link), readlinkSync(link))) {
        name = basename(link);
      }
      // Behind a dot stands which of its programs.
      return name.split('.')[0] || null;
    }
    const text = statSync(file).size > LONGEST_SCRIPT ? '' : readFileSync(file, 'latin1');
    return text.startsWith('#!') ? (/(?:\/snap\/bin\/|\bsnap run )([\w-]+)/.exec(text)?.[1] ?? null) : null;
  } catch {
    // Whoever starts it says what is wrong with it.
    return null;
  }
}
