/*
 * Runs the client's account and activation hosts inside the test process, over a card simulated in
 * a folder and a service reached by HTTP. What lasts lies in the run folder, the installation id
 * and the session store; the hosts and the driver are built from these and can be thrown away. A
 * restart keeps all three, a reinstallation takes a new id and store, and a move also changes the
 * computer that the card finds itself at. Tests get an Owner from the static methods, because the
 * constructor alone leaves the hosts unset.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { createHttpTransport, type HttpTransport, InMemorySessionStore } from '@corvel/account-host';
import { NativeSessionGate } from '@corvel/card-host';
import { toWindows } from '@corvel/windows-files';
import { expect } from 'vitest';
import { type Card, openDesk, PIN_TRIES } from '../../simulators/card/desk';
import { type CardLevers, cardLevers } from '../../simulators/card/levers';
import { soundPassword } from '../../simulators/server/account/accounts';
import { AccountHost } from '../../src/main/account/account-host';
import type { ActivationHost } from '../../src/main/activation/activation-host';
import { createCardRecordStores } from '../../src/main/activation/card-record-stores';
import { composeActivationHost } from '../../src/main/activation/wiring';
import { createDataRecovery } from '../../src/main/recovery/wiring';
import { newRunFolder } from '../client/run-folders';
import type { Server } from '../client/server';
import { type SpoilableCard, spoilableCard } from './spoilable-card';

export const PIN = '24681357';
export const PASSWORD = 'horse123';

/**
 * Keeps text as its plain UTF-8 bytes, so "ab" is stored as 61 62 and read back as "ab". No key is
 * involved that a restart would have to carry over.
 */
const PLAIN = {
  isAvailable: () => true,
  encrypt: (text: string) => Buffer.from(text),
  decrypt: (bytes: Uint8Array) => Buffer.from(bytes).toString(),
};

/**
 * Shared by all owners of this module, so that no two accounts get the same phone number.
 */
let accounts = 0;
let passwordHash: Promise<string> | undefined;

/** Gives the phone number of an account that has consented to data recovery. */
export async function newAccount({ world }: Server): Promise<string> {
  // The first account gets 13800000001: 138 and the count padded to eight digits, eleven in all.
  const phone = `138${String(++accounts).padStart(8, '0')}`;
  // Holds the promise and not its result, so that accounts created at the same time share one
  // hashing.
  passwordHash ??= soundPassword(PASSWORD);
  world.recoveries.consent(world.accounts.create(phone, await passwordHash, null).userId, 'rc-2026-11');
  return phone;
}

/** Somebody signed in, with a new card in the reader: the client's hosts over the simulated card and service. */
export class Owner {
  /**
   * These three are set by restart(), which start() reaches through reinstall() before it hands
   * out the owner. Each restart replaces them, so a test must read them from the owner again
   * afterwards.
   */
  host!: ActivationHost;
  account!: AccountHost;
  driver!: SpoilableCard;
  readonly card: CardLevers;
  /** Called before each request of the card workflows, which waits for it. */
  beforeRequest: (methodAndPath: string) => unknown = () => undefined;
  private readonly folder = newRunFolder();
  private readonly cardFolder = join(this.folder, 'card');
  /**
   * Also names the folder of the card records, so a new id begins without any.
   */
  private installationId = randomUUID();
  private sessions = new InMemorySessionStore();

  private constructor(
    private readonly server: Server,
    readonly phone: string,
  ) {
    this.card = cardLevers(this.cardFolder);
  }

  static async start(server: Server): Promise<Owner> {
    const owner = new Owner(server, await newAccount(server));
    await owner.reinstall();
    return owner;
  }

  /** With the card set up. */
  static async inService(server: Server): Promise<Owner> {
    const owner = await Owner.start(server);
    await owner.enterPin();
    expect(await owner.host.activate()).toEqual({ ok: true });
    return owner;
  }

  /** Only what is on disk stays, and the session. */
  restart(): void {
    const { server, installationId, sessions } = this;
    const send = createHttpTransport({ baseUrl: server.url });
    // Looks up beforeRequest at each request, so a test can set it after the start. If it throws,
    // the request isn't sent. The account host gets the bare transport and is never held up here.
    const transport: HttpTransport = async (request) => {
      await this.beforeRequest(`${request.method} ${request.path}`);
      return send(request);
    };
    // A new driver has an empty list of calls and no faults waiting, while the card's state comes
    // from its folder again.
    this.driver = spoilableCard(this.cardFolder);
    this.account = new AccountHost({
      transport: send,
      installationId,
      deviceLabel: 'DESK',
      store: sessions,
      // The host is looked up only when a state is published, because it is composed further down
      // and needs the account first.
      publish: ({ authState }) => authState === 'Unauthenticated' && this.host.reset(),
    });
    const ownFolder = toWindows(join(this.folder, installationId));
    // Returns never, so it fits wherever a function for the space or its recovery is asked for,
    // and fails loudly if a flow gets that far.
    const noSpace = (): never => {
      throw new Error('no encrypted space is built here');
    };
    const noArea = { verifyRecovery: noSpace };
    this.host = composeActivationHost({
      account: this.account,
      supervisor: { getAdapter: () => this.driver.adapter },
      gate: new NativeSessionGate(),
      transport,
      stores: createCardRecordStores(ownFolder, PLAIN),
      computerName: 'DESK',
      workspace: { precheckWorkspace: noSpace, buildWorkspace: noSpace },
      recovery: createDataRecovery(
        { env: { serverUrl: server.url, installDir: ownFolder } },
        {
          session: () => this.account.sessionForCardFlows(),
          cardAccess: noSpace,
          areas: { space: noArea, vault: noArea, conversation: noArea, cloud: noArea },
        },
      ),
    });
  }

  async reinstall(): Promise<void> {
    this.installationId = randomUUID();
    this.sessions = new InMemorySessionStore();
    // The hosts have to be rebuilt before signing in, or the session would land in the old store.
    this.restart();
    await this.signIn(this.phone);
  }

  /** Gives the way back to the first one, which is as it was left. */
  async moveToAnotherComputer(): Promise<() => void> {
    // Taken before reinstall() overwrites the fields. The way back restores this same store, so it
    // needs no new sign-in.
    const { installationId, sessions } = this;
    const left = openDesk(this.cardFolder).read().computer;
    this.sitDownAt(randomBytes(6).toString('hex'));
    await this.reinstall();
    return () => {
      this.sitDownAt(left);
      Object.assign(this, { installationId, sessions });
      this.restart();
    };
  }

  private sitDownAt(computer: string): void {
    openDesk(this.cardFolder).change((desk) => {
      desk.computer = computer;
    });
    // A login made at one computer must not still count at the next.
    this.card.forgetLogin();
  }

  async signIn(phone: string): Promise<void> {
    expect(await this.account.login({ phone, password: PASSWORD })).toMatchObject({ ok: true });
  }

  /** Setup up to the press that activates. */
  async enterPin(): Promise<void> {
    await this.host.detect();
    const prepared = await this.host.preparePin();
    // A card that already has a PIN gets it verified instead, so this also works after a
    // reinstallation or a move.
    const isNew = prepared.ok && prepared.mode === 'set';
    expect(await (isNew ? this.host.setPin(PIN) : this.host.verifyPin(PIN))).toEqual({ ok: true });
  }

  get serial(): string {
    return this.card.identity().serial;
  }

  /** What the inserted card holds. */
  get onCard(): Card {
    // Throws when the reader is empty, so a card must be inserted.
    const { cards, inserted } = openDesk(this.cardFolder).read();
    return cards[inserted[0]!.card]!;
  }

  /** On card and service alike, with no try spent, and ready to open a drive. */
  async expectInService({ computers = 1 } = {}): Promise<void> {
    const { accounts, cards, computers: onFile } = this.server.world;
    const inService = cards.inService(accounts.byPhone(this.phone)!.userId);
    // Compared as one object, so a failure shows all differences together. The computers are
    // counted on the card and at the service: after one activated move both must give 2. Without a
    // card in service, its fields are undefined and the comparison fails instead of throwing.
    expect({
      serial: inService?.serial,
      computers: [this.onCard.computers.length, inService && onFile.of(inService).length],
      tries: this.onCard.tries,
      decrypts: await this.driver.adapter.session.queryDecryptSessionState(),
    }).toEqual({ serial: this.serial, computers: [computers, computers], tries: PIN_TRIES, decrypts: true });
  }
}
