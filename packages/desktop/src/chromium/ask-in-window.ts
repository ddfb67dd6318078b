/*
 * Translates a dialog's question into the form that the client's own window shows. A message
 * passes through with its own buttons; a file question gets two fixed buttons and a chooser, whose
 * further steps go through the `follow` callback.
 */
import { lookup } from '@corvel/i18n';
import type { DialogAnswer, DialogQuestion } from './dialogs';
import { follow, openChooser } from './file-chooser';
import type { Follow } from './window-files';
import type { WindowAnswer, WindowQuestion } from './window-question';

/** Puts a dialog's question into a window of the client's own. */
export async function askInWindow(
  question: DialogQuestion,
  ask: (question: WindowQuestion, follow?: Follow) => Promise<WindowAnswer>,
  documents: string,
): Promise<DialogAnswer> {
  if (question.kind === 'message') {
    const { title, message, detail, buttons, defaultButton } = question;
    return ask({ title, texts: detail ? [message, detail] : [message], buttons, defaultButton });
  }
  const { kind, title } = question;
  // The order of the buttons matters: Cancel is 0 and the confirming one is 1, which
  // `defaultButton` refers to.
  return ask(
    {
      title,
      texts: [],
      buttons: [lookup('common.cancel'), lookup(kind === 'save' ? 'cloud.save.confirm' : 'f08.menu.open')],
      defaultButton: 1,
      files: await openChooser(question, documents),
    },
    (folder, text) => follow(kind, folder, text),
  );
}
