import { win32 } from 'node:path';

/** Where each tool lies within the Windows folder. */
const PLACES = {
  'explorer.exe': '',
  'fsutil.exe': 'System32',
  'label.exe': 'System32',
  'powershell.exe': 'System32\\WindowsPowerShell\\v1.0',
  'reg.exe': 'System32',
  'wscript.exe': 'System32',
};

export type WindowsTool = keyof typeof PLACES;

/**
 * What to start for a tool of the system. On Windows its full path, since a bare name is looked for in the working
 * folder first; elsewhere the name, which the search path alone resolves.
 */
export function windowsTool(
  tool: WindowsTool,
  { platform, env }: Pick<NodeJS.Process, 'platform' | 'env'> = process,
): string {
  if (platform !== 'win32') return tool;
  const root = env.SystemRoot ?? '';
  return win32.join(/^[A-Za-z]:\\/.test(root) ? root : 'C:\\Windows', PLACES[tool], tool);
}
