import { spawnSync } from 'node:child_process';
import { statSync } from 'node:fs';
import { lookup } from '@corvel/i18n';
import { bareFileName, toNative, toWindows, windowsPath } from '@corvel/windows-files';
import type { DesktopDialogs, FileFilter, MessageBox } from '..';
import { askKdialog, askPowerShell, askZenity } from './dialog-programs';
import { findProgram, runProgram } from './run-program';

/** What a dialog program is asked, on its standard input, as one JSON text. Paths are native. */
export type DialogQuestion = MessageQuestion | FileQuestion;

export type MessageQuestion = { kind: 'message'; style: MessageBox['kind'] } & Omit<
  MessageBox,
  'kind' | 'until'
>;

export interface FileQuestion {
  kind: 'open' | 'save';
  title: string;
  /** A whole path or a bare name; a start folder ends with a separator. */
  path?: string;
  filters?: readonly FileFilter[];
}

/** What it answers on its standard output; nothing at all means that the dialog was closed. */
export interface DialogAnswer {
  button?: number;
  path?: string;
}

/** The signal, once raised, closes the dialog. */
export type Ask<Question> = (question: Question, until?: AbortSignal) => Promise<DialogAnswer>;

type PickerOptions = Parameters<DesktopDialogs['openFile']>[0];

export interface DialogOwner {
  /** The display's number of the window that a dialog belongs to. */
  window: () => number | null;
  /** Takes over where this computer has no program for a question. */
  askInWindow: Ask<DialogQuestion>;
}

const FILE_TITLES = { open: 'vault.create.pick', save: 'cloud.retrieve.checking' } as const;

export function createDialogs(env: NodeJS.ProcessEnv, owner: DialogOwner): DesktopDialogs {
  // Chosen at each question: looking for fonts would hold up the start.
  const askMessage: Ask<MessageQuestion> = (question, until) =>
    (messageProgram(env, owner.window) ?? owner.askInWindow)(question, until);
  const askFile: Ask<FileQuestion> = (question) => (fileProgram(env, owner) ?? owner.askInWindow)(question);
  const pick = async (kind: FileQuestion['kind'], { defaultPath, title, filters }: PickerOptions) => {
    const path = defaultPath === undefined ? undefined : nativeProposal(defaultPath);
    const answer = await askFile({ kind, title: title ?? lookup(FILE_TITLES[kind]), path, filters });
    return answer.path ? toWindows(answer.path) : null;
  };
  return {
    message: async ({ kind: style, until, ...box }) => {
      const { button } = await askMessage({ kind: 'message', style, ...box }, until);
      return button !== undefined && box.buttons[button] !== undefined ? button : box.cancelButton;
    },
    openFile: (options) => pick('open', options),
    saveFile: (options) => pick('save', options),
  };
}

/** A proposed name may come from elsewhere and hold characters that no file name can. */
function nativeProposal(proposal: string): string {
  const last = windowsPath.basename(proposal);
  const name = last && bareFileName(last);
  if (!windowsPath.isAbsolute(proposal)) return name;
  let path: string;
  try {
    path = toNative(windowsPath.join(windowsPath.dirname(proposal), name));
  } catch {
    // The folder's drive has been closed: the dialog begins somewhere else.
    return name;
  }
  return isFolder(path) && !/[/\\]$/.test(path) ? `${path}${windowsPathSeparator}` : path;
}

const windowsPathSeparator = process.platform === 'win32' ? '\\' : '/';

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    // Nothing is there, or this system takes no name of that length.
    return false;
  }
}

/** The program that a setting names. */
function namedProgram(env: NodeJS.ProcessEnv): Ask<DialogQuestion> | null {
  const program = env.CVL_DIALOG_PROGRAM;
  if (!program) return null;
  return async (question, signal) => {
    const { output } = await runProgram(program, [], { input: JSON.stringify(question), signal });
    return output.trim() === '' ? {} : (JSON.parse(output) as DialogAnswer);
  };
}

/** One of the system's, if it can show the client's texts: without a Chinese font they'd be rows of boxes. */
function findDialogProgram(name: string, env: NodeJS.ProcessEnv): string | null {
  const program = findProgram(name, env);
  const fontList = program && findProgram('fc-list', env);
  if (!fontList) return program;
  const { status, stdout } = spawnSync(fontList, [':lang=zh', 'family'], { env, timeout: 5000 });
  return status === 0 && stdout.length === 0 ? null : program;
}

export function messageProgram(
  env: NodeJS.ProcessEnv,
  owner: DialogOwner['window'],
): Ask<MessageQuestion> | null {
  const named = namedProgram(env);
  if (named) return named;
  // Others can't give a box buttons of its own and the harmless one as default.
  const zenity = findDialogProgram('zenity', env);
  return zenity === null ? null : (question, until) => askZenity(zenity, question, owner(), until);
}

function fileProgram(env: NodeJS.ProcessEnv, owner: DialogOwner): Ask<FileQuestion> | null {
  const named = namedProgram(env);
  if (named) return named;
  if (process.platform === 'win32') return askPowerShell;
  const zenity = findDialogProgram('zenity', env);
  if (zenity !== null) return (question) => askZenity(zenity, question, owner.window());
  const kdialog = findDialogProgram('kdialog', env);
  return kdialog === null ? null : (question) => askKdialog(kdialog, question, owner.window());
}
