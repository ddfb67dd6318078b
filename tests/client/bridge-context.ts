/*
 * Connects a test to the page of a running client over its debug port and from there to the
 * bridge's own script context. `PageSession` pairs answers with requests by id and hands events to
 * listeners. `BridgeContext` evaluates `reachBridge` in each non-default context that appears and
 * keeps the one that has a bridge. Envelopes then travel both ways as JSON text with their byte
 * arrays in base64: requests through `send`, events into `events`.
 */
import type { IpcEvent, IpcResponse } from '@corvel/shell-contract';
import WebSocket from 'ws';
import { valueCodec } from '../../packages/desktop/src/chromium/values';

type Params = Record<string, unknown>;

/** One page of a browser, reached over its debug port. */
export class PageSession {
  private lastId = 0;
  /**
   * Calls awaiting an answer, by id. An entry goes when its answer comes, or with all the others
   * when the socket closes.
   */
  private readonly waiting = new Map<
    number,
    { resolve: (result: never) => void; reject: (error: Error) => void }
  >();
  /**
   * One listener for each method; a second `on` for the same method replaces the first.
   */
  private readonly listeners = new Map<string, (params: never) => void>();

  private constructor(
    private readonly socket: WebSocket,
    private sessionId?: string,
  ) {
    socket.on('message', (text) => {
      const message = JSON.parse(String(text));
      // Answers carry the id of their request; a message without one is an event.
      if (message.id === undefined) {
        this.listeners.get(message.method)?.(message.params as never);
        return;
      }
      const call = this.waiting.get(message.id);
      this.waiting.delete(message.id);
      if (message.error) call?.reject(new Error(message.error.message));
      else call?.resolve(message.result as never);
    });
    socket.on('close', () => {
      // No answer can come any more, so each open call is rejected instead of leaving its test
      // waiting.
      for (const call of this.waiting.values()) call.reject(new Error('the client has ended'));
      this.waiting.clear();
    });
    // An `error` event without a listener would be thrown and end the test process. Open calls are
    // rejected by the `close` that follows.
    socket.on('error', () => undefined);
  }

  static async open(endpoint: string): Promise<PageSession> {
    const socket = new WebSocket(endpoint, { perMessageDeflate: false, maxPayload: 2 ** 30 });
    const session = new PageSession(socket);
    await new Promise((done, failed) => socket.once('open', done).once('error', failed));
    // The port may answer before the client has opened its page, so this asks again every 10 ms.
    // If the client ends meanwhile, `send` rejects and so ends the loop.
    while (true) {
      const { targetInfos } = await session.send<{ targetInfos: { type: string; targetId: string }[] }>(
        'Target.getTargets',
      );
      const page = targetInfos.find(({ type }) => type === 'page');
      if (page) {
        const { targetId } = page;
        const attached = await session.send<{ sessionId: string }>('Target.attachToTarget', {
          targetId,
          flatten: true,
        });
        // Until now messages went out without a session, since JSON leaves out an undefined field,
        // and so addressed the browser. From here on they address the page.
        session.sessionId = attached.sessionId;
        return session;
      }
      await new Promise((done) => setTimeout(done, 10));
    }
  }

  send<T>(method: string, params: Params = {}): Promise<T> {
    const id = ++this.lastId;
    return new Promise((resolve, reject) => {
      // On a closing or closed socket the `close` handler may already have run, and a call entered
      // now would never be settled.
      if (this.socket.readyState > WebSocket.OPEN) return reject(new Error('the client has ended'));
      this.waiting.set(id, { resolve, reject });
      this.socket.send(JSON.stringify({ id, method, params, sessionId: this.sessionId }));
    });
  }

  on<T>(method: string, listener: (params: T) => void): void {
    this.listeners.set(method, listener);
  }
}

interface Packed {
  json: unknown;
  bytes: string[];
}

/** In the bridge's own context, which page scripts can't see: passes envelopes on as they are. */
function reachBridge(codec: ReturnType<typeof valueCodec>, report: (event: string) => void): boolean {
  // This function is sent to the page as source text, so it can use nothing from this module
  // except what comes in as `codec` and `report`. A context without a bridge answers false and is
  // left alone.
  if (!globalThis.bridgeHost) return false;
  const toText = (bytes: Uint8Array) => {
    let text = '';
    // Bytes are spread as arguments, whose number the engine limits, so they go in pieces of
    // 32,768. An array of 100,000 bytes takes four rounds.
    for (let at = 0; at < bytes.length; at += 0x8000) {
      text += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
    }
    return btoa(text);
  };
  const fromText = (text: string) => Uint8Array.from(atob(text), (char) => char.charCodeAt(0));
  const pack = (value: unknown): string => {
    const { json, bytes } = codec.pack(value);
    return JSON.stringify({ json, bytes: bytes.map(toText) });
  };
  const send = async (text: string) => {
    const { json, bytes } = JSON.parse(text) as Packed;
    return pack(await bridgeHost.invoke('cvl:invoke', codec.unpack({ json, bytes: bytes.map(fromText) })));
  };
  // Made global so that later calls from the test can find it by name in this context.
  Object.assign(globalThis, { testSend: send });
  bridgeHost.on('cvl:event', (event) => report(pack(event)));
  return true;
}

/** The bridge's end of the channels between page and main process. */
export class BridgeContext {
  readonly events: IpcEvent[] = [];
  private readonly codec = valueCodec();
  private context: Promise<number>;
  private found: (contextId: number) => void = () => {};

  private constructor(private readonly session: PageSession) {
    // Pending until a bridge is found, so a `send` made too early waits for it.
    this.context = this.nextContext();
  }

  /** Attaches itself before the page has loaded, so that no event is missed. */
  static async attach(endpoint: string): Promise<BridgeContext> {
    const session = await PageSession.open(endpoint);
    const bridge = new BridgeContext(session);
    session.on<{ context: { id: number; auxData: { isDefault: boolean } } }>(
      'Runtime.executionContextCreated',
      ({ context }) => {
        // A context may be gone again before we get there.
        if (!context.auxData.isDefault) bridge.enter(context.id).catch(() => undefined);
      },
    );
    session.on<{ payload: string }>('Runtime.bindingCalled', ({ payload }) => {
      bridge.events.push(bridge.unpack(payload) as IpcEvent);
    });
    // Enabling also reports the contexts that already exist, so both listeners must be in place
    // before this line.
    await session.send('Runtime.enable');
    await session.send('Runtime.addBinding', { name: 'testReport', executionContextName: 'corvel-bridge' });
    return bridge;
  }

  /** Sends anything on the request channel and gives what comes back. */
  async send(envelope: unknown): Promise<IpcResponse> {
    // Packs as `pack` does in the page: the codec separates the byte arrays from the JSON, and
    // these become base64, because the debug protocol carries text.
    const { json, bytes } = this.codec.pack(envelope);
    const text = JSON.stringify({ json, bytes: bytes.map((part) => Buffer.from(part).toString('base64')) });
    const answer = await this.session.send<{
      result: { value: string };
      exceptionDetails?: { exception?: { description?: string } };
    }>('Runtime.callFunctionOn', {
      functionDeclaration: '(text) => testSend(text)',
      arguments: [{ value: text }],
      executionContextId: await this.context,
      awaitPromise: true,
      returnByValue: true,
    });
    // A failure inside the page comes back as a normal answer with details, and is turned into an
    // error here.
    if (answer.exceptionDetails) throw new Error(answer.exceptionDetails.exception?.description);
    return this.unpack(answer.result.value) as IpcResponse;
  }

  private unpack(text: string): unknown {
    const { json, bytes } = JSON.parse(text) as Packed;
    return this.codec.unpack({
      json,
      bytes: bytes.map((part) => new Uint8Array(Buffer.from(part, 'base64'))),
    });
  }

  /** After a reload the page has a new bridge. */
  private nextContext(): Promise<number> {
    return new Promise((done) => {
      this.found = done;
    });
  }

  private async enter(contextId: number): Promise<void> {
    // Both functions are put into the expression as their source text, so `valueCodec` too must
    // not depend on anything outside itself. `testReport` is the binding added in `attach`.
    const { result } = await this.session.send<{ result: { value?: boolean } }>('Runtime.evaluate', {
      expression: `(${reachBridge})((${valueCodec})(), (text) => testReport(text))`,
      contextId,
      returnByValue: true,
    });
    if (result.value !== true) return;
    // Releases the sends that were waiting for the first bridge. The next line replaces the
    // promise, so that after a reload later sends use the new context; resolving the old one again
    // has no effect.
    this.found(contextId);
    this.context = Promise.resolve(contextId);
  }
}
