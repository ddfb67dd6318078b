import type { Readable, Writable } from 'node:stream';

export type Params = Record<string, unknown>;
type EventListener = (params: Params) => void;

interface Message {
  id?: number;
  method?: string;
  params?: Params;
  result?: Params;
  error?: { message: string };
  sessionId?: string;
}

/**
 * The browser's own control channel, over the pipe that only its parent process holds. The library that drives
 * browsers in the tests isn't used here: it makes every page believe that it has the focus, and has each
 * socket message copied to the driver.
 */
export class DevToolsPipe {
  private lastId = 0;
  private readonly waiting = new Map<
    number,
    { resolve: (result: Params) => void; reject: (error: Error) => void }
  >();
  private readonly listeners = new Map<string, EventListener>();
  private partial: Buffer[] = [];
  /** The browser has ended, or is about to. */
  isClosed = false;

  constructor(
    private readonly input: Writable,
    output: Readable,
  ) {
    output.on('data', (chunk: Buffer) => this.take(chunk));
    // The end of the browser shows as its process's exit; here only the calls under way must end.
    for (const stream of [input, output]) {
      stream.on('error', () => this.close());
      stream.on('close', () => this.close());
    }
  }

  send(method: string, params: Params = {}, sessionId?: string): Promise<Params> {
    if (this.isClosed) return Promise.reject(new Error(`${method}: the browser has ended`));
    const id = ++this.lastId;
    return new Promise((resolve, reject) => {
      this.waiting.set(id, {
        resolve,
        reject: (error) => reject(new Error(`${method}: ${error.message}`)),
      });
      this.input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  /** One listener for each event of a session; the browser's own events have no session. */
  on(method: string, listener: EventListener, sessionId = ''): void {
    this.listeners.set(`${sessionId} ${method}`, listener);
  }

  private take(chunk: Buffer): void {
    let rest = chunk;
    for (let end = rest.indexOf(0); end !== -1; end = rest.indexOf(0)) {
      const text = Buffer.concat([...this.partial, rest.subarray(0, end)]).toString('utf8');
      this.partial = [];
      rest = rest.subarray(end + 1);
      this.dispatch(JSON.parse(text) as Message);
    }
    if (rest.length > 0) this.partial.push(rest);
  }

  private dispatch(message: Message): void {
    if (message.id === undefined) {
      this.listeners.get(`${message.sessionId ?? ''} ${message.method}`)?.(message.params ?? {});
      return;
    }
    const call = this.waiting.get(message.id);
    this.waiting.delete(message.id);
    if (message.error) call?.reject(new Error(message.error.message));
    else call?.resolve(message.result ?? {});
  }

  private close(): void {
    this.isClosed = true;
    for (const call of this.waiting.values()) call.reject(new Error('the browser has ended'));
    this.waiting.clear();
  }
}
