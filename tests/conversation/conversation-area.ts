/** The conversations and the vault as the client composes them, behind their handlers; dialogs and disk are levers. */
import type { CardFlowSession } from '@corvel/account-host';
import { windowsFiles } from '@corvel/windows-files';
import type { ConversationStatus } from '#shared/conversation';
import { MIB } from '#shared/storage-sizes';
import { CardSteps } from '../../src/main/activation/card-steps';
import type { AreaFiles } from '../../src/main/conversation/sealed-json';
import { createConversations } from '../../src/main/conversation/wiring';
import { conversationHandlers } from '../../src/main/handlers/conversation';
import { taskHandlers } from '../../src/main/handlers/tasks';
import { vaultHandlers } from '../../src/main/handlers/vault';
import type { SpaceLocation } from '../../src/main/user-files/import-source';
import { createVault } from '../../src/main/vault/wiring';
import type { JobsWorld } from '../tasks/jobs-program';
import { surroundingsOf } from '../tasks/surroundings';

/**
 * `logIn` hands this to the card, whichever serial it is asked for.
 */
export const PIN = '24681357';

export type AreaWorld = Pick<
  JobsWorld,
  'serverUrl' | 'installDir' | 'tasks' | 'keyrings' | 'watched' | 'verifiedSerial' | 'onAccessChange'
> & { signedIn(): CardFlowSession | null; cardIdOf(serial: string): string | null };

/**
 * Wires everything once; tests steer it afterwards through `levers`. The closures below read a
 * lever when they are called, so a change to `isDiskFull` or `replaced` counts from the next call
 * on.
 */
export function composeConversations(world: AreaWorld) {
  const { keyrings, tasks, installDir } = world;
  const levers = {
    /** The answer of every dialog. */
    chosen: null as string | null,
    /** Where the encrypted drive stands. */
    drive: null as SpaceLocation,
    closedDrive: null as string | null,
    /** Serials of the cards that this one replaced. */
    replaced: [] as string[],
    isDiskFull: false,
    /** The sizes of the conversation area's files, as they were written. */
    written: [] as number[],
  };
  const areaFiles: AreaFiles = {
    ...windowsFiles,
    // A full disk throws before anything is noted or written. Otherwise the size of an `.enc` file
    // is noted ahead of the write, so a write that then fails on the real disk is in `written`
    // too.
    writeFileAtomic: async (path, bytes) => {
      if (levers.isDiskFull) throw Object.assign(new Error('no space left'), { code: 'ENOSPC' });
      if (path.endsWith('.enc')) levers.written.push(bytes.length);
      await windowsFiles.writeFileAtomic(path, bytes);
    },
  };
  const { pickers, space, desktop } = surroundingsOf(world, levers);
  const env = { installDir, serverUrl: world.serverUrl, realBackend: true };
  const statuses: ConversationStatus[] = [];
  const { supervisor, gate } = world.watched.clientCard.real!;
  // The adapter is asked for through a function, so it is looked up when a step needs it and not
  // held from the time of wiring.
  const card = new CardSteps(() => supervisor.getAdapter(), gate);

  // Has to come before the conversations, which take its `assets`. Its events are dropped, and 2
  // ** 40 free bytes keep room from being what a test trips over.
  const vault = createVault(
    { env, pickers, desktop, events: { publish: () => undefined as never } },
    { card: world.watched.clientCard, keyrings, space, tasks, freeBytesOf: async () => 2 ** 40 },
  );
  // Each published status is appended to `statuses`, in order, so that a test can look back at the
  // whole sequence and not just at the latest one.
  const conversations = createConversations(
    {
      env,
      pickers,
      desktop,
      events: { publish: (_topic, status) => statuses.push(status as ConversationStatus) as never },
    },
    {
      ...{ keyrings, space, tasks, areaFiles, assets: vault.assets, session: world.signedIn },
      card: () => ({
        ownCardId: async (serial) => world.cardIdOf(serial),
        signInCard: (serial, data) => card.signInCard(serial, data),
      }),
      predecessors: async () => ({ ok: true, value: levers.replaced }),
      network: { probeMs: 20, maxWaitMs: 1000 },
      encryptCheckpointBytes: MIB,
      pushTimes: { pingMs: 1500, reconnectBaseMs: 100 },
    },
  );
  // Both sets of handlers get this instead of a PIN check: it answers that none is needed, without
  // turning to the card.
  const noPin = { verifyPin: async () => ({ ok: false, reason: 'not-needed' }) as const };
  const handlers = {
    ...conversationHandlers(conversations, noPin),
    ...vaultHandlers(vault, noPin),
    ...taskHandlers(tasks),
  };
  // Calls the handler directly, with `main` as the caller. The casts switch off type checks, so a
  // misspelt method shows only as a rejected promise.
  const ask = async (method: string, params?: unknown): Promise<unknown> =>
    handlers[method as keyof typeof handlers](params, { caller: 'main' } as never);
  return { levers, statuses, conversations, ask, logIn: (serial: string) => card.verifyPin(serial, PIN) };
}
