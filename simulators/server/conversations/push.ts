import type { Server } from 'node:http';
import { type WebSocket, WebSocketServer } from 'ws';
import type { Caller, Sessions } from '../account/sessions';

const AUTH_FAILED = 4401;

export type PushKind = 'relationship-changed' | 'conversation-changed' | 'profile-changed';

/**
 * Tells the computers of an account that something has changed, never what. So it needn't wait until the change is on
 * the disk: the answer to whoever asks for it does.
 */
export class Push {
  private readonly callers = new Map<WebSocket, Caller>();

  constructor(private readonly sessions: Sessions) {
    sessions.onEnd(() => queueMicrotask(() => this.closeEnded()));
  }

  /** Gives what ends all its connections. */
  serve(server: Server): () => void {
    const sockets = new WebSocketServer({ noServer: true, path: '/v1/push/connect', maxPayload: 1024 });
    server.on('upgrade', (request, stream, head) =>
      sockets.handleUpgrade(request, stream, head, (socket) => {
        socket.on('error', () => socket.terminate());
        socket.on('close', () => this.callers.delete(socket));
        socket.on('ping', () => this.closeEnded());
        try {
          const device = request.headers['x-account-device-id'] as string | undefined;
          this.callers.set(socket, this.sessions.caller(request.headers.authorization, device));
        } catch {
          // A refused handshake would be tried again for ever.
          socket.close(AUTH_FAILED);
        }
      }),
    );
    return () => {
      sockets.close();
      for (const socket of sockets.clients) socket.terminate();
    };
  }

  /** Leaves once the transaction under way has ended. */
  tell(userIds: readonly string[], kind: PushKind): void {
    queueMicrotask(() => {
      this.closeEnded();
      for (const [socket, { userId }] of this.callers) {
        if (userIds.includes(userId)) socket.send(JSON.stringify({ type: 'push', kind }));
      }
    });
  }

  private closeEnded(): void {
    for (const [socket, { sessionId }] of this.callers) {
      if (this.sessions.holds(sessionId)) continue;
      this.callers.delete(socket);
      socket.close(AUTH_FAILED);
    }
  }
}
