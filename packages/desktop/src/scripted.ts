/*
 * Plays the desktop in memory: what the main process does is kept in state that a test reads, and
 * what a user, a child or a second process does is raised by hand. A window event runs through the
 * window's `raise` to the desktop's `onWindow`, which updates `live` and `focusedWindow` before
 * the window's own listeners hear it. Dialogs and answers meet in two queues, so either may come
 * first. Quitting and `onWindow` share the `quitting` flag, which tells windows closed by a quit
 * from those closed one by one.
 */
import type {
  Cancellable,
  ChildHandle,
  ChildOptions,
  Desktop,
  DesktopWindow,
  MessageBox,
  PageChannels,
  PageKey,
  WindowEvent,
  WindowOptions,
} from '.';
import { mayGoOn, Signal } from './signal';

type PickerOptions = Parameters<Desktop['dialogs']['openFile']>[0];

/** What a dialog was asked, and the answer that it waits for or got from the queue. */
export type ShownDialog =
  | { kind: 'message'; box: MessageBox }
  | { kind: 'open' | 'save'; options: PickerOptions };

export interface ScriptedOptions {
  installed?: boolean;
  commandLine?: readonly string[];
  /** False: another process holds the single-instance lock. */
  lockFree?: boolean;
  /** Windows path under which all the desktop's folders lie. */
  root?: string;
}

/** A window without a screen: what is done to it shows in its state, what a user does is raised by hand. */
export class ScriptedWindow implements DesktopWindow {
  /**
   * Filled on the first subscription to an event; raising one that nobody listens to reaches only
   * the desktop.
   */
  private readonly signals = new Map<WindowEvent, Signal>();
  private readonly closing = new Signal<Cancellable>();
  private readonly keys = new Signal<PageKey>();
  private destroyed = false;
  private state: 'normal' | 'minimized' | 'maximized' = 'normal';
  private toolsOpen = false;
  visible = false;
  /** Address or file with fragment, as last loaded. */
  loaded: string | null = null;

  constructor(
    readonly pageId: number,
    readonly options: WindowOptions,
    private readonly onEvent: (event: WindowEvent, window: ScriptedWindow) => void,
  ) {}

  on(event: WindowEvent, listener: () => void) {
    const signal = this.signals.get(event) ?? new Signal();
    this.signals.set(event, signal);
    return signal.on(listener);
  }
  onClose(listener: (event: Cancellable) => void) {
    return this.closing.on(listener);
  }
  /**
   * The order matters: a 'closed' listener already finds `isDestroyed()` true and the window gone
   * from the desktop's list, because `onEvent` runs before the window's own listeners.
   */
  raise(event: WindowEvent): void {
    if (event === 'closed') this.destroyed = true;
    this.onEvent(event, this);
    this.signals.get(event)?.raise();
  }
  press(key: PageKey): void {
    this.keys.raise(key);
  }

  isDestroyed = () => this.destroyed;
  isMinimized = () => this.state === 'minimized';
  isMaximized = () => this.state === 'maximized';
  show(): void {
    this.visible = true;
  }
  focus(): void {
    this.raise('focus');
  }
  /**
   * Gives 'normal' even when the window was maximized before it was minimized, as the earlier
   * state isn't kept. A maximized window stays as it is.
   */
  restore(): void {
    if (this.state === 'minimized') this.state = 'normal';
  }
  minimize(): void {
    this.state = 'minimized';
  }
  /**
   * Returns early when nothing changes, so that a repeated call raises no second event;
   * `unmaximize` does likewise.
   */
  maximize(): void {
    if (this.state === 'maximized') return;
    this.state = 'maximized';
    this.raise('maximize');
  }
  unmaximize(): void {
    if (this.state !== 'maximized') return;
    this.state = 'normal';
    this.raise('unmaximize');
  }
  /**
   * A destroyed window doesn't ask its listeners again, so a second close neither runs the guards
   * nor raises 'closed' once more.
   */
  close(): void {
    if (!this.destroyed && mayGoOn(this.closing)) this.raise('closed');
  }
  loadFile(path: string, fragment: string): void {
    this.loaded = `${path}#${fragment}`;
  }
  loadUrl(url: string): void {
    this.loaded = url;
  }
  readonly devTools = {
    isOpen: () => this.toolsOpen,
    open: () => {
      this.toolsOpen = true;
    },
    close: () => {
      this.toolsOpen = false;
    },
    onKey: (listener: (key: PageKey) => void) => this.keys.on(listener),
  };
}

/** A child process that a test plays itself. */
export class ScriptedChild implements ChildHandle {
  readonly posted: unknown[] = [];
  private readonly messages = new Signal<unknown>();
  private readonly exits = new Signal<number>();
  private ended = false;

  constructor(readonly options: ChildOptions) {}

  /**
   * Stores a copy, so that later changes by the sender don't alter the record. Values that can't
   * be cloned, such as functions, throw here. After the exit, messages are dropped.
   */
  post(message: unknown): void {
    if (!this.ended) this.posted.push(structuredClone(message));
  }
  onMessage(listener: (message: unknown) => void) {
    return this.messages.on(listener);
  }
  onExit(listener: (code: number) => void) {
    return this.exits.on(listener);
  }
  /**
   * Any code but 0 would do for callers that tell a good end from a killed process.
   */
  kill(): void {
    this.exit(137);
  }
  say(message: unknown): void {
    if (!this.ended) this.messages.raise(structuredClone(message));
  }
  exit(code: number): void {
    if (this.ended) return;
    // Set before the listeners run: one that calls `kill` in answer to the exit would otherwise
    // raise a second exit.
    this.ended = true;
    this.exits.raise(code);
  }
}

/** A desktop for tests of the main process. Nothing happens by itself; everything asked for can be seen. */
export class ScriptedDesktop implements Desktop {
  /** All dialogs so far. */
  readonly shown: ShownDialog[] = [];
  /**
   * Answers given ahead of their dialogs. It fills only while `openDialogs` is empty, and
   * `openDialogs` only while this is empty, so both are served in the order of arrival.
   */
  private readonly answers: (number | string | null)[] = [];
  private readonly openDialogs: ((answer: number | string | null) => void)[] = [];
  readonly sent: { channel: string; value: unknown }[] = [];
  readonly children: ScriptedChild[] = [];
  readonly live: ScriptedWindow[] = [];
  readonly opened: string[] = [];
  readonly revealed: string[] = [];
  clipboard = '';
  /** What opening a path answers: the empty text is success. */
  openPathAnswer = '';
  hasEnded = false;
  holdsSecondStarts = false;
  /**
   * Until a listener is given, held starts are dropped without a trace.
   */
  private onHeldStart: (commandLine: readonly string[]) => void = () => undefined;
  /** False: this computer offers no protected storage. */
  storageAvailable = true;

  private readonly responders = new Map<string, Parameters<PageChannels['handle']>[1]>();
  private readonly created = new Signal<ScriptedWindow>();
  private readonly focusGained = new Signal<ScriptedWindow>();
  private readonly secondInstance = new Signal<readonly string[]>();
  private readonly beforeQuit = new Signal<Cancellable>();
  private readonly allClosed = new Signal();
  private readonly suspended = new Signal();
  private readonly resumed = new Signal();
  private focusedWindow: ScriptedWindow | undefined;
  private quitting = false;
  private lastPage = 0;

  readonly app: Desktop['app'];

  constructor(options: ScriptedOptions = {}) {
    this.app = this.makeApp(options);
  }

  /** The next dialog's answer: a button's index, a picked path, or null for closing it. */
  answer(...answers: (number | string | null)[]): void {
    for (const answer of answers) {
      // The dialog that has waited longest gets the answer. With one dialog open, `answer(0,
      // null)` gives it 0 and queues null for the next.
      const waiting = this.openDialogs.shift();
      if (waiting) waiting(answer);
      else this.answers.push(answer);
    }
  }
  startAgain(commandLine: readonly string[]): void {
    if (this.holdsSecondStarts) this.onHeldStart(commandLine);
    else this.secondInstance.raise(commandLine);
  }
  suspend(): void {
    this.suspended.raise();
  }
  resume(): void {
    this.resumed.raise();
  }
  /** Sends a request as the page of the given window. */
  request(channel: string, value: unknown, pageId = this.live[0]?.pageId ?? 0, own = true): Promise<unknown> {
    const responder = this.responders.get(channel);
    // Rejects instead of waiting for ever, so a missing or misspelt channel shows at once.
    if (!responder) return Promise.reject(new Error(`nobody answers on ${channel}`));
    return responder(structuredClone(value), pageId, own);
  }

  private show(dialog: ShownDialog): Promise<number | string | null> {
    this.shown.push(dialog);
    const ready = this.answers.shift();
    // Compares with undefined because null, 0 and the empty text are answers too; a test for truth
    // would leave the dialog open.
    if (ready !== undefined) return Promise.resolve(ready);
    return new Promise((done) => this.openDialogs.push(done));
  }

  private makeApp(options: ScriptedOptions): Desktop['app'] {
    const root = options.root ?? 'C:\\Corvel';
    let name = 'CvlClient';
    return {
      installed: options.installed ?? false,
      version: '1.0.0',
      programDir: root,
      resourcesDir: `${root}\\resources`,
      mainScriptDir: `${root}\\dist\\main`,
      documentsDir: `${root}\\Documents`,
      hostName: 'desk',
      commandLine: options.commandLine ?? [],
      setName: (next) => {
        name = next;
      },
      get name() {
        return name;
      },
      // A getter, so that it follows `setName`: with the default root it gives
      // C:\Corvel\CvlClient, and after `setName('Other')` C:\Corvel\Other.
      get userDataDir() {
        return `${root}\\${name}`;
      },
      requestSingleInstanceLock: async () => options.lockFree ?? true,
      onSecondInstance: (listener) => this.secondInstance.on(listener),
      // Can't be undone on this desktop. A further call without a listener keeps the earlier one.
      holdSecondStarts: (onStart) => {
        this.holdsSecondStarts = true;
        this.onHeldStart = onStart ?? this.onHeldStart;
      },
      // Being async, it turns an error thrown by the continuation into a rejection, and settles
      // only after the continuation has.
      whenReady: async (continuation) => continuation?.(),
      quit: () => {
        // Stops a quit that is called from within a close listener, and any quit after the desktop
        // has ended. A cancelled 'before quit' leaves all windows unasked.
        if (this.quitting || !mayGoOn(this.beforeQuit)) return;
        this.quitting = true;
        // Goes over a copy, because each closed window removes itself from `live`; the loop over
        // the list itself would skip the neighbour.
        for (const window of [...this.live]) window.close();
        // Of two windows where one refuses, the other is gone and one stays live: the flag falls
        // back to false and a later quit can try again. With none left it stays true.
        this.quitting = this.live.length === 0;
        this.hasEnded = this.quitting;
      },
      onBeforeQuit: (listener) => this.beforeQuit.on(listener),
      onAllWindowsClosed: (listener) => this.allClosed.on(listener),
      removeMenu: () => undefined,
    };
  }

  readonly windows: Desktop['windows'] = {
    create: (options) => {
      // The callback names `window` before it is assigned, which works because the constructor
      // raises no event. Page numbers start at 1 and aren't used again.
      const window = new ScriptedWindow(++this.lastPage, options, (event) => this.onWindow(event, window));
      // Listed before `created` is raised, so that a listener already finds the window through
      // `all` and `byPage`.
      this.live.push(window);
      this.created.raise(window);
      return window;
    },
    all: () => [...this.live],
    byPage: (pageId) => this.live.find((window) => window.pageId === pageId),
    focused: () => this.focusedWindow,
    onCreated: (listener) => this.created.on(listener),
    onFocus: (listener) => this.focusGained.on(listener),
  };

  private onWindow(event: WindowEvent, window: ScriptedWindow): void {
    if (event === 'focus') {
      this.focusedWindow = window;
      this.focusGained.raise(window);
    }
    if (event !== 'closed') return;
    this.live.splice(this.live.indexOf(window), 1);
    if (this.focusedWindow === window) this.focusedWindow = undefined;
    // Not raised during a quit, so that a listener which quits on the last closed window isn't
    // called by the quit itself.
    if (this.live.length === 0 && !this.quitting) this.allClosed.raise();
  }

  readonly channels: PageChannels = {
    // A second responder for the same channel replaces the first.
    handle: (channel, responder) => void this.responders.set(channel, responder),
    // Recorded once per call, however many windows are live, and as a copy taken at the time of
    // sending.
    broadcast: (channel, value) => void this.sent.push({ channel, value: structuredClone(value) }),
  };

  readonly dialogs: Desktop['dialogs'] = {
    message: async (box) => {
      const closed = new Promise<null>((done) => box.until?.addEventListener('abort', () => done(null)));
      // The abort gives null, just as a user who closes the box does; null then counts as the
      // cancel button below.
      const answer = await Promise.race([this.show({ kind: 'message', box }), closed]);
      return typeof answer === 'number' ? answer : box.cancelButton;
    },
    openFile: async (options) => this.picked(await this.show({ kind: 'open', options })),
    saveFile: async (options) => this.picked(await this.show({ kind: 'save', options })),
  };

  /**
   * A number is an answer for a message box, so for a file picker it counts as closed without a
   * choice.
   */
  private picked(answer: number | string | null): string | null {
    return typeof answer === 'string' ? answer : null;
  }

  readonly shell: Desktop['shell'] = {
    openExternal: async (url) => {
      this.opened.push(url);
      return true;
    },
    openPath: async (path) => {
      // Shares the list with `openExternal`, and records the path even when `openPathAnswer`
      // reports a failure.
      this.opened.push(path);
      return this.openPathAnswer;
    },
    showInFolder: (path) => void this.revealed.push(path),
    writeClipboard: async (text) => {
      this.clipboard = text;
    },
  };

  readonly power: Desktop['power'] = {
    onSuspend: (listener) => this.suspended.on(listener),
    onResume: (listener) => this.resumed.on(listener),
  };

  /** Not secret, but as unreadable to a careless caller as the real one. */
  readonly secrets: Desktop['secrets'] = {
    isAvailable: () => this.storageAvailable,
    // The same XOR undoes itself: "s" is 0x73, becomes 0x29 here and 0x73 again in `decrypt`. The
    // prefix lets `decrypt` refuse bytes that didn't come from here.
    encrypt: (text) => new TextEncoder().encode(`sealed:${text}`).map((byte) => byte ^ 0x5a),
    decrypt: (bytes) => {
      const text = new TextDecoder().decode(bytes.map((byte) => byte ^ 0x5a));
      if (!text.startsWith('sealed:')) throw new Error('not a protected value');
      return text.slice('sealed:'.length);
    },
  };

  /**
   * Starts no process. The test finds the child in `children` and speaks for it with `say` and
   * `exit`.
   */
  startChild(options: ChildOptions): ScriptedChild {
    const child = new ScriptedChild(options);
    this.children.push(child);
    return child;
  }
}
