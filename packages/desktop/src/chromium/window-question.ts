import type { drawFiles, FileChoice, Follow } from './window-files';

/** A question that the client asks by itself, on computers that have no dialog program for it. */
export interface WindowQuestion {
  title: string;
  texts: readonly string[];
  buttons: readonly string[];
  defaultButton: number;
  /** Asks for a file; the default button then takes the one that is named. */
  files?: FileChoice;
}

/** The index of the button or the path of the file; neither when the question was closed. */
export interface WindowAnswer {
  button?: number;
  path?: string;
}

/** How the question reaches the main process. */
export interface QuestionLine {
  /** The height that the window needs to hold the question. */
  fit(height: number): void;
  follow: Follow;
  answer(answer: WindowAnswer): void;
}

/** Runs in the question window, from its source text: it must use nothing from outside itself. */
export async function drawQuestion(
  question: WindowQuestion,
  line: QuestionLine,
  filesOf: typeof drawFiles,
): Promise<void> {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(`
    * { box-sizing: border-box; margin: 0; font: inherit; }
    html { color: #556375; background: #fff; scrollbar-width: none; user-select: none;
      font: 14px/22px Inter, MiSans, "Microsoft YaHei UI", system-ui, sans-serif; }
    main { display: grid; gap: 8px; padding: 24px; overflow-wrap: anywhere; }
    h1 { color: #1f2a38; font-size: 18px; font-weight: 600; line-height: 28px; }
    p { white-space: pre-line; }
    footer { display: flex; justify-content: end; gap: 12px; margin-top: 16px; }
    button { min-width: 80px; height: 36px; padding: 0 16px; border: 1px solid #c0c9d3; border-radius: 8px;
      color: #1f2a38; background: #fff; font-weight: 700; cursor: pointer; }
    button:hover { background: #f4f6f9; }
    button.default { border-color: transparent; color: #fff; background: #1e60d5; }
    button.default:hover { background: #1749a8; }
    :focus-visible { outline: 2px solid #1e60d5; outline-offset: 2px; }
  `);
  document.adoptedStyleSheets.push(sheet);

  const make = <Tag extends keyof HTMLElementTagNameMap>(tag: Tag, text = '') =>
    Object.assign(document.createElement(tag), { textContent: text });
  const box = make('main');
  const files = question.files && filesOf(question.files, line.follow, (path) => line.answer({ path }));
  const buttons = question.buttons.map((label) => make('button', label));
  const footer = make('footer');
  footer.append(...buttons);
  buttons[question.defaultButton]?.classList.add('default');
  if (question.title) box.append(make('h1', question.title));
  box.append(...question.texts.map((text) => make('p', text)));
  Object.assign(box, {
    role: 'alertdialog',
    ariaLabel: question.title,
    ariaDescription: question.texts.join(' '),
  });
  if (files) box.append(files.element);
  box.append(footer);

  const press = (button: number) =>
    files && button === question.defaultButton ? files.confirm() : line.answer({ button });
  for (const [index, button] of buttons.entries()) button.addEventListener('click', () => press(index));
  addEventListener('keydown', (event) => {
    if (event.isComposing) return;
    // A key that is still held down was meant for the window before.
    if (event.repeat && event.key === 'Enter') event.preventDefault();
    else if (event.key === 'Escape') line.answer({});
  });

  // Once the page's own script has named the fonts and the common ones are there: a system without Chinese fonts would
  // show boxes until then.
  await new Promise((loaded) => addEventListener('DOMContentLoaded', loaded));
  await Promise.race([document.fonts.ready, new Promise((late) => setTimeout(late, 1000))]);
  document.body.append(box);
  (files ?? buttons[question.defaultButton])?.focus();
  const frame = outerHeight - innerHeight;
  new ResizeObserver(() => line.fit(box.offsetHeight + frame)).observe(box);
}
