import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

/** "break-off" ends the connection after half of the answer; a number is a status without content. */
export type DownloadMishap = 'no-ranges' | 'break-off' | 'garbled' | number;

export interface InstallerServer {
  /** What an offer says about the installer. */
  info: { size: number; downloadUrl: string; sha512: string };
  /** For the next requests, one each. */
  mishaps: DownloadMishap[];
  /** The header "Range" of each request so far. */
  ranges: (string | undefined)[];
  stop(): void;
}

/** Serves one file, whole or from a byte on. */
export async function serveInstaller(installer: Buffer): Promise<InstallerServer> {
  const mishaps: DownloadMishap[] = [];
  const ranges: (string | undefined)[] = [];
  const server = createServer(({ headers: { range } }, response) => {
    const mishap = mishaps.shift();
    ranges.push(range);
    const from = mishap === 'no-ranges' ? 0 : Number(/\d+/.exec(range ?? '') ?? 0);
    if (typeof mishap === 'number' || from >= installer.length) {
      response.writeHead(typeof mishap === 'number' ? mishap : 416).end();
      return;
    }
    const rest = installer.subarray(from);
    response.writeHead(from > 0 ? 206 : 200, { 'content-length': rest.length });
    if (mishap === 'break-off')
      response.write(rest.subarray(0, rest.length / 2), () => response.socket?.end());
    else response.end(mishap === 'garbled' ? Buffer.alloc(rest.length) : rest);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    info: {
      size: installer.length,
      downloadUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/setup.exe`,
      sha512: createHash('sha512').update(installer).digest('hex').toUpperCase(),
    },
    mishaps,
    ranges,
    stop: () => server.close().closeAllConnections(),
  };
}
