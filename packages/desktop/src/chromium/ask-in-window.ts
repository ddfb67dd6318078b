import { join, resolve } from 'node:path';
import { lookup } from '@corvel/i18n';
import type { DialogAnswer, DialogQuestion } from './dialogs';
import type { WindowAnswer, WindowQuestion } from './window-question';

/** Puts a dialog's question into a window of the client's own. */
export async function askInWindow(
  question: DialogQuestion,
  ask: (question: WindowQuestion) => Promise<WindowAnswer>,
  documents: string,
): Promise<DialogAnswer> {
  if (question.kind === 'message') {
    const { title, message, detail, buttons, defaultButton } = question;
    const texts = detail ? [message, detail] : [message];
    const { button } = await ask({ title, texts, buttons, defaultButton });
    return button === null ? {} : { button };
  }
  // Without a file list to choose from, the path is typed.
  const { title = '', path = '' } = question;
  const { button, text } = await ask({
    title,
    texts: [],
    buttons: [lookup('common.cancel'), lookup('common.continue')],
    defaultButton: 1,
    field: {
      label: lookup('cloud.rename.file-name'),
      value: /[/\\]/.test(path) ? path : join(documents, path),
    },
  });
  return button === 1 && text.trim() !== '' ? { path: resolve(documents, text.trim()) } : {};
}
