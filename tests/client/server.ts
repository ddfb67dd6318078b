import type { CardIdentity } from '../../simulators/card/levers';
import { type Fault, type LoggedRequest, Traffic } from '../../simulators/server/frame/traffic';
import { type Service, startService } from '../../simulators/server/service';
import { newRunFolder } from './run-folders';

/** A service that a test can read, spoil and switch off. */
export interface Server {
  readonly url: string;
  /** The last SMS code sent to that number. */
  smsCode(phone: string): string | undefined;
  /** Spoils a request to come: the first that matches, or the `call`th. */
  fault(fault: Fault): void;
  /** What every update check answers as `info`, as given; null for no update. */
  offerUpdate(info: object | null): void;
  /** The requests so far. */
  log(): LoggedRequest[];
  /** Switches it off; what it remembers stays. */
  stop(): Promise<void>;
  start(): Promise<void>;
  /** Enters a card, by what its `identity()` gives, as that number's one in service; others are retired. */
  giveCard(phone: string, card: CardIdentity): void;
  /** Reviews that number's application for data recovery, and sends the card with that serial. */
  approveRecovery(phone: string, serial: string): void;
  /** The service's own records. */
  readonly world: Service['world'];
}

export async function startServer(folder = newRunFolder()): Promise<Server> {
  const codes = new Map<string, string>();
  const traffic = new Traffic();
  const start = (port: number) =>
    startService({
      folder,
      port,
      traffic,
      deliverSms: ({ phone, code }) => void codes.set(phone, code),
      // Without a client it keeps no test run alive.
      prepare: (app) => void app.server.unref(),
    });
  let service = await start(0);
  const { port } = service;
  let running = true;
  const userIdOf = (phone: string) => {
    const account = service.world.accounts.byPhone(phone);
    if (!account) throw new Error(`${phone} has no account yet`);
    return account.userId;
  };

  return {
    url: `http://127.0.0.1:${port}`,
    smsCode: (phone) => codes.get(phone),
    fault: (fault) => traffic.fault(fault),
    offerUpdate: (info) => service.world.updates.offer(info),
    log: () => traffic.log(),
    stop: async () => {
      running = false;
      await service.close();
    },
    start: async () => {
      if (running) return;
      service = await start(port);
      running = true;
    },
    giveCard: (phone, { serial, sign, enc }) => {
      const keys = { signKey: Buffer.from(sign).toString('hex'), encKey: Buffer.from(enc).toString('hex') };
      service.world.cards.register({ serial, userId: userIdOf(phone), ...keys });
    },
    approveRecovery: (phone, serial) => service.world.recoveries.approve(userIdOf(phone), serial),
    get world() {
      return service.world;
    },
  };
}
