import { toWindows } from '@corvel/windows-files';
import { ChromiumWindow } from './window';
import { drawFiles, type Follow } from './window-files';
import { drawQuestion, type WindowAnswer, type WindowQuestion } from './window-question';

const SIZE = { width: 480, height: 200, minWidth: 320, minHeight: 100 };
const SIZE_WITH_FILES = { ...SIZE, width: 720, height: 540 };

export interface QuestionPlace {
  /** Native path of an empty page that brings the client's fonts. */
  page: string;
  /** Folder for the browser's throw-away profiles. */
  profiles: string;
  icon?: string;
  /** Takes no input while the question is open, and takes it along when it closes. */
  owner?: ChromiumWindow;
  /** Raised, it closes the window. */
  until?: AbortSignal;
}

/**
 * Asks in a small window with a browser process of its own, which no script of the client's page can reach. However
 * that window goes without an answer, the question counts as closed. Settles when nothing of it is left.
 */
export async function askInOwnWindow(
  question: WindowQuestion,
  { page, profiles, icon, owner, until }: QuestionPlace,
  follow?: Follow,
): Promise<WindowAnswer> {
  let answer: WindowAnswer | undefined;
  const script = `(${drawQuestion})(${JSON.stringify(question)}, {
    fit: (height) => bridgeHost.invoke('fit', height),
    follow: (...from) => bridgeHost.invoke('follow', from),
    answer: (answer) => bridgeHost.invoke('answer', answer),
  }, ${drawFiles})`;
  const middle = await owner?.middle();
  const window = new ChromiumWindow(
    0,
    {
      ...(question.files ? SIZE_WITH_FILES : SIZE),
      frameless: false,
      hidden: false,
      icon,
      middle,
      above: owner?.displayWindow,
    },
    {
      profiles,
      env: {},
      bridgeScript: () => script,
      lives: 0,
      onRequest: async (channel, value) => {
        if (channel === 'fit') return window.fit(value as number);
        if (channel === 'follow') return follow?.(...(value as Parameters<Follow>));
        answer ??= value as WindowAnswer;
        window.close();
      },
      onFocus: () => undefined,
      onClosed: () => undefined,
    },
  );
  const closed = new Promise<void>((done) => window.on('closed', done));
  const ends = owner
    ? [owner.holdInput(), owner.on('focus', () => window.focus()), owner.on('closed', () => window.close())]
    : [];
  const close = () => window.close();
  until?.addEventListener('abort', close);
  try {
    if (owner?.isDestroyed() || until?.aborted) window.close();
    else window.loadFile(toWindows(page), '');
    await closed;
  } finally {
    until?.removeEventListener('abort', close);
    for (const end of ends) end();
  }
  await window.whenGone();
  return answer ?? {};
}
