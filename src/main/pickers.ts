import type { Desktop } from '@corvel/desktop';
import { pickSaveNoOverwrite } from './save-target';

/** The system's own dialogs. The paths they give never leave the main process. */
export interface Pickers {
  /** One existing file; `start` is the folder or file at which the dialog opens. Null when cancelled. */
  pickFile(start?: string): Promise<string | null>;
  /** A path where no file is, proposed from a whole path or a bare name. Null when cancelled. */
  pickSaveTarget(defaultPath: string): Promise<string | null>;
}

export function createPickers({ dialogs, windows }: Pick<Desktop, 'dialogs' | 'windows'>): Pickers {
  const owner = () => windows.focused() ?? windows.all()[0];
  return {
    pickFile: (start) => dialogs.openFile(start === undefined ? {} : { defaultPath: start }, owner()),
    pickSaveTarget: (defaultPath) => pickSaveNoOverwrite(dialogs, owner(), defaultPath),
  };
}
