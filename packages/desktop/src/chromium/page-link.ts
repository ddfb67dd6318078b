import type { WebSocket } from 'ws';
import type { WindowNews } from './bridge-context';
import type { PageServer } from './page-server';
import { type MessageHead, valueCodec } from './values';

const codec = valueCodec();

export interface PageLinkHost {
  /** `own` is false once the document that asks is no longer the one that the window shows. */
  onRequest(channel: string, value: unknown, own: boolean): Promise<unknown>;
  onNews(news: WindowNews): void;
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
    const read = codec.reader((head, value) => {
      if (head.kind === 'call') void this.answer(socket, head.id, head.channel, value);
      else if (head.kind === 'window') this.host.onNews(value as WindowNews);
    });
    socket.on('message', (data: ArrayBuffer, isBinary) => {
      read(isBinary ? data : Buffer.from(data).toString('utf8'));
    });
    socket.on('error', () => undefined);
  }

  private async answer(socket: WebSocket, id: number, channel: string, value: unknown): Promise<void> {
    const reply = (head: MessageHead, result: unknown) => {
      for (const part of codec.write(head, result)) socket.send(part);
    };
    try {
      const result = await this.host.onRequest(channel, value, this.socket === socket);
      reply({ kind: 'answer', id, ok: true }, result);
    } catch (error) {
      reply({ kind: 'answer', id, ok: false }, error instanceof Error ? error.message : String(error));
    }
  }
}
