/*
 * Sets up what the encryption tests work with: a service, one account with a session, a card host
 * of its own and the keyrings that join them. The card is registered with the account, and its
 * insertion has been noticed, before the caller gets anything. One session serves throughout, and
 * the caller must call stop to end the processes and remove the folder.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { CardFlowSession } from '@corvel/account-host';
import { toWindows, windowsPath } from '@corvel/windows-files';
import { KeyClient } from '../../src/main/gm/key-client';
import type { GmKeyring } from '../../src/main/gm/key-service';
import { createKeyrings, type Keyrings } from '../../src/main/gm/wiring';
import { NO_CARD_SIGNATURE } from '../../src/main/server-api/server-api-client';
import {
  type CardHostProgram,
  cardHostProgram,
  startWatchedCard,
  type WatchedCard,
} from '../card/card-host-process';
import { type Server, startServer } from '../client/server';

/**
 * The account is created under this number and giveCard finds it by the same one.
 */
const PHONE = '13800000001';

/** A card in service, the account it belongs to, and a folder for files. */
export interface Encryption {
  server: Server;
  program: CardHostProgram;
  watched: WatchedCard;
  session: CardFlowSession;
  client: KeyClient;
  keyrings: Keyrings;
  ring: GmKeyring;
  /** Windows path of a file in the folder. */
  path(name: string): string;
  /** Registers the card that is inserted now as the account's. */
  giveCard(): void;
  /** Driver calls of the given function so far. */
  calls(fn: string): number;
  /**
   * To be called once, after the last use of the keys and files.
   */
  stop(): Promise<void>;
}

export async function startEncryption(): Promise<Encryption> {
  const folder = mkdtempSync(join(tmpdir(), 'corvel-crypto-'));
  const server = await startServer();
  const { accounts, sessions } = server.world;
  const { userId } = accounts.create(PHONE, 'no password', null);
  const { token, accountDeviceSession } = sessions.open(userId, 'installation', 'computer');
  const { accountDeviceId } = accountDeviceSession;
  const program = cardHostProgram();
  const watched = startWatchedCard(program);
  // Reads the card's identity at each call, so it can be called again after another card was
  // inserted.
  const giveCard = () => server.giveCard(PHONE, program.card.identity());
  giveCard();
  const patience = AbortSignal.timeout(30_000);
  // The host reports the card in its own time. This looks every 20 ms, and after 30 seconds the
  // signal rejects the pause, so a card that never appears fails the start instead of hanging it.
  while (watched.events.at(-1)?.type !== 'inserted') await pause(20, undefined, { signal: patience });
  const session = { authToken: token, accountDeviceId, userId };
  const client = new KeyClient({
    baseUrl: server.url,
    session: () => session,
    signCard: NO_CARD_SIGNATURE,
  });
  const keyrings = createKeyrings(watched.gm, client);
  return {
    server,
    program,
    watched,
    session,
    client,
    keyrings,
    ring: keyrings.create(),
    // Gives a path only; no file is made.
    path: (name) => windowsPath.join(toWindows(folder), name),
    giveCard,
    // Counts over the whole log, so a test of one action has to compare the numbers before and
    // after it.
    calls: (fn) => program.card.log().filter((call) => call.fn === fn).length,
    // The host stops before its program is removed, and the folder goes last.
    stop: async () => {
      await watched.stop();
      await server.stop();
      program.remove();
      rmSync(folder, { recursive: true });
    },
  };
}
