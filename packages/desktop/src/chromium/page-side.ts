import type { BridgeHost, ExposedApi } from '../bridge-host';
import type { MessageHead, ValueCodec } from './values';
import type { GripNews } from './window-grip';

/*
 * The functions of this file run in the page's process, from their source text. Each of them uses nothing from
 * outside itself but its parameters and the browser's own objects.
 *
 * The bridge script has a context of its own. It shares the document with the page, but no object: the two meet
 * on a comment that belongs to no document and that only they know. Its text holds the question, then the
 * answer; events on it say whose turn it is.
 */

type AnyFunction = (...args: unknown[]) => unknown;

/** One value on its way across: copied, or a function that stays where it is. */
type Crossing = { value: unknown } | { function: number };
type Failure = { name: string; message: string };
type Outcome = { result: Crossing } | { failure: Failure };
type Question =
  | { ask: 'call'; function: number; args: Crossing[] }
  | { ask: 'settle'; promise: number; outcome: Outcome }
  | { ask: 'forget'; function: number }
  | { ask: 'expose'; name: string; api: ApiShape }
  | { ask: 'start' };

export interface ApiShape {
  [name: string]: { record: ApiShape } | { item: Crossing };
}

/** One side's end of the crossing; both contexts run this same code. */
export function crossingEnd(codec: ValueCodec, port: Comment, side: 'bridge' | 'page') {
  const other = side === 'bridge' ? 'page' : 'bridge';
  const given = new Map<number, AnyFunction>();
  const givenIds = new WeakMap<AnyFunction, number>();
  const taken = new Map<number, WeakRef<AnyFunction>>();
  const promises = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  /** Socket messages by the bytes they brought. */
  const carriers = new WeakMap<ArrayBufferLike, Event>();
  let arrived: Uint8Array[] = [];
  let texts: string[] = [];
  let lastId = 0;

  // A function that nobody here holds any more can go on the other side too.
  const dropped = new FinalizationRegistry<number>((id) => {
    if (taken.get(id)?.deref() !== undefined) return;
    taken.delete(id);
    ask({ ask: 'forget', function: id });
  });

  function write(message: unknown): void {
    const { json, bytes, texts: fields = [] } = codec.pack(message);
    for (const text of fields) {
      port.data = text;
      port.dispatchEvent(new Event(`text-for-${other}`));
    }
    for (const part of bytes) {
      const isWhole = part.byteLength === part.buffer.byteLength;
      const carrier = isWhole ? carriers.get(part.buffer) : undefined;
      // Both contexts may look into the same socket message: its bytes cross without being copied.
      if (carrier) port.dispatchEvent(carrier);
      else
        port.dispatchEvent(new CustomEvent(`bytes-for-${other}`, { detail: isWhole ? part : part.slice() }));
    }
    port.data = JSON.stringify(json);
  }

  function read(): unknown {
    const message = codec.unpack({ json: JSON.parse(port.data), bytes: arrived, texts });
    arrived = [];
    texts = [];
    port.data = '';
    return message;
  }

  /** The other side answers before the event's dispatch returns. */
  function ask(question: Question): unknown {
    write(question);
    port.dispatchEvent(new Event(`for-${other}`));
    const answer = read() as Outcome | { promise: number };
    if ('failure' in answer) throw errorOf(answer.failure);
    if ('result' in answer) return take(answer.result);
    return new Promise((resolve, reject) => promises.set(answer.promise, { resolve, reject }));
  }

  port.addEventListener(`for-${side}`, () => {
    try {
      write(respond(read() as Question));
    } catch (error) {
      write({ failure: failureOf(error) });
    }
  });
  port.addEventListener(`text-for-${side}`, () => texts.push(port.data));
  port.addEventListener(`bytes-for-${side}`, (event) =>
    arrived.push((event as CustomEvent<Uint8Array>).detail),
  );
  if (side === 'page') {
    port.addEventListener('message', (event) => arrived.push(new Uint8Array((event as MessageEvent).data)));
  }

  function failureOf(error: unknown): Failure {
    return error instanceof Error
      ? { name: error.name, message: error.message }
      : { name: 'Error', message: String(error) };
  }

  function errorOf({ name, message }: Failure): Error {
    const error = new Error(message);
    if (name !== 'Error') error.name = name;
    return error;
  }

  function give(value: unknown): Crossing {
    if (typeof value !== 'function') return { value };
    const known = givenIds.get(value as AnyFunction);
    const id = known ?? ++lastId;
    givenIds.set(value as AnyFunction, id);
    given.set(id, value as AnyFunction);
    return { function: id };
  }

  /** The same function of the other side is the same function here, for as long as somebody holds it. */
  function take(item: Crossing): unknown {
    if (!('function' in item)) return item.value;
    const id = item.function;
    const known = taken.get(id)?.deref();
    if (known) return known;
    const stand: AnyFunction = (...args) => ask({ ask: 'call', function: id, args: args.map(give) });
    taken.set(id, new WeakRef(stand));
    dropped.register(stand, id);
    return stand;
  }

  function settle(promise: number, outcome: Outcome): void {
    try {
      ask({ ask: 'settle', promise, outcome });
    } catch (error) {
      ask({ ask: 'settle', promise, outcome: { failure: failureOf(error) } });
    }
  }

  function respond(question: Question): Outcome | { promise: number } {
    const done: Outcome = { result: { value: undefined } };
    switch (question.ask) {
      case 'call': {
        const target = given.get(question.function);
        if (!target) throw new Error('the function is gone');
        const result = target(...question.args.map(take));
        if (!(result instanceof Promise)) return { result: give(result) };
        const promise = ++lastId;
        result.then(
          (value) => settle(promise, { result: give(value) }),
          (error) => settle(promise, { failure: failureOf(error) }),
        );
        return { promise };
      }
      case 'settle': {
        const waiting = promises.get(question.promise);
        promises.delete(question.promise);
        if ('failure' in question.outcome) waiting?.reject(errorOf(question.outcome.failure));
        else waiting?.resolve(take(question.outcome.result));
        return done;
      }
      case 'forget':
        given.delete(question.function);
        return done;
      case 'expose':
        end.onExpose(question.name, question.api);
        return done;
      case 'start':
        end.onStart();
        return done;
    }
  }

  const end = {
    ask,
    give,
    take,
    /** Tells which socket message brought these bytes. */
    carry: (bytes: ArrayBuffer, message: MessageEvent): void => void carriers.set(bytes, message),
    onExpose: (_name: string, _api: ApiShape): void => undefined,
    onStart: (): void => undefined,
  };
  return end;
}

type CrossingEnd = typeof crossingEnd;

/** In the page's own context, before any of its scripts: puts there what the bridge exposes. */
export function pageContext(makeEnd: CrossingEnd, codec: ValueCodec): void {
  let port: Comment | null = null;
  addEventListener(
    'corvel-port',
    (event) => {
      port = (event as MouseEvent).relatedTarget as Comment;
    },
    { once: true },
  );
  dispatchEvent(new Event('corvel-page'));
  if (port === null) return;

  const end = makeEnd(codec, port, 'page');
  const build = (shape: ApiShape): object => {
    const api: Record<string, unknown> = {};
    for (const [name, part] of Object.entries(shape)) {
      api[name] = 'record' in part ? build(part.record) : end.take(part.item);
    }
    return Object.freeze(api);
  };
  end.onExpose = (name, shape) => {
    Object.defineProperty(globalThis, name, { value: build(shape), enumerable: true });
  };
  end.ask({ ask: 'start' });
}

export interface BridgeSettings {
  /** The client's page, without fragment: no other document gets a bridge. */
  page: string;
  socket: string;
  protocol: string;
  env: Record<string, string>;
  /** Whether keys are reported to the main process (for the developer tools only). */
  watchKeys: boolean;
}

/** What the window tells of itself, beside requests and events. */
export type WindowNews =
  | GripNews
  | { what: 'title-double-click' }
  | { what: 'focus' | 'blur' | 'resized' | 'shown' }
  | { what: 'key'; key: string; control: boolean; meta: boolean; shift: boolean };

type Tell = (news: WindowNews) => void;

/**
 * In the bridge's context: prepares `bridgeHost`, and gives the way to tell news of the window. Null where the
 * document isn't the client's page.
 */
export function bridgeContext(
  makeEnd: CrossingEnd,
  codec: ValueCodec,
  settings: BridgeSettings,
): Tell | null {
  if (window.top !== window || location.href.replace(/#.*/s, '') !== settings.page) return null;

  const exposed: [string, ApiShape][] = [];
  const port = document.createComment('');
  const end = makeEnd(codec, port, 'bridge');
  let started = false;
  end.onStart = () => {
    started = true;
    for (const [name, api] of exposed) end.ask({ ask: 'expose', name, api });
  };
  addEventListener(
    'corvel-page',
    () => dispatchEvent(new MouseEvent('corvel-port', { relatedTarget: port })),
    { once: true },
  );

  const describe = (api: ExposedApi): ApiShape => {
    const shape: ApiShape = {};
    for (const [name, part] of Object.entries(api)) {
      shape[name] =
        typeof part === 'object' && part !== null ? { record: describe(part) } : { item: end.give(part) };
    }
    return shape;
  };

  const calls = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  const listeners = new Map<string, ((value: unknown) => void)[]>();
  let lastCall = 0;
  let socket: WebSocket | null = null;
  let waiting: (string | Uint8Array)[] = [];

  const post = (head: MessageHead, value: unknown): void => {
    for (const part of codec.write(head, value)) {
      if (socket?.readyState === WebSocket.OPEN) socket.send(part as string);
      else waiting.push(part);
    }
  };

  const receive = (head: MessageHead, value: unknown): void => {
    if (head.kind === 'event') {
      for (const listener of listeners.get(head.channel) ?? []) listener(value);
    } else if (head.kind === 'answer') {
      const call = calls.get(head.id);
      calls.delete(head.id);
      if (head.ok) call?.resolve(value);
      else call?.reject(new Error(String(value)));
    }
  };

  /** Called by the main process with a secret that is good for this one connection. */
  const connect = (secret: string): void => {
    const next = new WebSocket(settings.socket, [settings.protocol, secret]);
    next.binaryType = 'arraybuffer';
    const read = codec.reader(receive);
    next.onmessage = (event) => {
      if (typeof event.data !== 'string') end.carry(event.data, event);
      read(event.data);
    };
    next.onopen = () => {
      socket = next;
      for (const part of waiting) next.send(part as string);
      waiting = [];
    };
    next.onclose = () => {
      if (socket !== next) return;
      socket = null;
      for (const call of calls.values()) call.reject(new Error('the connection to the main process broke'));
      calls.clear();
    };
  };

  const host: BridgeHost = {
    invoke: (channel, value) =>
      new Promise((resolve, reject) => {
        const id = ++lastCall;
        post({ kind: 'call', id, channel }, value);
        calls.set(id, { resolve, reject });
      }),
    on: (channel, listener) => {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
    },
    expose: (name, api) => {
      const shape = describe(api);
      exposed.push([name, shape]);
      if (started) end.ask({ ask: 'expose', name, api: shape });
    },
    env: Object.freeze(settings.env),
  };
  Object.assign(globalThis, { bridgeHost: host, corvelConnect: connect });

  const tell: Tell = (news) => post({ kind: 'window' }, news);
  addEventListener('focus', () => tell({ what: 'focus' }));
  addEventListener('blur', () => tell({ what: 'blur' }));
  addEventListener('resize', () => tell({ what: 'resized' }));
  document.addEventListener('visibilitychange', () => tell({ what: 'shown' }));
  if (settings.watchKeys) {
    addEventListener(
      'keydown',
      ({ key, ctrlKey, metaKey, shiftKey }) =>
        tell({ what: 'key', key, control: ctrlKey, meta: metaKey, shift: shiftKey }),
      true,
    );
  }
  return tell;
}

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
  const onTitleBar = ({ target }: Event) =>
    target instanceof Element && getComputedStyle(target).getPropertyValue('app-region') === 'drag';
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
