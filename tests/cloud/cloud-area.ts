/** The cloud space and the vault as the client composes them, behind their handlers; dialogs and drive are levers. */

import { MIB } from '#shared/storage-sizes';
import type { CloudTuning } from '../../src/main/cloud/job-deps';
import { createCloud } from '../../src/main/cloud/wiring';
import { cloudHandlers } from '../../src/main/handlers/cloud';
import { vaultHandlers } from '../../src/main/handlers/vault';
import { DataRecoveryClient } from '../../src/main/recovery/data-recovery-client';
import { NO_CARD_SIGNATURE } from '../../src/main/server-api/server-api-client';
import { driveOf, type SpaceLocation } from '../../src/main/user-files/import-source';
import { createVault } from '../../src/main/vault/wiring';
import type { JobsModule, JobsWorld } from '../tasks/jobs-program';
import { surroundingsOf } from '../tasks/surroundings';

/** Small files have several ranges and checkpoints, and a lost network is looked for at once. */
export const QUICK: Partial<CloudTuning> = {
  probeMs: 50,
  downloadChunkBytes: MIB,
  downloadCheckpointBytes: 2 * MIB,
  encryptCheckpointBytes: MIB,
};

/**
 * Nothing in this composition needs the two omitted members, so a caller without a whole jobs
 * program doesn't have to make them up.
 */
export type CloudWorld = Omit<JobsWorld, 'watched' | 'cardFolder'>;

/**
 * The levers are one object, shared by reference: a test writes to a field, and the next dialog,
 * drive check or look at the disk goes by the new value. Callers therefore change its fields and
 * don't replace the object.
 */
export function composeCloud(world: CloudWorld, tuning = QUICK) {
  const { keyrings, tasks, installDir } = world;
  /** `chosen`: the answer of every dialog. `drive`: where the encrypted drive stands; at first under all files. */
  const levers = {
    chosen: null as string | null,
    drive: driveOf(installDir) as SpaceLocation,
    closedDrive: null as string | null,
    freeBytes: 2 ** 40,
  };
  const { pickers, space, desktop } = surroundingsOf(world, levers);
  const env = { installDir, serverUrl: world.serverUrl };
  const events = { publish: () => undefined as never };
  // Reads the lever on each call, so a test can make the disk short between two requests.
  const freeBytesOf = async () => levers.freeBytes;
  // The vault is made first because the cloud takes its `assets`. A save from the cloud space and
  // the vault's own requests so work on the same object, and a spy set on it reaches both.
  const vault = createVault(
    { env, pickers, desktop, events },
    { card: { readPresence: async () => undefined }, keyrings, space, tasks, freeBytesOf },
  );
  // A function and not the value, so that each call gives the session the world holds at that
  // moment.
  const session = () => world.session;
  const recovery = new DataRecoveryClient({
    baseUrl: world.serverUrl,
    session,
    signCard: NO_CARD_SIGNATURE,
  });
  const predecessors = (cardSn: string) => recovery.predecessors(cardSn);
  const cloud = createCloud(
    { env, pickers, desktop },
    { session, keyrings, space, tasks, assets: vault.assets, predecessors, tuning },
  );
  const noPin = { verifyPin: async () => ({ ok: false, reason: 'not-needed' }) as const };
  const handlers = { ...cloudHandlers(cloud, tasks), ...vaultHandlers(vault, noPin) };
  // Calls the handler directly, without a channel between. The casts are needed because the
  // handlers' parameters differ from method to method; wrong `params` are not caught by the
  // compiler here.
  const ask = async (method: keyof typeof handlers, params?: unknown): Promise<unknown> =>
    handlers[method](params, { caller: 'main' } as never);
  return { levers, ask, cloud, vault };
}

const cloudArea: JobsModule = (world) => {
  const { levers, ask } = composeCloud(world);
  return {
    executors: [],
    commands: { ask, choose: (chosen: string) => void Object.assign(levers, { chosen }) },
  };
};
export default cloudArea;
