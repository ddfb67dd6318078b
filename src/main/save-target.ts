import type { DesktopDialogs, DesktopWindow } from '@corvel/desktop';
import { lookup } from '@corvel/i18n';
import { windowsFiles, windowsPath } from '@corvel/windows-files';

const MAX_NUMBER = 999;

type Exists = (path: string) => Promise<boolean>;

/** The path itself when it is free, else the first free "name (n).ext" beside it; all taken gives the path back. */
export async function uniquePath(path: string, exists: Exists = windowsFiles.exists): Promise<string> {
  if (!(await exists(path))) return path;
  const { dir, name, ext } = windowsPath.parse(path);
  for (let n = 1; n <= MAX_NUMBER; n++) {
    const candidate = windowsPath.join(dir, `${name} (${n})${ext}`);
    if (!(await exists(candidate))) return candidate;
  }
  return path;
}

/** Asks where to save until the user picks a path where no file is; null when the user cancels. */
export async function pickSaveNoOverwrite(
  dialogs: Pick<DesktopDialogs, 'saveFile' | 'message'>,
  owner: DesktopWindow | undefined,
  defaultPath: string,
  exists: Exists = windowsFiles.exists,
): Promise<string | null> {
  let wanted = defaultPath;
  while (true) {
    const chosen = await dialogs.saveFile({ defaultPath: await uniquePath(wanted, exists) }, owner);
    if (!chosen) return null;
    if (!(await exists(chosen))) return chosen;
    await dialogs.message(
      {
        kind: 'info',
        title: lookup('savetarget.exists.title'),
        message: lookup('savetarget.exists.message'),
        detail: lookup('savetarget.exists.detail'),
        buttons: [lookup('savetarget.exists.ok')],
        defaultButton: 0,
        cancelButton: 0,
      },
      owner,
    );
    wanted = chosen;
  }
}
