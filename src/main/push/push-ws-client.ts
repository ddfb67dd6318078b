/*
 * Holds a WebSocket to the push endpoint and turns what arrives into debounced calls of onWake.
 * start connects; an opened socket gets a ping timer, and a close leads to a delayed reconnect,
 * except after a refused session, when it takes another start. The listeners set in listenTo do
 * nothing once their socket is no longer the current one, so the socket field must be cleared
 * before a socket is closed on purpose. stop cancels the timers and resets the backoff.
 */
import { type CardFlowSession, sessionHeaders } from '@corvel/account-host';
import { API_VERSION_PREFIX, jsonOfAnswer } from '@corvel/contract';
import { log } from '@corvel/log';
import { type RawData, WebSocket } from 'ws';

export const WS_AUTH_FAILED_CLOSE_CODE = 4401;
export const WS_RATE_LIMITED_CLOSE_CODE = 4429;

const TIMES = {
  reconnectBaseMs: 1000,
  reconnectMaxMs: 30_000,
  rateLimitedBackoffMs: 60_000,
  wakeDebounceMs: 250,
  /** Also how long a handshake may take. */
  pingMs: 15_000,
};

export type PushSocket = Pick<WebSocket, 'on' | 'ping' | 'close' | 'terminate'>;

export interface PushWsClientOptions extends Partial<typeof TIMES> {
  baseUrl: string;
  /**
   * Asked anew at each connect, so a reconnect uses the session of that moment. Null leaves no
   * timer behind: nothing is tried until start is called again.
   */
  session(): CardFlowSession | null;
  /** Something may have changed on the server. */
  onWake(): void;
  onEventKind?(kind: string): void;
  /** Whether the last wake came to nothing. The server tells each change once, so an answered ping then wakes too. */
  isBehind?(): boolean;
  /** Frames may have been missed. */
  onReconnected?(): void;
  openSocket?(url: string, headers: Record<string, string>): PushSocket;
}

/** Keeps one connection over which the server says that something has changed, never what. */
export class PushWsClient {
  private readonly options: PushWsClientOptions & typeof TIMES;
  private stopped = true;
  private socket: PushSocket | null = null;
  /** Reconnects since the last connection that opened. */
  private attempt = 0;
  /**
   * Outlives a lost connection, so that the next open counts as a reconnect; stop clears it.
   */
  private wasOpen = false;
  private reconnectTimer?: NodeJS.Timeout;
  private wakeTimer?: NodeJS.Timeout;
  private pingTimer?: NodeJS.Timeout;

  constructor(options: PushWsClientOptions) {
    this.options = { ...TIMES, ...options };
  }

  connected(): boolean {
    return this.socket !== null;
  }

  start(): void {
    this.stopped = false;
    if (!this.socket && !this.reconnectTimer) this.connect();
  }

  stop(): void {
    const { socket } = this;
    this.stopped = true;
    this.wasOpen = false;
    this.attempt = 0;
    clearTimeout(this.reconnectTimer);
    clearTimeout(this.wakeTimer);
    this.reconnectTimer = undefined;
    this.wakeTimer = undefined;
    this.forgetSocket();
    try {
      socket?.close(1000, 'client stop');
    } catch {
      socket?.terminate();
    }
  }

  private connect(): void {
    this.reconnectTimer = undefined;
    const { baseUrl, openSocket = this.openWebSocket } = this.options;
    const session = this.options.session();
    if (!session) return void log.info('[push] signed out');
    // Trailing slashes go first, then the leading http, in upper or lower case, becomes ws; the s
    // of https stays, so Https gives wss.
    const url = `${baseUrl.replace(/\/+$/, '').replace(/^http/i, 'ws')}${API_VERSION_PREFIX}/push/connect`;
    try {
      this.listenTo(openSocket(url, sessionHeaders(session)));
    } catch (error) {
      log.warn('[push] connection failed', error);
      this.reconnectWithBackoff();
    }
  }

  /**
   * An arrow function, because connect calls it detached from the object and it reads
   * this.options.
   */
  private readonly openWebSocket = (url: string, headers: Record<string, string>): PushSocket =>
    new WebSocket(url, { headers, handshakeTimeout: this.options.pingMs, maxPayload: 2 ** 16 });

  private listenTo(socket: PushSocket): void {
    this.socket = socket;
    const whileCurrent =
      <Args extends unknown[]>(listener: (...args: Args) => void) =>
      (...args: Args) => {
        if (this.socket === socket) listener(...args);
      };
    socket.on(
      'open',
      whileCurrent(() => this.onOpen(socket)),
    );
    socket.on(
      'message',
      whileCurrent((frame: RawData) => this.onFrame(frame)),
    );
    // Only logs, as the close that follows does the reconnecting. It stays attached to a stopped
    // socket too, since an emitter without an error listener throws.
    socket.on(
      'error',
      whileCurrent((error: Error) => log.warn('[push] error', error)),
    );
    socket.on(
      'close',
      whileCurrent((code: number) => this.onClose(code)),
    );
  }

  private onOpen(socket: PushSocket): void {
    this.attempt = 0;
    log.info('[push] connected');
    // For what has changed while there was no connection.
    if (this.wasOpen) tell(() => this.options.onReconnected?.());
    this.wasOpen = true;
    this.wakeSoon();

    // After sleep, or on another network, a dead connection still looks open.
    let isAnswered = true;
    socket.on('pong', () => {
      isAnswered = true;
      if (this.options.isBehind?.()) this.wakeSoon();
    });
    this.pingTimer = setInterval(() => {
      if (isAnswered) {
        isAnswered = false;
        socket.ping();
        return;
      }
      log.warn('[push] no answer to a ping');
      // Forgotten before it is terminated, so that its close event can't schedule a reconnect
      // beside the immediate one below.
      this.forgetSocket();
      socket.terminate();
      this.connect();
    }, this.options.pingMs).unref();
  }

  private onFrame(frame: RawData): void {
    // The fallback keeps a frame of null from failing in the destructuring.
    const { type, kind } = (jsonOfAnswer(frame as Buffer) ?? {}) as { type?: unknown; kind?: unknown };
    if (type === 'push' && typeof kind === 'string') tell(() => this.options.onEventKind?.(kind));
    this.wakeSoon();
  }

  private onClose(code: number): void {
    this.forgetSocket();
    if (code === WS_AUTH_FAILED_CLOSE_CODE) {
      log.warn('[push] authentication failed');
    } else if (code === WS_RATE_LIMITED_CLOSE_CODE) {
      log.warn('[push] rate limited');
      this.reconnectIn(this.options.rateLimitedBackoffMs);
    } else {
      log.info(`[push] closed with code ${code}`);
      this.reconnectWithBackoff();
    }
  }

  private forgetSocket(): void {
    clearInterval(this.pingTimer);
    this.socket = null;
  }

  private reconnectWithBackoff(): void {
    const { reconnectBaseMs, reconnectMaxMs } = this.options;
    // Attempt 0 waits 500 to 999 ms; attempt 5 would reach 32,000, is capped at 30,000 and waits
    // 15,000 to 29,999. The random half spreads out clients that were cut off together.
    const halfMs = Math.min(reconnectBaseMs * 2 ** this.attempt, reconnectMaxMs) / 2;
    this.attempt += 1;
    this.reconnectIn(halfMs + Math.floor(Math.random() * halfMs));
  }

  private reconnectIn(delayMs: number): void {
    // A reconnect already pending keeps its time. connect must clear the field, or no later
    // reconnect could be set.
    this.reconnectTimer ??= setTimeout(() => this.connect(), delayMs).unref();
  }

  private wakeSoon(): void {
    if (this.stopped) return;
    // The first call fixes the time and later ones join it, so a steady stream of frames can't put
    // the wake off for ever. The field is cleared before onWake, so that a change reported during
    // it gets a wake of its own.
    this.wakeTimer ??= setTimeout(() => {
      this.wakeTimer = undefined;
      tell(() => this.options.onWake());
    }, this.options.wakeDebounceMs).unref();
  }
}

/**
 * A throwing listener would otherwise break off the caller, such as onFrame before its wake.
 */
function tell(listener: () => void): void {
  try {
    listener();
  } catch (error) {
    log.warn('[push] a listener failed', error);
  }
}
