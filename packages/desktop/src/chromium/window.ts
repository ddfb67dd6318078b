import { basename, dirname } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { log } from '@corvel/log';
import { toNative } from '@corvel/windows-files';
import type {
  Cancellable,
  DesktopWindow,
  DevTools,
  PageKey,
  Unsubscribe,
  WindowEvent,
  WindowOptions,
} from '..';
import { mayGoOn, Signal } from '../signal';
import type { WindowNews } from './bridge-context';
import { Browser } from './browser';
import { deferred } from './deferred';
import { DevToolsWindow } from './dev-tools';
import type { Params } from './devtools-pipe';
import { PageLink } from './page-link';
import { bridgeScript, pageScript } from './page-scripts';
import { PageServer } from './page-server';
import { WindowFrame } from './window-frame';
import type { Room } from './window-grip';

const BRIDGE_CONTEXT = 'corvel-bridge';
/** How long a page that we close may take; one that hangs takes for ever. */
const CLOSING_MS = 3000;

export interface WindowHost {
  /** Folder for the browser's throw-away profiles. */
  profiles: string;
  /** Variables that the bridge script may read. */
  env: Record<string, string>;
  /** Its text. */
  bridgeScript(): string;
  /** How often a browser that breaks down is started again. Without any, a broken page ends the window too. */
  lives: number;
  onRequest(channel: string, value: unknown, window: ChromiumWindow, own: boolean): Promise<unknown>;
  onFocus(window: ChromiumWindow): void;
  /** With the failure, when it could not be opened or kept open. */
  onClosed(window: ChromiumWindow, failure?: Error): void;
}

export interface WindowLook extends Omit<WindowOptions, 'title' | 'bridgeScript' | 'security'> {
  /** Where on the screen its middle is at first. */
  middle?: { x: number; y: number };
  /** The display's number of the window that it stays above. */
  above?: number | null;
}

interface DocumentRequest {
  requestId: string;
  request: { url: string };
}

interface PageFrame {
  id: string;
  parentId?: string;
  url: string;
}

/** A window with the client's page, in a browser process of its own. */
export class ChromiumWindow implements DesktopWindow {
  private readonly server = new PageServer();
  private readonly link: PageLink;
  private readonly frame: WindowFrame;
  private readonly tools = new DevToolsWindow();
  private browser: Browser | null = null;
  private session = '';
  private target = '';
  /** The client's page, and the fragment with which it was loaded last. */
  private page = '';
  private fragment = '';
  private bridgeContext = 0;
  /** The smallest size that the display was told last. */
  private toldSmallest = '';
  private inputHolds = 0;
  private opened = false;
  private wasReady = false;
  private destroyed = false;
  private hasFocus = false;
  private watchKeys = false;
  private breakdowns = 0;
  /** Somebody refused to have it closed when its page had gone already. */
  private isWantedBack = false;
  /** Its browser has ended while a question was open: what becomes of the window waits for the question's end. */
  private isAway = false;
  /** While we ourselves load or close the page, its closing question is answered with yes. */
  private leaving = false;
  /** Nobody refused to have the window closed: it goes, and does not come back. */
  private closeAgreed = false;
  private readonly attached = deferred();
  /** One at a time, and not before the window is there. */
  private operations: Promise<unknown> = this.attached.promise;
  private readonly signals = new Map<WindowEvent, Signal>();
  private readonly closing = new Signal<Cancellable>();
  private readonly keys = new Signal<PageKey>();

  constructor(
    readonly pageId: number,
    readonly options: WindowLook,
    private readonly host: WindowHost,
  ) {
    if (options.icon) this.server.serveIcon(toNative(options.icon));
    this.link = new PageLink(this.server, {
      onRequest: (channel, value, own) => host.onRequest(channel, value, this, own),
      onNews: (news) => this.onNews(news),
      onBroken: () => void this.onLinkBroken(),
    });
    this.frame = new WindowFrame(
      options,
      (method, params) => this.send(method, params),
      (event) => this.signal(event).raise(),
    );
  }

  on(event: WindowEvent, listener: () => void): Unsubscribe {
    return this.signal(event).on(listener);
  }

  onClose(listener: (event: Cancellable) => void): Unsubscribe {
    return this.closing.on(listener);
  }

  isDestroyed(): boolean {
    return this.destroyed;
  }

  isMinimized(): boolean {
    return this.frame.state === 'minimized';
  }

  isMaximized(): boolean {
    return this.frame.state === 'maximized';
  }

  isFocused(): boolean {
    return this.hasFocus;
  }

  show(): void {
    this.enqueue(() => this.send('Page.bringToFront'));
  }

  focus(): void {
    this.show();
  }

  restore(): void {
    this.enqueue(() => this.frame.restore());
  }

  minimize(): void {
    this.enqueue(() => this.frame.set('minimized'));
  }

  maximize(): void {
    this.enqueue(() => this.frame.set('maximized'));
  }

  unmaximize(): void {
    this.enqueue(async () => {
      if (this.isMaximized()) await this.frame.set('normal');
    });
  }

  close(): void {
    this.askToClose();
  }

  /** Gives false when a listener refused. */
  askToClose(): boolean {
    if (this.destroyed) return true;
    if (!mayGoOn(this.closing)) return false;
    this.leaving = true;
    this.closeAgreed = true;
    if (this.opened && !this.isAway) {
      this.enqueue(async () => {
        // A page that asked for this itself still gets its answer.
        await this.evaluate('').catch(() => undefined);
        await this.send('Page.close');
      });
      setTimeout(() => this.end(), CLOSING_MS).unref();
    } else this.end();
    return true;
  }

  loadFile(path: string, fragment: string): void {
    const file = toNative(path);
    this.server.serveFolder(dirname(file));
    this.load(() => `${this.server.origin}/${basename(file)}`, `#${fragment}`);
  }

  loadUrl(url: string): void {
    const { origin, hash, href } = new URL(url);
    this.server.allowOrigin(origin);
    this.load(() => href.slice(0, href.length - hash.length), hash);
  }

  readonly devTools: DevTools = {
    isOpen: () => this.tools.isOpen(),
    open: () => this.enqueue(async () => this.browser && this.tools.open(this.browser.pipe, this.target)),
    close: () => this.enqueue(async () => this.browser && this.tools.close(this.browser.pipe)),
    onKey: (listener) => {
      this.watchKeys = true;
      return this.keys.on(listener);
    },
  };

  /** The parts of an event, to the page. */
  post(parts: readonly (string | Uint8Array)[]): void {
    this.link.post(parts);
  }

  /** Keys and pointer don't reach the page until every hold has been ended. */
  holdInput(): Unsubscribe {
    const count = (change: number) => {
      this.inputHolds += change;
      this.send('Input.setIgnoreInputEvents', { ignore: this.inputHolds > 0 }).catch(() => undefined);
      if (this.isAway && this.inputHolds === 0) this.onBrowserEnded();
    };
    count(1);
    return () => count(-1);
  }

  /** On the screen; undefined while the window isn't there. */
  middle(): Promise<{ x: number; y: number } | undefined> {
    return this.frame.middle().catch(() => undefined);
  }

  fit(height: number): void {
    this.enqueue(() => this.frame.fit(height, this.options.middle));
  }

  /** The page's process owns the system's clipboard. */
  async copyText(text: string): Promise<void> {
    await this.evaluate(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
  }

  /** For dialogs that belong to the window. */
  get displayWindow(): number | null {
    return this.browser?.displayWindow ?? null;
  }

  /** Settles once nothing of the window is left, its profile included. */
  async whenGone(): Promise<void> {
    await this.browser?.ended;
  }

  private signal(event: WindowEvent): Signal {
    const signal = this.signals.get(event) ?? new Signal();
    this.signals.set(event, signal);
    return signal;
  }

  private send(method: string, params: Params = {}): Promise<Params> {
    if (!this.browser) return Promise.reject(new Error('the window is gone'));
    return this.browser.pipe.send(method, params, this.session);
  }

  private enqueue(operation: () => Promise<unknown>): void {
    this.operations = this.operations.then(operation).catch((error: Error) => {
      if (!this.destroyed) log.warn('[desktop] the window did not obey', error);
    });
  }

  /** In the bridge's context, as a user's gesture. */
  private async evaluate(expression: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.send('Runtime.evaluate', {
      expression,
      contextId: this.bridgeContext,
      userGesture: true,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error('the page refused');
    return (result as { value?: unknown }).value;
  }

  private load(page: () => string, fragment: string): void {
    this.fragment = fragment;
    if (this.opened) {
      this.enqueue(async () => {
        this.leaving = true;
        this.page = page();
        await this.send('Page.navigate', { url: this.page + this.fragment });
        // The same address with another fragment would only move within the document.
        await this.send('Page.reload');
      });
      return;
    }
    this.opened = true;
    this.server
      .listen()
      .then(() => {
        this.page = page();
        this.start();
      })
      .catch((error: Error) => this.fail(error));
  }

  private fail(error: Error): void {
    if (this.destroyed) return;
    log.error('[desktop] the window did not open', error);
    this.end(error);
  }

  private start(): void {
    // The browser asks for the page at once; it gets it when everything is in place.
    const prepared = deferred();
    this.server.holdPageUntil(prepared.promise);
    const { width, height, middle } = this.options;
    const browser = Browser.start({
      url: this.page + this.fragment,
      reaches: [new URL(this.page), new URL(this.server.origin)],
      width,
      height,
      middle,
      profiles: this.host.profiles,
    });
    this.browser = browser;
    this.session = '';
    this.toldSmallest = '';
    browser.pipe.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const { targetId } = targetInfo as { targetId: string };
      if (this.session !== '') {
        // The page has one window, and nothing it does opens another.
        browser.pipe.send('Target.closeTarget', { targetId }).catch(() => undefined);
        return;
      }
      this.session = sessionId as string;
      this.target = targetId;
      this.prepare(browser)
        .then(prepared.resolve)
        .catch((error: Error) => {
          // A window closed meanwhile, or a browser that has ended, is dealt with below.
          if (!this.isWantedBack && !browser.pipe.isClosed) this.fail(error);
        });
    });
    browser.pipe.on('Target.detachedFromTarget', ({ sessionId }) => {
      if (sessionId === this.session) this.onPageClosed();
    });
    const pages = {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    };
    // When this fails the browser has ended, which is dealt with below.
    browser.pipe.send('Target.setAutoAttach', pages).catch(() => undefined);
    void browser.ended.then(() => this.onBrowserEnded());
  }

  /** A page that is only loading goes without having asked: the window comes back to whoever refuses now. */
  private onPageClosed(): void {
    if (this.closeAgreed || mayGoOn(this.closing)) {
      this.end();
      return;
    }
    this.isWantedBack = true;
    this.browser?.close();
  }

  private onBrowserEnded(): void {
    if (this.destroyed) return;
    // Coming back now, it would cover the question that holds it.
    this.isAway = this.inputHolds > 0 && !this.closeAgreed;
    if (this.isAway) return;
    if (this.closeAgreed || (this.wasReady && this.host.lives === 0)) {
      // As when the user's session ends all processes at once.
      this.end();
      return;
    }
    if (!this.isWantedBack) {
      // Nobody closed the window: its process broke down or was killed.
      if (!this.wasReady || this.breakdowns++ === this.host.lives) {
        // Before the page was there, its words can hold nothing of the user's.
        if (!this.wasReady)
          log.error(
            `[desktop] the browser ended; CVL_BROWSER can name another one · ${this.browser?.lastWords.trim()}`,
          );
        this.fail(new Error('the browser ended'));
        return;
      }
      log.warn('[desktop] the browser ended unexpectedly and is started again');
    }
    this.isWantedBack = false;
    try {
      this.start();
    } catch (error) {
      this.fail(error as Error);
    }
  }

  /** Everything that must be there before the page's first document. */
  private async prepare(browser: Browser): Promise<void> {
    const on = (event: string, listener: (params: Params) => void) =>
      browser.pipe.on(event, listener, this.session);
    on('Page.frameNavigated', ({ frame }) => this.onDocument(frame as PageFrame));
    on('Page.domContentEventFired', () => this.onContent());
    on('Page.loadEventFired', () => this.signal('loaded').raise());
    on('Page.javascriptDialogOpening', ({ type }) => this.onPageDialog(type as string));
    on('Fetch.requestPaused', (params) => this.onDocumentRequest(params as unknown as DocumentRequest));
    on('Inspector.targetCrashed', () => this.loadAgain('broke down'));
    const settings = {
      page: this.page,
      socket: this.server.socketUrl,
      protocol: this.server.protocol,
      env: this.host.env,
      watchKeys: this.watchKeys,
    };
    const { frameless, above, icon } = this.options;
    await Promise.all([
      this.send('Page.enable'),
      this.send('Inspector.enable'),
      this.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
      this.send('Page.addScriptToEvaluateOnNewDocument', {
        source: bridgeScript(settings, frameless, this.host.bridgeScript()),
        worldName: BRIDGE_CONTEXT,
      }),
      this.send('Page.addScriptToEvaluateOnNewDocument', { source: pageScript() }),
      this.send('Runtime.runIfWaitingForDebugger'),
      this.frame.attach(),
      browser.dress({ frameless, above }),
    ]);
    if (icon) void browser.showIcon(toNative(icon));
    // A development server doesn't wait for us, as our own does: its page may be there already, without a bridge.
    if (!this.page.startsWith(this.server.origin)) await this.send('Page.reload');
    this.attached.resolve();
  }

  /** Whatever leads away from the client's page ends here, and the window keeps what it shows. */
  private onDocumentRequest({ requestId, request }: DocumentRequest): void {
    const answer =
      request.url === this.page
        ? this.send('Fetch.continueRequest', { requestId })
        : this.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    answer.catch(() => undefined);
  }

  private onDocument({ id, parentId, url }: PageFrame): void {
    if (parentId !== undefined) return;
    if (url === this.page) {
      // When it fails, the document is gone already, and the next one gets a bridge of its own.
      this.connect(id).catch(() => undefined);
      return;
    }
    this.link.drop();
    // An address that needs no request, such as an empty page, or a development server that doesn't answer yet.
    void pause(300).then(() =>
      this.enqueue(() => this.send('Page.navigate', { url: this.page + this.fragment })),
    );
  }

  /** Hands the bridge of this document, and nobody else, what it needs to reach us. */
  private async connect(frameId: string): Promise<void> {
    const secret = this.link.renew();
    const { executionContextId } = await this.send('Page.createIsolatedWorld', {
      frameId,
      worldName: BRIDGE_CONTEXT,
    });
    this.bridgeContext = executionContextId as number;
    // The gesture counts: Chromium asks before it closes a page only once somebody has touched it.
    await this.evaluate(`corvelConnect(${JSON.stringify(secret)})`);
    this.leaving = false;
  }

  private onContent(): void {
    if (this.wasReady) return;
    this.wasReady = true;
    this.signal('ready-to-show').raise();
  }

  private onNews(news: WindowNews): void {
    switch (news.what) {
      case 'focus':
        this.hasFocus = true;
        this.signal('focus').raise();
        this.host.onFocus(this);
        break;
      case 'blur':
        this.hasFocus = false;
        break;
      case 'key':
        this.keys.raise(news);
        break;
      case 'grab':
      case 'drag':
        this.frame.hold(news);
        break;
      case 'title-double-click':
        if (this.isMaximized()) this.unmaximize();
        else this.maximize();
        break;
      case 'changed':
        this.onChanged(news.room);
        break;
    }
  }

  private onChanged(room: Room): void {
    this.frame.look(room).catch(() => undefined);
    const { minWidth, minHeight } = this.frame.smallest;
    const smallest = { width: Math.floor(minWidth * room.scale), height: Math.floor(minHeight * room.scale) };
    if (JSON.stringify(smallest) === this.toldSmallest) return;
    this.toldSmallest = JSON.stringify(smallest);
    void this.browser?.dress({ smallest });
  }

  /** As when the browser's network process has started anew: the page looks well, but reaches nobody. */
  private async onLinkBroken(): Promise<void> {
    try {
      await this.evaluate('');
    } catch {
      // The document went with its socket.
      return;
    }
    this.loadAgain('lost its connection');
  }

  private loadAgain(why: string): void {
    void this.browser?.removeCrashReports();
    if (this.closeAgreed || this.host.lives === 0) {
      this.end();
      return;
    }
    log.warn(`[desktop] the page ${why} and is loaded again`);
    this.link.drop();
    this.leaving = true;
    this.send('Page.reload').catch(() => undefined);
  }

  /** The browser itself never decides: it asks whenever the page is about to go. */
  private onPageDialog(type: string): void {
    const accept = type !== 'beforeunload' || this.leaving || mayGoOn(this.closing);
    this.send('Page.handleJavaScriptDialog', { accept }).catch(() => undefined);
  }

  private end(failure?: Error): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.hasFocus = false;
    this.browser?.close();
    this.link.drop();
    this.server.close();
    this.signal('closed').raise();
    this.host.onClosed(this, failure);
  }
}
