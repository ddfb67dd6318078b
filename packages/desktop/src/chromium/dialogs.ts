import { toNative, toWindows } from '@corvel/windows-files';
import type { DesktopDialogs, FileFilter, MessageBox } from '..';
import { findProgram, runProgram } from './run-program';

/** What a dialog program is asked, on its standard input, as one JSON text. Paths are native. */
export type DialogQuestion =
  | ({ kind: 'message'; style: MessageBox['kind'] } & Omit<MessageBox, 'kind'>)
  | { kind: 'open' | 'save'; title?: string; path?: string; filters?: readonly FileFilter[] };

/** What it answers on its standard output; nothing at all means that the dialog was closed. */
export interface DialogAnswer {
  button?: number;
  path?: string;
}

type DialogProgram = (question: DialogQuestion) => Promise<DialogAnswer>;

export function createDialogs(env: NodeJS.ProcessEnv): DesktopDialogs {
  const ask = dialogProgram(env);
  const pick = async (
    kind: 'open' | 'save',
    {
      defaultPath,
      title,
      filters,
    }: { defaultPath?: string; title?: string; filters?: readonly FileFilter[] },
  ): Promise<string | null> => {
    const { path } = await ask({ kind, title, filters, path: defaultPath && nativeProposal(defaultPath) });
    return path ? toWindows(path) : null;
  };
  return {
    message: async ({ kind: style, ...box }) => {
      const { button } = await ask({ kind: 'message', style, ...box });
      return button !== undefined && box.buttons[button] !== undefined ? button : box.cancelButton;
    },
    openFile: (options) => pick('open', options),
    saveFile: (options) => pick('save', options),
  };
}

/** A bare name stays one: the dialog chooses its own starting folder. */
function nativeProposal(path: string): string {
  return /^[A-Za-z]:/.test(path) ? toNative(path) : path;
}

function dialogProgram(env: NodeJS.ProcessEnv): DialogProgram {
  const named = env.CVL_DIALOG_PROGRAM;
  if (named) {
    return async (question) => {
      const { output } = await runProgram(named, [], JSON.stringify(question));
      return output.trim() === '' ? {} : (JSON.parse(output) as DialogAnswer);
    };
  }
  const zenity = findProgram(['zenity'], env);
  if (zenity) return (question) => askZenity(zenity, question);
  return async (question) => {
    console.warn(`[desktop] no dialog program: ${question.title ?? question.kind}`);
    return {};
  };
}

async function askZenity(zenity: string, question: DialogQuestion): Promise<DialogAnswer> {
  if (question.kind !== 'message') {
    const args = ['--file-selection', ...(question.kind === 'save' ? ['--save'] : [])];
    if (question.title) args.push(`--title=${question.title}`);
    if (question.path) args.push(`--filename=${question.path}`);
    for (const { name, extensions } of question.filters ?? []) {
      args.push(`--file-filter=${name} | ${extensions.map((extension) => `*.${extension}`).join(' ')}`);
    }
    const { output } = await runProgram(zenity, args);
    const path = output.replace(/\n$/, '');
    return path === '' ? {} : { path };
  }
  const { buttons, cancelButton, defaultButton } = question;
  const others = buttons.map((_label, index) => index).filter((index) => index !== cancelButton);
  const main = others.at(-1);
  const args = [
    main === undefined ? (question.style === 'warning' ? '--warning' : '--info') : '--question',
    '--no-markup',
    `--title=${question.title}`,
    `--text=${[question.message, question.detail].filter(Boolean).join('\n\n')}`,
    `--ok-label=${buttons[main ?? cancelButton]}`,
  ];
  if (main !== undefined) {
    args.push(`--cancel-label=${buttons[cancelButton]}`);
    if (defaultButton === cancelButton) args.push('--default-cancel');
    for (const index of others.slice(0, -1)) args.push(`--extra-button=${buttons[index]}`);
  }
  const { code, output } = await runProgram(zenity, args);
  if (code === 0) return { button: main ?? cancelButton };
  const extra = buttons.indexOf(output.trim());
  return extra === -1 ? {} : { button: extra };
}
