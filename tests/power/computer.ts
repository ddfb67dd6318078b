/**
 * A computer that loses its power: clients and cards, with all their data on one disk.
 *
 *   const computer = await Computer.start({ hasService: false });
 *   const client = await computer.startClient(startInService);
 *   const cuts = await computer.cutsDuring<string>(async (confirmed) => {
 *     await importBytes(client, 'a.txt', 'a');
 *     confirmed('a.txt');
 *   });
 *   expect(await computer.lossesAfter(cuts, async ([client], confirmed) => ...)).toEqual([]);
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, rmSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { GIB } from '#shared/storage-sizes';
import { newRunFolder } from '../client/run-folders';
import { type Server, startServer } from '../client/server';
import { type Client, type ClientOptions, startClient } from '../client/start-client';
import { PowerDisk } from './power-disk';

/** The system may have written the names of files by then, and not yet what they hold. */
const LATER_MS = 1500;
/** While work goes on: the start after each of them takes seconds. */
const MOST_CUTS = 6;

export interface Cut<Fact> {
  image: string;
  /** What the user had been told until then. */
  confirmed: readonly Fact[];
  when: string;
}

export class Computer {
  private clients: Client[] = [];

  private constructor(
    readonly disk: PowerDisk,
    readonly server: Server,
  ) {}

  /** The service's data lie there, too, or on another computer, which goes on. */
  static async start({ hasService }: { hasService: boolean }): Promise<Computer> {
    const disk = new PowerDisk(512);
    return new Computer(disk, await startServer(hasService ? join(disk.folder, 'service') : undefined));
  }

  /** Each has a home and a card of its own. */
  async startClient(start: (options: ClientOptions) => Promise<Client> = startClient): Promise<Client> {
    const [home, config, drives] = ['home', 'config', 'drives'].map((name) => {
      const folder = join(this.disk.folder, String(this.clients.length), name);
      mkdirSync(folder, { recursive: true });
      return folder;
    }) as [string, string, string];
    // Whatever the browser has flushed would bring the system to write what others did before.
    const browserFiles = join(config, 'CvlClient', 'window');
    mkdirSync(dirname(browserFiles), { recursive: true });
    if (!existsSync(browserFiles)) symlinkSync(newRunFolder(), browserFiles);
    const folders = { home, config, drives };
    const client = await start({ folders, server: this.server, diskBytes: 100 * GIB });
    this.clients.push(client);
    return client;
  }

  /**
   * Lets the power fail now and then while the work goes on, whenever the user is told that something is done, and a
   * moment after the end. What was there before is on the disk. `early`: a file that the system writes before all others.
   */
  async cutsDuring<Fact>(
    work: (confirmed: (fact: Fact) => void) => Promise<unknown>,
    { early }: { early?: string } = {},
  ): Promise<Cut<Fact>[]> {
    const confirmed: Fact[] = [];
    const begun = performance.now();
    const cut = (): Cut<Fact> => {
      const when = `${Math.round(performance.now() - begun)} ms after the beginning`;
      if (early) execFileSync('sync', [join(this.disk.folder, early)]);
      return { when, confirmed: [...confirmed], image: this.whileStill(() => this.disk.cut()) };
    };
    const told: Cut<Fact>[] = [];
    let others: Cut<Fact>[] = [];

    this.disk.settle();
    const end = work((fact) => {
      confirmed.push(fact);
      told.push(cut());
    }).then(() => 'over');
    for (let gapMs = 50; (await Promise.race([end, pause(gapMs)])) !== 'over'; ) {
      others.push(cut());
      if (others.length < MOST_CUTS) continue;
      // Longer work than expected.
      for (const { image } of others.filter((_, at) => at % 2 === 0)) rmSync(image);
      others = others.filter((_, at) => at % 2 === 1);
      gapMs *= 2;
    }
    await pause(LATER_MS);
    return [...others, ...told, cut()];
  }

  /** Starts everything after each of the cuts, and gives what the user has lost. */
  async lossesAfter<Fact>(
    cuts: Cut<Fact>[],
    look: (clients: Client[], confirmed: readonly Fact[]) => Promise<unknown>,
  ): Promise<string[]> {
    const losses: string[] = [];
    for (const { image, confirmed, when } of cuts) {
      await this.endAll();
      this.disk.goBackTo(image);
      await this.server.start();
      const count = this.clients.length;
      this.clients = [];
      while (this.clients.length < count) await this.startClient();
      await look(this.clients, confirmed).catch((error) => void losses.push(`${when}: ${error.message}`));
    }
    return losses;
  }

  async remove(): Promise<void> {
    await this.endAll();
    await this.disk.remove();
  }

  private async endAll(): Promise<void> {
    await Promise.all(this.clients.map((client) => client.kill()));
    await this.server.stop();
  }

  private whileStill<T>(work: () => T): T {
    return this.clients.reduce<() => T>((inner, client) => () => client.whileStill(inner), work)();
  }
}
