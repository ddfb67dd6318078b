import { log } from '@corvel/log';
import type { WebSocket } from 'ws';
import type { WindowNews } from './bridge-context';
import type { PageServer } from './page-server';
import { valueCodec } from './values';

const codec = valueCodec();

/** A document that goes closes its socket too; by then the next one has usually asked for its own. */
const BROKEN_AFTER_MS = 1000;

export interface PageLinkHost {
  /** `own` is false once the document that asks is no longer the one that the window shows. */
  onRequest(channel: string, value: unknown, own: boolean): Promise<unknown>;
  onNews(news: WindowNews): void;
  /** The socket closed a while ago, and no other document has come since. */
  onBroken(): void;
}

/** The socket between the main process and the document that a window shows now. */
export class PageLink {
  private secret = '';
  private socket: WebSocket | null = null;

  constructor(
    private readonly server: PageServer,
    private readonly host: PageLinkHost,
  ) {}

  /** Ends the last document's connection, and gives the secret that is good for the next one. */
  renew(): string {
    this.drop();
    this.secret = this.server.admit((socket) => this.talk(socket));
    return this.secret;
  }

  drop(): void {
    this.server.withdraw(this.secret);
    this.socket?.terminate();
    this.socket = null;
  }

  /** The parts of a message, if there is somebody to hear it. */
  post(parts: readonly (string | Uint8Array)[]): void {
    const { socket } = this;
    if (socket === null || socket.readyState !== socket.OPEN) return;
    for (const part of parts) socket.send(part);
  }

  private talk(socket: WebSocket): void {
    this.socket = socket;
    socket.binaryType = 'arraybuffer';
    const read = codec.reader(
      (head, value) => {
        if (head.kind === 'call') void this.answer(socket, head.id, head.channel, value);
        else if (head.kind === 'window') this.host.onNews(value as WindowNews);
      },
      (head) => {
        log.warn('[desktop] a message of the page could not be read');
        if (head?.kind === 'call') reply(socket, head.id, false, 'the request could not be read');
      },
    );
    socket.on('message', (data: ArrayBuffer, isBinary) => {
      read(isBinary ? data : Buffer.from(data).toString('utf8'));
    });
    socket.on('error', () => undefined);
    socket.on('close', () => {
      setTimeout(() => this.socket === socket && this.host.onBroken(), BROKEN_AFTER_MS).unref();
    });
  }

  private async answer(socket: WebSocket, id: number, channel: string, value: unknown): Promise<void> {
    try {
      reply(socket, id, true, await this.host.onRequest(channel, value, this.socket === socket));
    } catch (error) {
      reply(socket, id, false, error instanceof Error ? error.message : String(error));
    }
  }
}

function reply(socket: WebSocket, id: number, ok: boolean, value: unknown): void {
  for (const part of codec.write({ kind: 'answer', id, ok }, value)) socket.send(part);
}
