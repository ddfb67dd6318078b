import { randomBytes } from 'node:crypto';
import { createReadStream, realpathSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join, resolve, sep } from 'node:path';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';

const PROTOCOL = 'corvel';

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.txt': 'text/plain; charset=utf-8',
};

/** What a page may ask the browser for, and ours never does. */
const REFUSED_PERMISSIONS = [
  'accelerometer',
  'camera',
  'clipboard-read',
  'display-capture',
  'geolocation',
  'gyroscope',
  'hid',
  'identity-credentials-get',
  'idle-detection',
  'local-fonts',
  'magnetometer',
  'microphone',
  'midi',
  'otp-credentials',
  'payment',
  'publickey-credentials-create',
  'publickey-credentials-get',
  'screen-wake-lock',
  'serial',
  'usb',
  'window-management',
  'xr-spatial-tracking',
];

/** A worker goes by the policy that came with its script, not by its page's. One reads strangers' documents. */
const WORKER_POLICY = "default-src 'none'; script-src 'self' 'wasm-unsafe-eval'";

export type SocketListener = (socket: WebSocket) => void;

/**
 * Serves the page's folder and its socket on this computer's loopback address. Nobody else has business here:
 * what comes with another host name, from another page or without a secret is cut off unanswered.
 */
export class PageServer {
  private readonly http = createServer((request, response) => void this.serve(request, response));
  private readonly sockets = new WebSocketServer({
    noServer: true,
    perMessageDeflate: false,
    maxPayload: 1024 ** 3,
    handleProtocols: () => PROTOCOL,
  });
  private readonly secrets = new Map<string, SocketListener>();
  private readonly origins = new Set<string>();
  private folder: string | null = null;
  private icon: string | null = null;
  /** The window's first document waits until the bridge is in place. */
  private opening: Promise<void> = Promise.resolve();

  constructor() {
    this.http.on('upgrade', (request, socket, head) => this.upgrade(request, socket, head));
  }

  async listen(): Promise<void> {
    await new Promise<void>((done, failed) => {
      this.http.once('error', failed);
      this.http.listen(0, '127.0.0.1', done);
    });
    this.origins.add(this.origin);
  }

  close(): void {
    this.http.close();
    this.http.closeAllConnections();
    for (const socket of this.sockets.clients) socket.terminate();
  }

  private get host(): string {
    return `127.0.0.1:${(this.http.address() as AddressInfo).port}`;
  }

  get origin(): string {
    return `http://${this.host}`;
  }

  readonly protocol = PROTOCOL;

  get socketUrl(): string {
    return `ws://${this.host}/`;
  }

  serveFolder(folder: string): void {
    this.folder = realpathSync(folder);
  }

  /** Shown for the window, unless the page names an icon itself. */
  serveIcon(file: string): void {
    this.icon = file;
  }

  /** The development server's page counts as the client's own. */
  allowOrigin(origin: string): void {
    this.origins.add(origin);
  }

  holdPageUntil(ready: Promise<void>): void {
    this.opening = ready;
  }

  /** A new secret, good for one connection. */
  admit(listener: SocketListener): string {
    const secret = randomBytes(32).toString('hex');
    this.secrets.set(secret, listener);
    return secret;
  }

  withdraw(secret: string): void {
    this.secrets.delete(secret);
  }

  private async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const foreign = request.headers.origin !== undefined && !this.origins.has(request.headers.origin);
    if (request.headers.host !== this.host || foreign) {
      request.socket.destroy();
      return;
    }
    response.setHeader('x-content-type-options', 'nosniff');
    response.setHeader('cross-origin-resource-policy', 'same-origin');
    response.setHeader('cache-control', 'no-store');
    const file = await this.find(request);
    if (file === null) {
      response.writeHead(404).end();
      return;
    }
    if (extname(file) === '.html') {
      await this.opening;
      response.setHeader('content-security-policy', this.contentPolicy());
      response.setHeader('permissions-policy', REFUSED_PERMISSIONS.map((name) => `${name}=()`).join(', '));
    } else response.setHeader('content-security-policy', WORKER_POLICY);
    response.setHeader('content-type', TYPES[extname(file)] ?? 'application/octet-stream');
    if (request.method === 'HEAD') response.end();
    else
      createReadStream(file)
        .on('error', () => response.destroy())
        .pipe(response);
  }

  /** The file asked for, if it is one and really lies in the page's folder. */
  private async find(request: IncomingMessage): Promise<string | null> {
    if (this.folder === null || (request.method !== 'GET' && request.method !== 'HEAD')) return null;
    const path = (request.url ?? '').replace(/[?#].*/s, '');
    if (path === '/favicon.ico' && this.icon !== null) return this.icon;
    // Our own pages need no encoded names, so nothing is decoded and no encoded way leads out.
    if (!/^(?:\/[\w-][\w.-]*)+$/.test(path)) return null;
    try {
      const file = realpathSync(resolve(join(this.folder, path)));
      return file.startsWith(this.folder + sep) && (await stat(file)).isFile() ? file : null;
    } catch {
      return null;
    }
  }

  private contentPolicy(): string {
    return [
      "default-src 'none'",
      "script-src 'self'",
      "style-src 'self'",
      "img-src 'self' data: blob:",
      "font-src 'self'",
      "worker-src 'self'",
      `connect-src 'self' data: ${this.socketUrl}`,
      "base-uri 'none'",
      "form-action 'none'",
      "frame-ancestors 'none'",
      // No windows, downloads or navigation of other documents; the modals are the closing question.
      'sandbox allow-scripts allow-same-origin allow-forms allow-modals',
    ].join('; ');
  }

  private upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const { host, origin } = request.headers;
    const offered = (request.headers['sec-websocket-protocol'] ?? '').split(/, */);
    const secret = offered[1] ?? '';
    const listener = this.secrets.get(secret);
    if (host !== this.host || origin === undefined || !this.origins.has(origin) || !listener) {
      socket.destroy();
      return;
    }
    this.secrets.delete(secret);
    this.sockets.handleUpgrade(request, socket, head, listener);
  }
}
