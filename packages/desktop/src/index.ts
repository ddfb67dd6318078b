/**
 * What the main process asks of the machine's desktop. `chromium` serves it with a Chromium window,
 * `scripted` is the double for tests. Every path here is a Windows path.
 */
export interface Desktop {
  readonly app: DesktopApp;
  readonly windows: DesktopWindows;
  readonly channels: PageChannels;
  readonly dialogs: DesktopDialogs;
  readonly shell: DesktopShell;
  readonly power: DesktopPower;
  readonly secrets: ProtectedStorage;
  /** Only after `app.whenReady` has settled. */
  startChild(options: ChildOptions): ChildHandle;
}

/** Ends a subscription. */
export type Unsubscribe = () => void;

export interface Cancellable {
  cancel(): void;
}

export interface DesktopApp {
  /** Whether this is an installed build rather than a development one. */
  readonly installed: boolean;
  /** Plain digits x.y.z. */
  readonly version: string;
  readonly programDir: string;
  readonly resourcesDir: string;
  readonly mainScriptDir: string;
  readonly documentsDir: string;
  readonly hostName: string;
  /** This process's arguments, without the program and the script. */
  readonly commandLine: readonly string[];
  /** Lock and per-user data folder follow the name: set it before asking for the lock. */
  setName(name: string): void;
  readonly name: string;
  readonly userDataDir: string;
  requestSingleInstanceLock(): Promise<boolean>;
  /** The second process's whole command line; held back until the ready continuation has run. */
  onSecondInstance(listener: (commandLine: readonly string[]) => void): Unsubscribe;
  /**
   * For a process that is about to quit: a second start waits for its end, and then runs itself. Until then the
   * listener hears its command line.
   */
  holdSecondStarts(onStart?: (commandLine: readonly string[]) => void): void;
  /** Runs the continuation once the desktop can open windows; second starts wait until it has settled. */
  whenReady(continuation?: () => void | Promise<void>): Promise<void>;
  /** Raises "before quit", then closes every window (their guards count), then ends the process. */
  quit(): void;
  onBeforeQuit(listener: (event: Cancellable) => void): Unsubscribe;
  onAllWindowsClosed(listener: () => void): Unsubscribe;
  removeMenu(): void;
}

export interface WindowOptions {
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  frameless: boolean;
  /** Stays hidden until `show`. */
  hidden: boolean;
  title: string;
  icon?: string;
  /** The script that runs in a context of its own before any page script. */
  bridgeScript: string;
  security: PageSecurity;
}

/** The only terms on which a page is shown. */
export interface PageSecurity {
  readonly sandboxed: true;
  readonly isolatedBridge: true;
  readonly systemModules: false;
  readonly sameOriginRules: true;
}

export type WindowEvent = 'ready-to-show' | 'loaded' | 'maximize' | 'unmaximize' | 'closed' | 'focus';

export interface DesktopWindow {
  /** Identifies the window's page on the request channel. */
  readonly pageId: number;
  on(event: WindowEvent, listener: () => void): Unsubscribe;
  /** Each time the window is asked to close, by whomever; a cancelled one stays open. */
  onClose(listener: (event: Cancellable) => void): Unsubscribe;
  isDestroyed(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  show(): void;
  focus(): void;
  restore(): void;
  minimize(): void;
  maximize(): void;
  unmaximize(): void;
  /** Asks the window to close; its close listeners may refuse. */
  close(): void;
  /** The client's own page out of its folder, at the given fragment. */
  loadFile(path: string, fragment: string): void;
  /** A page of the development server, which then is the client's own page. */
  loadUrl(url: string): void;
  readonly devTools: DevTools;
}

export interface PageKey {
  key: string;
  control: boolean;
  meta: boolean;
  shift: boolean;
}

export interface DevTools {
  isOpen(): boolean;
  open(): void;
  close(): void;
  /** Keys before the page sees them. */
  onKey(listener: (key: PageKey) => void): Unsubscribe;
}

export interface DesktopWindows {
  create(options: WindowOptions): DesktopWindow;
  all(): readonly DesktopWindow[];
  byPage(pageId: number): DesktopWindow | undefined;
  focused(): DesktopWindow | undefined;
  /** Any window, before its first event. */
  onCreated(listener: (window: DesktopWindow) => void): Unsubscribe;
  /** Any window. */
  onFocus(listener: (window: DesktopWindow) => void): Unsubscribe;
}

/**
 * Messages to and from the pages. Values are plain data, dates, maps and byte arrays; an absent field stays
 * absent. Events and answers reach a page in the order in which they were sent.
 */
export interface PageChannels {
  /**
   * One responder for each channel; answers may leave in any order. `own` is false when the request doesn't
   * come from the client's page as the window shows it now: refuse it.
   */
  handle(
    channel: string,
    responder: (value: unknown, pageId: number, own: boolean) => Promise<unknown>,
  ): void;
  /** To every live page. */
  broadcast(channel: string, value: unknown): void;
}

export interface MessageBox {
  kind: 'warning' | 'info';
  title: string;
  message: string;
  detail?: string;
  buttons: readonly string[];
  /** Index of the button chosen by Enter, and by closing the box. */
  defaultButton: number;
  cancelButton: number;
  /** Raised, it closes the box. */
  until?: AbortSignal;
}

export interface FileFilter {
  name: string;
  extensions: readonly string[];
}

export interface DesktopDialogs {
  /** Gives the index of the chosen button. */
  message(box: MessageBox, owner?: DesktopWindow): Promise<number>;
  openFile(
    options: { defaultPath?: string; title?: string; filters?: readonly FileFilter[] },
    owner?: DesktopWindow,
  ): Promise<string | null>;
  /** `defaultPath` is a whole path or a bare name. */
  saveFile(
    options: { defaultPath?: string; title?: string; filters?: readonly FileFilter[] },
    owner?: DesktopWindow,
  ): Promise<string | null>;
}

export interface DesktopShell {
  /** In the default browser; false when none opened it. */
  openExternal(url: string): Promise<boolean>;
  /** The empty text on success, else what went wrong. */
  openPath(path: string): Promise<string>;
  showInFolder(path: string): void;
  writeClipboard(text: string): Promise<void>;
}

export interface DesktopPower {
  onSuspend(listener: () => void): Unsubscribe;
  onResume(listener: () => void): Unsubscribe;
}

/** Readable only by this user on this computer. */
export interface ProtectedStorage {
  isAvailable(): boolean;
  encrypt(text: string): Uint8Array;
  decrypt(bytes: Uint8Array): string;
}

export interface ChildOptions {
  /** Path of the program's script. */
  script: string;
  serviceName: string;
  env: Readonly<Record<string, string>>;
}

/** Messages are structured: bytes and 64-bit integers arrive as such. */
export interface ChildHandle {
  post(message: unknown): void;
  onMessage(listener: (message: unknown) => void): Unsubscribe;
  /** 0 only for a process that ended by itself and well; a killed one gives another number. */
  onExit(listener: (code: number) => void): Unsubscribe;
  kill(): void;
}
