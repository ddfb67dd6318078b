/*
 * Breaks cloud work at every request it makes and checks that the user still ends with exactly one
 * sound result. A first, undisturbed run counts the requests of an errand; then a fresh run for
 * each of them cuts that one request, in some cases killing the client as well. Whatever job is
 * left is carried on through the offered controls, and each state it reports is compared with what
 * really exists. The module-level `jobs`, `user` and `stored` serve the whole sweep, so each run
 * restarts the program and takes a new target. The last test starts a cloud of its own, because it
 * stops the server.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { toNative, windowsPath } from '@corvel/windows-files';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { MIB } from '#shared/storage-sizes';
import type { Mishap } from '../../simulators/server/frame/traffic';
import { type Jobs, startJobs } from '../tasks/start-jobs';
import { cloudUser, WAIT } from './cloud-user';
import { startCloud } from './start-cloud';

/**
 * Five bytes over two whole MiB, so the content doesn't end on a MiB boundary and the last piece
 * is a short one.
 */
const SIZE = 2 * MIB + 5;

let jobs: Jobs;
let user: ReturnType<typeof cloudUser>;
/**
 * The file that the retrieve and save errands start from. They only read it, so one copy serves
 * all runs.
 */
let stored: Awaited<ReturnType<typeof user.stored>>;

beforeAll(async () => {
  jobs = await startJobs(join(import.meta.dirname, 'cloud-area.ts'));
  // The user acts only through calls into the job program. `jobs` stays the same object across
  // restarts, so the user needn't be built again after a kill.
  user = cloudUser({
    encryption: jobs.encryption,
    ask: (method, params) => jobs.call('ask', method, params),
    choose: (path) => jobs.call('choose', path),
  });
  await user.vaultIsReady();
  await user.ask('cloud.status');
  stored = await user.stored(SIZE, 'stored.pdf');
});
afterAll(() => jobs.stop());

/** One thing that the user does, and how often its result exists. */
interface Errand {
  /**
   * Resolves to the job's id. It may be called a second time for the same errand, and must then
   * aim at the same target, or `results` would miss what the first call made.
   */
  start(): Promise<string>;
  /** Fails on a result with other content. */
  results(): Promise<number>;
}

/**
 * Each entry is a factory: every run gets a folder, path or name that nothing else uses, so
 * `results` counts what this errand made and no leftovers of earlier runs.
 */
const ERRANDS: Record<string, () => Promise<Errand>> = {
  'an upload': async () => {
    const [{ path, bytes }, folder] = [user.newFile(SIZE), await user.newFolder()];
    return {
      start: () => user.startUpload(path, 'file.pdf', folder.id),
      results: async () => {
        const items = await user.items(folder.id);
        // The content is compared before the count is returned, so a listed but broken file fails
        // the test and can't pass as a result.
        for (const { id } of items) {
          const preview = await user.ask('cloud.preview', { id });
          expect(preview.ok && bytes.equals(preview.bytes)).toBe(true);
        }
        return items.length;
      },
    };
  },
  'a retrieve': async () => {
    const target = user.newPath('copy.pdf');
    return {
      start: () => user.startRetrieve(stored.id, target),
      results: async () => {
        // Counts every name in the target's folder, not just copy.pdf, so a partial file left
        // beside it would show as well.
        const files = user.namesIn(windowsPath.dirname(target));
        if (files.length > 0) expect(readFileSync(toNative(target)).equals(stored.bytes)).toBe(true);
        return files.length;
      },
    };
  },
  'a save to the vault': async () => {
    const name = randomUUID();
    return {
      start: () => user.startSave(stored.id, name),
      results: async () => {
        const assets = await user.assetsNamed(name);
        for (const { id } of assets) {
          const preview = await user.ask('vault.preview', { assetId: id });
          expect(preview.ok && stored.bytes.equals(preview.bytes)).toBe(true);
        }
        return assets.length;
      },
    };
  },
};

/** A new program that has listed the top folder, as it has when the user begins: it knows no file's key yet. */
async function startAnew(): Promise<void> {
  await jobs.restart();
  await user.vaultIsReady();
  await user.items();
}

/** Does what the task center offers until the job is done, and believes no state that it doesn't find true. */
async function seeThrough(id: string, errand: Errand): Promise<void> {
  // Four rounds leave room for a detour: unknown, then a stopped state, then completed takes
  // three. A job that still isn't completed after the fourth makes the test throw.
  for (let round = 0; round < 4; round++) {
    const { status } = (await jobs.wait(id))!;
    // Only 'unknown' claims nothing and is let through. 'completed' must have one result and any
    // other state none; the status stands in both arrays so that a failure shows which state was
    // wrong.
    if (status !== 'unknown')
      expect([status, await errand.results()]).toEqual([status, status === 'completed' ? 1 : 0]);
    if (status === 'completed') return;
    expect(await jobs.control(id, status === 'unknown' ? 'check-result' : 'resume')).toBe(true);
  }
  throw new Error('the job does not come to an end');
}

describe.each(Object.entries(ERRANDS))('%s', (_name, newErrand) => {
  const requests = () => jobs.encryption.server.log().length;
  const jobIds = () => {
    const snapshot = jobs.snapshot();
    return snapshot.kind === 'ready' ? snapshot.tasks.map(({ id }) => id) : [];
  };

  it.each<[string, Mishap, boolean]>([
    ['cut before handling', 'cut-before', false],
    ['cut after handling', 'cut-after', false],
    ['never handled, and the client killed', 'cut-before', true],
    ['handled, and the client killed before the answer', 'late', true],
  ])('with each of its requests %s', { timeout: 600_000 }, async (_how, how, isKilled) => {
    // The counting run begins just like the runs below, so that request number 3 here is request
    // number 3 there.
    await startAnew();
    const counted = await newErrand();
    // Read after the errand is set up, so that requests such as making its folder aren't counted.
    const before = requests();
    await jobs.wait(await counted.start());
    const count = requests() - before;
    // Guards the loop below, which would prove next to nothing if the counting run had sent hardly
    // a request.
    expect(count).toBeGreaterThan(3);

    for (let call = 1; call <= count; call++) {
      await startAnew();
      const errand = await newErrand();
      // Both are read before the start. With 40 requests in the log and `call` 3, the kill waits
      // until the log holds 43; the earlier ids later tell the new job from the old ones.
      const [earlier, reached] = [jobIds(), requests() + call];
      jobs.encryption.server.fault({ call, how });
      const started = errand.start();
      if (isKilled) {
        // The kill may make this promise reject while nobody awaits it; without a handler that
        // would be an unhandled rejection and fail the run.
        started.catch(() => undefined);
        // Looks every millisecond, so that the kill follows closely on the request that was hit.
        await vi.waitUntil(() => requests() >= reached, { ...WAIT, interval: 1 });
        await startAnew();
      } else await started;
      // Killed before the job was on record, the user begins again.
      const id = jobIds().find((each) => !earlier.includes(each)) ?? (await errand.start());
      await seeThrough(id, errand);

      const { session, server } = jobs.encryption;
      // No local copy and no open upload may outlive the finished job. `call` is compared with
      // itself only so that a failure names the request that was cut.
      expect([call, user.temporaries(), server.world.cloud.uploads.openOf(session.userId)]).toEqual([
        call,
        [],
        [],
      ]);
    }
  });
});

it('an upload that is ended just before a kill leaves nothing, here or on the server', async () => {
  const { session, server } = jobs.encryption;
  await startAnew();
  // Refused parts stop the upload midway, with its encrypted copy still on disk and the upload
  // still open on the server.
  server.fault({ path: '/cloud/uploads/*/parts/*', how: { status: 400 } });
  const id = await user.startUpload(user.newFile(10).path, 'ended.pdf');
  await jobs.wait(id);
  // The name is taken while the copy exists, as ending the job may delete it and the file is put
  // back under this name later.
  const cipher = toNative(jobs.encryption.path(`user\\cloud-tmp\\${user.temporaries()[0]}`));
  const left = () => [user.temporaries().length, server.world.cloud.uploads.openOf(session.userId).length];

  // The cut request keeps the server from hearing of the end, so its upload stays open until the
  // next start.
  server.fault({ method: 'DELETE', path: '/cloud/uploads/*', how: 'cut-before' });
  await jobs.control(id, 'end');
  await jobs.call('writesEnded');
  await jobs.kill();
  // As if the kill had come before its deletion, too.
  writeFileSync(cipher, '');
  // Shows that there is something to clear on both sides; without this, the zeros below could be
  // true from the beginning.
  expect(left()).toEqual([1, 1]);
  await startAnew();
  await vi.waitFor(() => expect(left()).toEqual([0, 0]), WAIT);
});

it('an upload waits through 20 s without a server, and then sends only the missing parts', async () => {
  const cloud = await startCloud({});
  try {
    const { path, bytes } = cloud.newFile(12 * MIB);
    // The server goes away once 4 MiB are reported as sent, in the middle of the 12 MiB file.
    cloud.onProgress('uploading', 4 * MIB, () => cloud.server.stop());
    const id = await cloud.startUpload(path, 'file.bin');
    await cloud.until(id, ({ status }) => status === 'waiting-network');
    await pause(20_000);
    expect(cloud.tasks.view(id)?.status).toBe('waiting-network');
    const { done, total } = cloud.tasks.view(id)!;
    // Set up before the server returns, so that no repeated part is missed. With 8 MiB left, 8
    // part requests are expected; a short last part counts as one, hence the rounding up.
    const parts = cloud.watchRequests('PUT', /parts/);
    await cloud.server.start();
    expect([await cloud.outcome(id), parts().length]).toEqual(['completed', Math.ceil((total - done) / MIB)]);
    expect((await cloud.retrieved((await cloud.item('file.bin')).id)).equals(bytes)).toBe(true);
  } finally {
    await cloud.stop();
  }
}, 120_000);
