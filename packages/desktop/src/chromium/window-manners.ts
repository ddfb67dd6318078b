import type { Tell } from './bridge-context';

/*
 * These functions run in the page's process, from their source text. Each of them uses nothing from outside itself
 * but its parameters and the browser's own objects.
 */

/** In the bridge's context too: the window behaves as a program's, not as a browser's. */
export function windowManners(page: string): void {
  /** Keys with Ctrl that edit text; all others would do something of the browser's own. */
  const editing =
    /^(?:[acvxyz]|Shift\+[vz]|(?:Shift\+)?(?:Arrow\w+|Home|End)|Backspace|Delete|Insert|Enter| )$/i;
  const browserOwn = (event: KeyboardEvent): boolean => {
    if (event.getModifierState('AltGraph') || (event.ctrlKey && event.altKey)) return false;
    if (/^(?:F\d+|Browser\w+|Launch\w+)$/.test(event.key)) return !event.altKey;
    if (event.altKey) return event.key !== 'Alt' && event.key !== 'Tab';
    if (event.ctrlKey || event.metaKey) return !editing.test(`${event.shiftKey ? 'Shift+' : ''}${event.key}`);
    return event.shiftKey && event.key === 'Escape';
  };
  // In the capture phase, so that no script of the page can leave a key to the browser.
  const refuse = (type: string, when: (event: Event) => boolean) =>
    addEventListener(
      type,
      (event) => {
        if (when(event)) event.preventDefault();
      },
      { capture: true, passive: false },
    );
  refuse('keydown', (event) => browserOwn(event as KeyboardEvent));
  refuse('contextmenu', () => true);
  // Outside a field, "select all" would mark every label in the window. It takes a shown text that has the focus.
  addEventListener('selectstart', (event) => {
    if (event.target !== document.body) return;
    event.preventDefault();
    const focused = document.activeElement;
    if (focused?.matches('[role="document"]')) getSelection()?.selectAllChildren(focused);
  });
  refuse('wheel', (event) => (event as WheelEvent).ctrlKey);
  // The side buttons would go back in the history, the middle one opens links and pastes.
  refuse('mouseup', (event) => (event as MouseEvent).button > 2);
  refuse('auxclick', () => true);
  // A file dropped where the page takes none would be opened in its place.
  refuse('dragover', () => true);
  refuse('drop', () => true);

  // The document stays: only its own address may be loaded again.
  let reloading = false;
  navigation.addEventListener('navigate', (event) => {
    const { url, sameDocument } = event.destination;
    if (sameDocument) return;
    reloading = url.replace(/#.*/s, '') === page;
    if (!reloading) event.preventDefault();
  });

  // The question itself is never shown: it hands the decision to the main process.
  addEventListener('beforeunload', (event) => {
    if (!reloading) event.preventDefault();
  });
}

/** In the bridge's context too: a window without a frame is moved by its title bar and sized at its edges. */
export function windowGrips(tell: Tell): void {
  const EDGE = 5;
  const CURSORS: Record<string, string> = {
    n: 'ns',
    s: 'ns',
    e: 'ew',
    w: 'ew',
    ne: 'nesw',
    sw: 'nesw',
    nw: 'nwse',
    se: 'nwse',
  };
  const cursor = new CSSStyleSheet();
  let shown = '';
  /** The pointer's position when the button went down; moved: whether that has become a drag. */
  let held: { x: number; y: number; edges: string; moved: boolean } | null = null;

  const fillsScreen = () => outerWidth >= screen.availWidth && outerHeight >= screen.availHeight;
  const edgesAt = ({ clientX, clientY }: MouseEvent): string => {
    if (fillsScreen()) return '';
    const vertical = clientY < EDGE ? 'n' : clientY >= innerHeight - EDGE ? 's' : '';
    return vertical + (clientX < EDGE ? 'w' : clientX >= innerWidth - EDGE ? 'e' : '');
  };
  const onTitleBar = ({ clientX, clientY }: MouseEvent) =>
    // The foremost element that says anything decides, so the title bar is felt through a dialog's backdrop.
    document
      .elementsFromPoint(clientX, clientY)
      .map((element) => getComputedStyle(element).getPropertyValue('app-region'))
      .find((region) => region !== 'none') === 'drag';
  const showCursor = (edges: string) => {
    if (edges === shown) return;
    shown = edges;
    cursor.replaceSync(edges === '' ? '' : `* { cursor: ${CURSORS[edges]}-resize !important }`);
    if (!document.adoptedStyleSheets.includes(cursor)) document.adoptedStyleSheets.push(cursor);
  };

  addEventListener(
    'pointerdown',
    (event) => {
      held = null;
      if (event.button !== 0 || event.pointerType !== 'mouse') return;
      const edges = edgesAt(event);
      if (edges === '' && !onTitleBar(event)) return;
      held = { x: event.screenX, y: event.screenY, edges, moved: false };
      if (edges !== '') event.stopImmediatePropagation();
    },
    true,
  );
  addEventListener(
    'pointermove',
    (event) => {
      if (event.buttons !== 1) held = null;
      if (held === null) {
        showCursor(event.buttons === 0 ? edgesAt(event) : '');
        return;
      }
      const { screenX: x, screenY: y } = event;
      if (!held.moved) {
        // A click may tremble.
        if (Math.abs(x - held.x) + Math.abs(y - held.y) < 4) return;
        held.moved = true;
        const across = event.clientX / innerWidth;
        tell({ what: 'grab', edges: held.edges, x: held.x, y: held.y, across, down: event.clientY });
      }
      tell({ what: 'drag', x, y });
    },
    true,
  );
  // The press that sized the window must not select text, nor click what lies under the edge.
  const keepFromPage = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  addEventListener(
    'mousedown',
    (event) => {
      if (held !== null && held.edges !== '') keepFromPage(event);
    },
    true,
  );
  addEventListener(
    'click',
    (event) => {
      if (held !== null && (held.edges !== '' || held.moved)) keepFromPage(event);
      held = null;
    },
    true,
  );
  addEventListener('dblclick', (event) => {
    if (onTitleBar(event)) tell({ what: 'title-double-click' });
  });
}
