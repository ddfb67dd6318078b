/** A question that the client asks by itself, on computers that have no dialog program for it. */
export interface WindowQuestion {
  title: string;
  texts: readonly string[];
  buttons: readonly string[];
  defaultButton: number;
  /** Asks for a text too, beginning with this one. */
  field?: { label: string; value: string };
}

/** Index of the button, or null when the question was closed. */
export interface WindowAnswer {
  button: number | null;
  text: string;
}

/** How the question reaches the main process. */
export interface QuestionLine {
  /** The height that the window needs to hold the question. */
  fit(height: number): void;
  answer(answer: WindowAnswer): void;
}

/** Runs in the question window, from its source text: it must use nothing from outside itself. */
export async function drawQuestion(question: WindowQuestion, line: QuestionLine): Promise<void> {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(`
    * { box-sizing: border-box; margin: 0; font: inherit; }
    html { color: #556375; background: #fff; scrollbar-width: none; user-select: none;
      font: 14px/22px Inter, MiSans, "Microsoft YaHei UI", system-ui, sans-serif; }
    main { display: grid; gap: 8px; padding: 24px; overflow-wrap: anywhere; }
    h1 { color: #1f2a38; font-size: 18px; font-weight: 600; line-height: 28px; }
    p { white-space: pre-line; }
    label { display: grid; gap: 4px; }
    input { height: 40px; padding: 0 12px; border: 1px solid #7f8d9d; border-radius: 8px; color: #1f2a38; }
    footer { display: flex; justify-content: end; gap: 12px; margin-top: 16px; }
    button { min-width: 80px; height: 36px; padding: 0 16px; border: 1px solid #c0c9d3; border-radius: 8px;
      color: #1f2a38; background: #fff; font-weight: 700; cursor: pointer; }
    button:hover { background: #f4f6f9; }
    button.default { border-color: transparent; color: #fff; background: #1e60d5; }
    button.default:hover { background: #1749a8; }
    :focus-visible { outline: 2px solid #1e60d5; outline-offset: 2px; }
    input:focus-visible { outline-offset: -1px; }
  `);
  document.adoptedStyleSheets.push(sheet);

  const make = <Tag extends keyof HTMLElementTagNameMap>(tag: Tag, text = '') =>
    Object.assign(document.createElement(tag), { textContent: text });
  const box = make('main');
  const field = make('input');
  const buttons = question.buttons.map((label) => make('button', label));
  const footer = make('footer');
  footer.append(...buttons);
  buttons[question.defaultButton]?.classList.add('default');
  if (question.title) box.append(make('h1', question.title));
  box.append(...question.texts.map((text) => make('p', text)));
  Object.assign(box, {
    role: 'alertdialog',
    ariaLabel: question.title || question.field?.label,
    ariaDescription: question.texts.join(' '),
  });
  if (question.field) {
    const label = make('label', question.field.label);
    field.value = question.field.value;
    label.append(field);
    box.append(label);
  }
  box.append(footer);

  const finish = (button: number | null) => line.answer({ button, text: field.value });
  for (const [index, button] of buttons.entries()) button.addEventListener('click', () => finish(index));
  addEventListener('keydown', (event) => {
    if (event.isComposing) return;
    // A key that is still held down was meant for the window before.
    if (event.repeat && event.key === 'Enter') event.preventDefault();
    else if (event.key === 'Escape') finish(null);
    else if (event.key === 'Enter' && event.target === field) finish(question.defaultButton);
  });

  // Once the page's own script has named the fonts.
  await new Promise((loaded) => addEventListener('DOMContentLoaded', loaded));
  document.body.append(box);
  (question.field ? field : buttons[question.defaultButton])?.focus();
  const frame = outerHeight - innerHeight;
  new ResizeObserver(() => line.fit(box.offsetHeight + frame)).observe(box);
}
