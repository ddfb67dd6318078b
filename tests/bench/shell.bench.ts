import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { MIB } from '#shared/storage-sizes';
// @ts-expect-error Plain scripts, without types.
import { root } from '../../scripts/setup.mjs';
import { serveRequests } from '../../src/main/serve-requests';
import { openDesktop } from '../desktop/open-desktop';

interface Bare {
  echo(value: unknown): Promise<unknown>;
  report(times: [number, number][]): Promise<unknown>;
}

/** The client's own road between page and main process, against the bare channel it runs on. */
export default async function bench(): Promise<void> {
  const { desktop, page, stop } = await openDesktop({
    bridge: `${readFileSync(join(root, 'dist/bridge/bridge.js'), 'utf8')}
      bridgeHost.expose('bare', {
        echo: (value) => bridgeHost.invoke('echo', value),
        report: (times) => bridgeHost.invoke('report', times),
      });`,
  });
  const preview = new Uint8Array(50 * MIB).fill(7);
  desktop.channels.handle('echo', async (value) => (value === 'preview' ? preview : value));
  serveRequests(desktop.channels, {
    'app.ping': () => 'pong',
    'vault.preview': () => ({ ok: true, bytes: preview }),
  });
  const reported = new Promise<[number, number][]>((done) => {
    desktop.channels.handle('report', async (times) => done(times as [number, number][]));
  });

  await page.evaluate(() => {
    const { bare } = globalThis as unknown as { bare: Bare };
    /** The page's clock is coarse: a short call is made many times in a row. */
    const timeOf = async (calls: number, call: () => Promise<unknown>) => {
      const begun = performance.now();
      for (let made = 0; made < calls; made++) await call();
      return (performance.now() - begun) / calls;
    };
    /** Medians of two calls that take turns, also in who comes first: each leaves the other its garbage. */
    const compare = async (
      rounds: number,
      calls: number,
      client: () => Promise<unknown>,
      channel: () => Promise<unknown>,
    ) => {
      const times: [number, number][] = [];
      for (let round = 0; round < rounds; round += 2) {
        times.push([await timeOf(calls, client), await timeOf(calls, channel)]);
        const second = await timeOf(calls, channel);
        times.push([await timeOf(calls, client), second]);
      }
      const median = (side: 0 | 1) =>
        times.map((pair) => pair[side]).sort((a, b) => a - b)[Math.floor(rounds / 2)] ?? 0;
      return [median(0), median(1)] as [number, number];
    };
    setTimeout(async () => {
      await bare.report([
        await compare(
          40,
          50,
          () => cvlClient.app.ping(),
          () => bare.echo('pong'),
        ),
        await compare(
          20,
          1,
          () => cvlClient.vault.preview({ assetId: 'any' }),
          () => bare.echo('preview'),
        ),
      ]);
    }, 1000);
  });
  // While a debugger is attached, the browser copies every message of the page to it.
  await page.context().browser()?.close();

  const [ping, bytes] = await reported;
  print('"app.ping" from the page against a bare echo', ping, 1.5);
  print('50 MiB of bytes to the page against the bare channel', bytes, 1.2);
  await stop();
}

function print(what: string, [client, channel]: [number, number] = [0, 0], limit: number): void {
  const ratio = (client / channel).toFixed(2);
  console.log(`${what}: ${ratio}, at most ${limit} (${client.toFixed(2)} ms)`);
}
