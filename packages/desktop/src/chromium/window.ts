import { readFileSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { toNative } from '@corvel/windows-files';
import type { WebSocket } from 'ws';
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
import { Browser } from './browser';
import { deferred } from './deferred';
import type { Params } from './devtools-pipe';
import { PageServer } from './page-server';
import {
  type BridgeSettings,
  bridgeContext,
  crossingEnd,
  pageContext,
  type WindowNews,
  windowGrips,
  windowManners,
} from './page-side';
import { type MessageHead, valueCodec } from './values';
import { type Bounds, WindowGrip } from './window-grip';
import { askInPage, type WindowAnswer, type WindowQuestion } from './window-question';

const BRIDGE_CONTEXT = 'corvel-bridge';
/** How often a browser that breaks down is started again. */
const LIVES = 5;
const codec = valueCodec();

interface DocumentRequest {
  requestId: string;
  request: { url: string };
}

export interface WindowHost {
  profiles: string;
  /** Variables that the bridge script may read. */
  env: Record<string, string>;
  onRequest(channel: string, value: unknown, window: ChromiumWindow, own: boolean): Promise<unknown>;
  onFocus(window: ChromiumWindow): void;
  onClosed(window: ChromiumWindow): void;
}

type State = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export class ChromiumWindow implements DesktopWindow {
  private readonly server = new PageServer();
  private browser: Browser | null = null;
  private session = '';
  private targetId = '';
  private toolsTarget: string | null = null;
  private watchKeys = false;
  private windowId = 0;
  private maximizedEarly = false;
  private bridgeContextId = 0;
  /** How many documents had their bridge so far. */
  private documents = 0;
  private state: State = 'normal';
  private beforeMinimized: State = 'normal';
  private opened = false;
  private destroyed = false;
  private hasFocus = false;
  /** The client's page, without fragment. */
  private page = '';
  private secret = '';
  private socket: WebSocket | null = null;
  /** True while we ourselves load or close the page: its closing question is answered with yes. */
  private leaving = false;
  private wasReady = false;
  private lives = LIVES;
  /** Operations asked for before the window is there, and after that one at a time. */
  private operations: Promise<unknown>;
  private readonly grip: WindowGrip;
  private readonly attached = deferred();
  private readonly signals = new Map<WindowEvent, Signal>();
  private readonly closing = new Signal<Cancellable>();
  private readonly keys = new Signal<PageKey>();

  constructor(
    readonly pageId: number,
    private readonly options: WindowOptions,
    private readonly host: WindowHost,
  ) {
    this.operations = this.attached.promise;
    if (options.icon) this.server.serveIcon(toNative(options.icon));
    const { minWidth, minHeight } = options;
    this.grip = new WindowGrip({
      minWidth,
      minHeight,
      normalBounds: () => this.normalBounds(),
      move: (bounds) => this.moveTo(bounds),
    });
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
    return this.state === 'minimized';
  }

  isMaximized(): boolean {
    return this.state === 'maximized';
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
    if (this.state === 'minimized') this.setState(this.beforeMinimized);
  }

  minimize(): void {
    this.setState('minimized');
  }

  maximize(): void {
    this.setState('maximized');
  }

  unmaximize(): void {
    if (this.state === 'maximized') this.setState('normal');
  }

  close(): void {
    this.askToClose();
  }

  /** Gives false when a listener refused. */
  askToClose(): boolean {
    if (this.destroyed) return true;
    if (!mayGoOn(this.closing)) return false;
    this.leaving = true;
    if (this.opened) this.enqueue(() => this.send('Page.close'));
    else this.end();
    return true;
  }

  /** Shows the question in front of the page, and again when the page was loaded anew meanwhile. */
  async ask(question: WindowQuestion): Promise<WindowAnswer> {
    while (!this.destroyed) {
      const document = this.documents;
      try {
        return (await this.evaluate(`(${askInPage})(${JSON.stringify(question)})`)) as WindowAnswer;
      } catch {
        // Until the next document is there.
        while (!this.destroyed && this.documents === document) await pause(100);
      }
    }
    return { button: null, text: '' };
  }

  /** The page's process owns the system's clipboard. */
  async copyText(text: string): Promise<void> {
    await this.evaluate(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
  }

  /** In the bridge's context, as a user's gesture. */
  private async evaluate(expression: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.send('Runtime.evaluate', {
      expression,
      contextId: this.bridgeContextId,
      userGesture: true,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error('the page refused');
    return (result as { value?: unknown }).value;
  }

  loadFile(path: string, fragment: string): void {
    const file = toNative(path);
    this.server.serveFolder(dirname(file));
    this.load(() => `${this.server.origin}/${basename(file)}`, `#${fragment}`);
  }

  loadUrl(url: string): void {
    const { origin } = new URL(url);
    this.server.allowOrigin(origin);
    const [page = '', fragment = ''] = url.split(/(?=#)/, 2);
    this.load(() => new URL(page).href, fragment);
  }

  readonly devTools: DevTools = {
    isOpen: () => this.toolsTarget !== null,
    open: () => this.enqueue(() => this.openTools()),
    close: () => this.enqueue(() => this.closeTools()),
    onKey: (listener) => {
      this.watchKeys = true;
      return this.keys.on(listener);
    },
  };

  private async openTools(): Promise<void> {
    const { pipe } = this.browser ?? {};
    if (!pipe || this.toolsTarget !== null) return;
    pipe.on('Target.targetDestroyed', ({ targetId }) => {
      if (targetId === this.toolsTarget) this.toolsTarget = null;
    });
    await pipe.send('Target.setDiscoverTargets', { discover: true });
    const { targetId } = await pipe.send('Target.openDevTools', { targetId: this.targetId });
    this.toolsTarget = targetId as string;
  }

  private async closeTools(): Promise<void> {
    if (this.toolsTarget === null) return;
    await this.browser?.pipe.send('Target.closeTarget', { targetId: this.toolsTarget });
  }

  /** To the page, if there is one that listens. */
  post(parts: readonly (string | Uint8Array)[]): void {
    if (this.socket?.readyState !== 1) return;
    for (const part of parts) this.socket.send(part);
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
      if (!this.destroyed) console.warn(`[desktop] ${error.message}`);
    });
  }

  private load(page: () => string, fragment: string): void {
    if (this.opened) {
      this.enqueue(async () => {
        this.leaving = true;
        this.page = page();
        await this.send('Page.navigate', { url: `${this.page}${fragment}` });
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
        this.start(fragment);
      })
      .catch((error: Error) => {
        console.error(`[desktop] the window did not open: ${error.message}`);
        this.end();
      });
  }

  private start(fragment: string): void {
    const prepared = deferred();
    this.server.holdPageUntil(prepared.promise);
    const browser = Browser.start({
      url: `${this.page}${fragment}`,
      width: this.options.width,
      height: this.options.height,
      profiles: this.host.profiles,
    });
    this.browser = browser;
    browser.pipe.on('Target.attachedToTarget', (params) => {
      const { sessionId, targetInfo } = params as unknown as {
        sessionId: string;
        targetInfo: { targetId: string };
      };
      if (this.session !== '') {
        // The page has one window, and nothing it does opens another.
        void browser.pipe
          .send('Target.closeTarget', { targetId: targetInfo.targetId })
          .catch(() => undefined);
        return;
      }
      this.session = sessionId;
      this.targetId = targetInfo.targetId;
      this.prepare(browser)
        .then(prepared.resolve)
        .catch((error: Error) => console.error(`[desktop] the window did not open: ${error.message}`));
    });
    browser.pipe.on('Target.detachedFromTarget', ({ sessionId }) => {
      if (sessionId === this.session) this.end();
    });
    browser.pipe
      .send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      })
      .catch(() => undefined);
    void browser.ended.then(() => {
      if (this.destroyed) return;
      // Nobody closed the window: its process broke down or was killed.
      if (!this.wasReady || this.lives-- === 0) {
        console.error('[desktop] the browser cannot show the window');
        this.end();
        return;
      }
      console.warn('[desktop] the browser ended unexpectedly and is started again');
      this.session = '';
      this.start(fragment);
    });
  }

  /** Everything that must be in place before the page's first document. */
  private async prepare(browser: Browser): Promise<void> {
    const on = (event: string, listener: (params: Params) => void) =>
      browser.pipe.on(event, listener, this.session);
    on('Page.frameNavigated', ({ frame }) =>
      this.onDocument(frame as { id: string; parentId?: string; url: string }),
    );
    on('Page.domContentEventFired', () => this.onContent());
    on('Page.loadEventFired', () => this.signal('loaded').raise());
    on('Inspector.targetCrashed', () => {
      console.warn('[desktop] the page broke down and is loaded again');
      this.send('Page.reload').catch(() => undefined);
    });
    on('Page.javascriptDialogOpening', ({ type }) => this.onPageDialog(String(type)));
    on('Fetch.requestPaused', (params) => this.onDocumentRequest(params as unknown as DocumentRequest));
    const settings: BridgeSettings = {
      page: this.page,
      socket: this.server.socketUrl,
      protocol: this.server.protocol,
      env: this.host.env,
      watchKeys: this.watchKeys,
    };
    const bridgeScript = readFileSync(toNative(this.options.bridgeScript), 'utf8');
    const bridge = `(() => {
      const makeEnd = ${crossingEnd};
      const tell = (${bridgeContext})(makeEnd, (${valueCodec})(true), ${JSON.stringify(settings)});
      if (tell === null) return;
      ${this.options.frameless ? `(${windowGrips})(tell);` : ''}
      (${windowManners})(${JSON.stringify(this.page)});
      ${bridgeScript}
    })()`;
    const page = `(${pageContext})(${crossingEnd}, (${valueCodec})())`;
    await Promise.all([
      this.send('Page.enable'),
      this.send('Inspector.enable'),
      this.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
      this.send('Page.addScriptToEvaluateOnNewDocument', { source: bridge, worldName: BRIDGE_CONTEXT }),
      this.send('Page.addScriptToEvaluateOnNewDocument', { source: page }),
      this.send('Runtime.runIfWaitingForDebugger'),
      this.send('Browser.getWindowForTarget').then(async ({ windowId }) => {
        this.windowId = windowId as number;
        // The browser can't hide its window. It shows it white, and at once in the size that it keeps.
        if (!this.options.hidden) return;
        await this.setBounds('maximized');
        this.maximizedEarly = true;
      }),
      browser.dress(this.options),
    ]);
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

  private onDocument(frame: { id: string; parentId?: string; url: string }): void {
    if (frame.parentId !== undefined) return;
    this.socket?.terminate();
    this.socket = null;
    this.server.withdraw(this.secret);
    if (frame.url === this.page) void this.connect(frame.id);
    // An address that needs no request, such as an empty page.
    else this.load(() => this.page, '');
  }

  /** Hands the bridge of this document, and nobody else, what it needs to reach us. */
  private async connect(frameId: string): Promise<void> {
    this.secret = this.server.admit((socket) => this.talk(socket));
    const { executionContextId } = await this.send('Page.createIsolatedWorld', {
      frameId,
      worldName: BRIDGE_CONTEXT,
    });
    this.bridgeContextId = executionContextId as number;
    this.documents++;
    // The gesture counts: Chromium asks before it closes a page only once somebody has touched it.
    await this.evaluate(`corvelConnect(${JSON.stringify(this.secret)})`);
    this.leaving = false;
  }

  private talk(socket: WebSocket): void {
    this.socket = socket;
    socket.binaryType = 'arraybuffer';
    const read = codec.reader((head, value) => {
      if (head.kind === 'call') void this.answer(socket, head.id, head.channel, value);
      else if (head.kind === 'window') this.onNews(value as WindowNews);
    });
    socket.on('message', (data: ArrayBuffer | Buffer, isBinary) => {
      read(isBinary ? (data as ArrayBuffer) : Buffer.from(data as ArrayBuffer).toString('utf8'));
    });
    socket.on('error', () => undefined);
  }

  private async answer(socket: WebSocket, id: number, channel: string, value: unknown): Promise<void> {
    const reply = (head: MessageHead, result: unknown) => {
      for (const part of codec.write(head, result)) socket.send(part);
    };
    try {
      const result = await this.host.onRequest(channel, value, this, this.socket === socket);
      reply({ kind: 'answer', id, ok: true }, result);
    } catch (error) {
      reply({ kind: 'answer', id, ok: false }, error instanceof Error ? error.message : String(error));
    }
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
        this.grip.take(news);
        break;
      case 'title-double-click':
        if (this.isMaximized()) this.unmaximize();
        else this.maximize();
        break;
      default:
        void this.readState().catch(() => undefined);
    }
  }

  /** The browser itself never decides: it asks whenever the page is about to go. */
  private onPageDialog(type: string): void {
    const accept = type !== 'beforeunload' || this.leaving || mayGoOn(this.closing);
    void this.send('Page.handleJavaScriptDialog', { accept }).catch(() => undefined);
  }

  private async readBounds(): Promise<Bounds & { windowState: State }> {
    const { bounds } = await this.send('Browser.getWindowBounds', { windowId: this.windowId });
    return bounds as Bounds & { windowState: State };
  }

  private async readState(): Promise<void> {
    const { windowState, left, top, width, height } = await this.readBounds();
    this.noteState(windowState);
    const { minWidth, minHeight } = this.options;
    if (windowState !== 'normal' || (width >= minWidth && height >= minHeight)) return;
    // Where the system doesn't keep the smallest size itself.
    await this.moveTo({ left, top, width: Math.max(width, minWidth), height: Math.max(height, minHeight) });
  }

  private async normalBounds(): Promise<{ bounds: Bounds; wasMaximized: boolean }> {
    const now = await this.readBounds();
    const wasMaximized = now.windowState !== 'normal';
    if (wasMaximized) {
      await this.setBounds('normal');
      this.noteState('normal');
    }
    const { left, top, width, height } = wasMaximized ? await this.readBounds() : now;
    return { bounds: { left, top, width, height }, wasMaximized };
  }

  private setState(state: State): void {
    this.enqueue(async () => {
      const now = (await this.readBounds()).windowState;
      if (now === state) return;
      // The browser maximises only a window that is open; opened, it may be maximised again by itself.
      if (state === 'maximized' && now !== 'normal') await this.setBounds('normal');
      if ((await this.readBounds()).windowState !== state) await this.setBounds(state);
      this.noteState(state);
    });
  }

  private async setBounds(windowState: State): Promise<void> {
    const area = windowState === 'normal' && this.maximizedEarly ? await this.readBounds() : null;
    await this.send('Browser.setWindowBounds', { windowId: this.windowId, bounds: { windowState } });
    if (area?.windowState !== 'maximized') return;
    // Maximised from the start, the window never had its normal size.
    this.maximizedEarly = false;
    const width = Math.min(this.options.width, area.width);
    const height = Math.min(this.options.height, area.height);
    const left = area.left + Math.round((area.width - width) / 2);
    const top = area.top + Math.round((area.height - height) / 2);
    // The window manager's own answer to the change may still be under way, and undo it.
    for (let attempt = 0; attempt < 10; attempt++) {
      await this.moveTo({ left, top, width, height });
      await pause(30);
      if ((await this.readBounds()).width === width) return;
    }
  }

  private moveTo(bounds: Bounds): Promise<Params> {
    return this.send('Browser.setWindowBounds', { windowId: this.windowId, bounds });
  }

  private noteState(state: State): void {
    const before = this.state;
    if (state === 'minimized' && before !== 'minimized') this.beforeMinimized = before;
    this.state = state;
    if (state === 'maximized' && before !== 'maximized') this.signal('maximize').raise();
    if (before === 'maximized' && state === 'normal') this.signal('unmaximize').raise();
  }

  /** Settles once nothing of the window is left, its profile included. */
  async whenGone(): Promise<void> {
    await this.browser?.ended;
  }

  private end(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.browser?.close();
    this.hasFocus = false;
    this.server.close();
    this.signal('closed').raise();
    this.host.onClosed(this);
  }
}
