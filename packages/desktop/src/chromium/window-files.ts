/** Paths in this file are native. */
export interface Place {
  name: string;
  path: string;
}

export interface FolderView {
  path: string;
  /** From the drive down to the folder itself. */
  trail: readonly Place[];
  entries: readonly { name: string; isFolder: boolean }[];
}

/** The part of a question in which a file is chosen. */
export interface FileChoice {
  label: string;
  emptyText: string;
  places: readonly Place[];
  folder: FolderView;
  name: string;
  /** The name is that of a new file, and goes along from folder to folder. */
  keepsName: boolean;
}

/**
 * What came of a request: a folder replaces the one shown, a file goes to choose(), a refusal
 * leaves the folder as it is and only shows its text.
 */
export type ChooserStep =
  | { kind: 'folder'; folder: FolderView }
  | { kind: 'file'; path: string }
  | { kind: 'refused'; text: string };

/**
 * The text is a path from a button, "./" and a name from the list, or what was typed, trimmed.
 */
export type Follow = (folder: string, text: string) => Promise<ChooserStep>;

export interface DrawnFiles {
  element: HTMLElement;
  focus(): void;
  /** Takes the name in the field. */
  confirm(): void;
}

/** Runs in the question window, from its source text: it must use nothing from outside itself. */
export function drawFiles(choice: FileChoice, follow: Follow, choose: (path: string) => void): DrawnFiles {
  const sheet = new CSSStyleSheet();
  // The list's height follows the screen: 600 pixels available give 260, 800 would give 460 and
  // stop at 288, and 400 would give 60 and stop at 72.
  sheet.replaceSync(`
    section { display: grid; grid-template: 32px clamp(72px, ${screen.availHeight - 340}px, 288px) auto / 120px minmax(0, 1fr);
      gap: 8px 12px; }
    section button { min-width: 0; height: 32px; padding: 0 8px; overflow: hidden; border: 0; background: none;
      color: inherit; font-weight: 400; text-align: start; text-overflow: ellipsis; white-space: nowrap; }
    section :focus-visible { outline-offset: -2px; }
    section [aria-current="true"] { color: #1f2a38; font-weight: 600; }
    aside { grid-row: span 2; display: grid; align-content: start; gap: 4px; }
    aside [aria-current="true"] { color: #1e60d5; background: #eaf1fe; }
    nav { display: flex; }
    nav button + button::before { content: "›" / ""; margin-right: 12px; color: #7f8d9d; }
    nav button:last-child { flex: none; max-width: 60%; }
    select, .empty { grid-area: 2 / 2; padding: 4px; overflow-y: auto; border: 1px solid #c0c9d3; border-radius: 8px; }
    .empty { align-content: center; text-align: center; }
    option { padding: 6px 8px 6px 36px; overflow: hidden; border-radius: 6px; color: #1f2a38; text-overflow: ellipsis;
      background: linear-gradient(225deg, transparent 4px, #a9b5c3 0) 12px 50% / 13px 16px no-repeat; }
    option.folder { background: linear-gradient(#f0a92e 0 0) 10px calc(50% - 6px) / 8px 4px no-repeat,
      linear-gradient(#ffc247 0 0) 10px calc(50% + 2px) / 18px 12px no-repeat; }
    option:hover { background-color: #f4f6f9; }
    option:checked { background-color: #d5e3fc; }
    label { grid-column: span 2; display: grid; gap: 4px; }
    input { height: 40px; padding: 0 12px; border: 1px solid #7f8d9d; border-radius: 8px; color: #1f2a38; }
    [role="alert"] { grid-column: span 2; height: 18px; margin: -4px 0 -16px; color: #c62828; font-size: 12px; }
  `);
  document.adoptedStyleSheets.push(sheet);

  const make = <Tag extends keyof HTMLElementTagNameMap>(
    tag: Tag,
    set?: Partial<HTMLElementTagNameMap[Tag]>,
  ) => {
    const made = document.createElement(tag);
    Object.assign(made as HTMLElement, set as object);
    return made;
  };
  const places = make('aside');
  const trail = make('nav');
  // A size above 1 makes this an open list instead of a drop-down, and lets it start with nothing
  // selected.
  const list = make('select', { size: 2 });
  const empty = make('p', { className: 'empty', textContent: choice.emptyText });
  const field = make('input', { value: choice.name, spellcheck: false });
  const label = make('label', { textContent: choice.label });
  const refusal = make('p', { role: 'alert' });
  const element = make('section');
  label.append(field);
  element.append(places, trail, list, empty, label, refusal);

  let folder = choice.folder;
  // Number of the newest request; go() compares its own with it after waiting.
  let latest = 0;

  // Whether a button is the current one is settled when it is built, so show() must run after each
  // change of folder.
  const buttonTo = ({ name, path }: Place) =>
    make('button', {
      textContent: name,
      title: name,
      ariaCurrent: String(path === folder.path),
      onclick: () => void go(path),
    });

  function show() {
    places.replaceChildren(...choice.places.map(buttonTo));
    // Of a trail of seven folders, the last five are shown.
    trail.replaceChildren(...folder.trail.slice(-5).map(buttonTo));
    const options = document.createDocumentFragment();
    for (const { name, isFolder } of folder.entries)
      options.append(make('option', { textContent: name, className: isFolder ? 'folder' : '' }));
    // New options come without a selection, so marked() finds nothing until the user picks an
    // entry.
    list.replaceChildren(options);
    list.scrollTop = 0;
    list.ariaLabel = folder.trail.at(-1)?.name ?? '';
    list.hidden = folder.entries.length === 0;
    empty.hidden = !list.hidden;
  }

  async function go(text: string) {
    const turn = ++latest;
    const step = await follow(folder.path, text);
    // If a second folder is asked for while the first answer is pending, latest is 2 and the
    // answer to turn 1 is dropped, however late it comes.
    if (turn !== latest) return;
    refusal.textContent = step.kind === 'refused' ? step.text : '';
    if (step.kind === 'file') choose(step.path);
    if (step.kind !== 'folder') return;
    // From the field, the focus goes back to the field. From a button, which show() replaces, it
    // goes to the list, unless that is hidden.
    const wasTyped = document.activeElement === field;
    folder = step.folder;
    if (!choice.keepsName) field.value = '';
    else if (text === field.value.trim()) field.value = choice.name;
    show();
    if (wasTyped || list.hidden) focus();
    else list.focus();
  }

  /** With the name marked up to its extension, so that typing replaces it. */
  function focus() {
    field.focus();
    // "report.txt" is marked up to 6, just "report". ".env" with its dot at 0, and a name without
    // a dot, are marked whole.
    const dot = field.value.lastIndexOf('.');
    field.setSelectionRange(0, dot > 0 ? dot : field.value.length);
  }

  // Options stand in the order of the entries, so the index fits both. Without a selection it is
  // -1, and the result is undefined.
  const marked = () => folder.entries[list.selectedIndex];

  function openMarked() {
    const entry = marked();
    // The "./" also sets this apart from a typed name: entering "Reports" from the list leaves the
    // file name in the field alone, while typing "Reports" there brings back choice.name.
    if (entry) void go(`./${entry.name}`);
  }

  // With keepsName the field decides, even when an entry is marked. Otherwise a marked entry goes
  // first, and an empty field just gets the focus.
  function confirm() {
    if (!choice.keepsName && marked()) openMarked();
    else if (field.value.trim() === '') field.focus();
    else void go(field.value.trim());
  }

  list.addEventListener('change', () => {
    const entry = marked();
    // While a new file is being named, marking a folder must not overwrite that name.
    if (entry && !(choice.keepsName && entry.isFolder)) field.value = entry.name;
    refusal.textContent = '';
  });
  // A double click on the list's own empty area, not on an option, opens nothing.
  list.addEventListener('dblclick', (event) => event.target !== list && openMarked());
  list.addEventListener('keydown', (event) => {
    // The folder above; undefined at the top of the trail, where Backspace does nothing.
    const above = folder.trail.at(-2);
    if (event.key === 'Backspace' && above) void go(above.path);
    else if (event.key === 'Enter' && !event.repeat) (marked() ? openMarked : confirm)();
  });
  field.addEventListener('input', () => {
    // Typing drops the mark, or confirm() could open the marked entry instead of the typed name.
    list.selectedIndex = -1;
    refusal.textContent = '';
  });
  field.addEventListener('keydown', (event) => {
    // Enter may also end the composition of a character, and a held key repeats; neither confirms.
    if (event.key === 'Enter' && !event.isComposing && !event.repeat) confirm();
  });

  show();
  return { element, focus, confirm };
}
