import type { Desktop } from '@corvel/desktop';
import { bareFileName, windowsPath } from '@corvel/windows-files';
import { pickSaveNoOverwrite } from '../save-target';

/** The system's own dialogs. The paths they give never leave the main process. */
export interface Pickers {
  /** One existing file; `start` is the folder or file at which the dialog opens. Null when cancelled. */
  pickFile(start?: string): Promise<string | null>;
  /**
   * A path where no file is; null when cancelled. The dialog opens in `folder`, which is the client's own choice,
   * or without it where the system likes. `name` may come from anybody: it only ever names a file in that folder.
   */
  pickSaveTarget(proposal: { folder?: string; name: string }): Promise<string | null>;
}

export function createPickers({ dialogs, windows }: Pick<Desktop, 'dialogs' | 'windows'>): Pickers {
  const owner = () => windows.focused() ?? windows.all()[0];
  return {
    pickFile: (start) => dialogs.openFile(start === undefined ? {} : { defaultPath: start }, owner()),
    pickSaveTarget: ({ folder = '', name }) =>
      pickSaveNoOverwrite(dialogs, owner(), windowsPath.join(folder, bareFileName(name))),
  };
}
