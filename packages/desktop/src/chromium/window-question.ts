/** A question put in front of the window's page, for computers that have no dialog program for it. */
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

/** Runs in the bridge's context, from its source text: it must use nothing from outside itself. */
export function askInPage(question: WindowQuestion): Promise<WindowAnswer> {
  const place = document.createElement('div');
  // Closed: the page neither sees the question nor can answer it, and its styles stay out.
  const root = place.attachShadow({ mode: 'closed' });
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(`
    dialog { width: 420px; padding: 24px; border: 0; border-radius: 12px; color: #1d2129; background: #fff;
      font: 14px/1.6 system-ui, sans-serif; box-shadow: 0 12px 40px rgb(0 0 0 / 25%); }
    dialog::backdrop { background: rgb(0 0 0 / 35%); }
    h2 { margin: 0 0 12px; font-size: 16px; }
    p { margin: 0 0 12px; white-space: pre-line; }
    label { display: grid; gap: 4px; }
    input { font: inherit; padding: 6px 8px; }
    footer { display: flex; justify-content: end; gap: 12px; margin-top: 20px; }
    button { font: inherit; padding: 6px 16px; border: 1px solid #c9cdd4; border-radius: 6px; background: #fff; }
    button:hover { background: #f2f3f5; }
    :focus-visible { outline: 2px solid #165dff; outline-offset: 2px; }
  `);
  root.adoptedStyleSheets = [sheet];

  const make = <Tag extends keyof HTMLElementTagNameMap>(tag: Tag, text = '') =>
    Object.assign(document.createElement(tag), { textContent: text });
  const dialog = make('dialog');
  dialog.setAttribute('aria-label', question.title);
  const field = make('input');
  const buttons = question.buttons.map((label) => make('button', label));
  const footer = make('footer');
  footer.append(...buttons);
  if (question.title) dialog.append(make('h2', question.title));
  dialog.append(...question.texts.map((text) => make('p', text)));
  if (question.field) {
    const label = make('label', question.field.label);
    field.value = question.field.value;
    label.append(field);
    dialog.append(label);
  }
  dialog.append(footer);
  root.append(dialog);
  document.body.append(place);

  return new Promise((answer) => {
    const finish = (button: number | null) => {
      place.remove();
      answer({ button, text: field.value });
    };
    for (const [index, button] of buttons.entries()) button.addEventListener('click', () => finish(index));
    field.addEventListener('keydown', (event) => {
      if (event.key === 'Enter' && !event.isComposing) finish(question.defaultButton);
    });
    dialog.addEventListener('cancel', () => finish(null));
    // What is typed here is none of the page's business.
    for (const type of ['keydown', 'keyup', 'keypress']) {
      place.addEventListener(type, (event) => event.stopPropagation());
    }
    dialog.showModal();
    (question.field ? field : buttons[question.defaultButton])?.focus();
  });
}
