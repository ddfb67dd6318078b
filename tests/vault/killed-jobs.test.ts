/*
 * Kills the program in the middle of an import and of an export, starts it again and checks that
 * the job still comes to its end. Both tests share one `jobs` and its vault, and the second
 * exports the asset that the first has imported, so they depend on their order. `killAfter` leads
 * a job to the kill and through the restart, and `checkAndResume` takes it from there.
 */
import { randomBytes } from 'node:crypto';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { toNative } from '@corvel/windows-files';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { MIB } from '#shared/storage-sizes';
import type { TaskKind } from '#shared/tasks';
import type { AssetRecord } from '../../src/main/vault/library/schema';
import { type Jobs, startJobs } from '../tasks/start-jobs';
import { filesIn, sm3Of } from './shelf';

const WAIT = { timeout: 120_000, interval: 25 };
const film = randomBytes(100 * MIB);

let jobs: Jobs;
beforeAll(async () => {
  jobs = await startJobs(join(import.meta.dirname, 'vault-executors.ts'));
});
afterAll(() => jobs.stop());

const native = (name: string) => toNative(jobs.encryption.path(name));

/** Kills the program once its job has come that far. Gives the job, as the next start has it. */
async function killAfter(bytes: number, kind: TaskKind, command: string, ...args: string[]) {
  await jobs.call('opened');
  await jobs.call('holdAfter', bytes);
  await jobs.call(command, ...args);
  // Asks for exactly this number among the reports, so `bytes` must be one that the job reports.
  // Any other runs into the timeout.
  await vi.waitFor(async () => expect(await jobs.call<number[]>('reported')).toContain(bytes), WAIT);
  await jobs.kill();
  // Read before the restart, since loading the job deletes what the kill has left here.
  const leftByKill = readdirSync(native('out'));
  await jobs.restart();
  await jobs.call('opened');
  const snapshot = jobs.snapshot();
  const job = snapshot.kind === 'ready' ? snapshot.tasks.find((task) => task.kind === kind) : undefined;
  // The array must match as a whole: a killed job offers the check alone, and `resume` comes only
  // after it.
  expect(job).toMatchObject({ status: 'unknown', actions: ['check-result'] });
  return { id: job!.id, leftByKill };
}

async function checkAndResume(id: string): Promise<void> {
  await jobs.control(id, 'check-result');
  expect(await jobs.wait(id)).toMatchObject({ status: 'needs-action' });
  await jobs.control(id, 'resume');
  expect(await jobs.wait(id)).toMatchObject({ status: 'completed' });
}

it('goes on with an import of 100 MiB that was killed after 40, from its last checkpoint', async () => {
  writeFileSync(native('film.mp4'), film);
  const { id } = await killAfter(40 * MIB, 'vault-import', 'startImport', 'film.mp4');
  await checkAndResume(id);

  // Less than the 40 MiB of the kill, since what came after the last checkpoint is done again.
  expect((await jobs.call<number[]>('reported'))[0]).toBe(33 * MIB);
  const assetId = await jobs.call('resumedAssetId');
  expect(await jobs.call('assets')).toMatchObject([
    { assetId, content: { size: film.length, sm3: sm3Of(film) } },
  ]);
  expect(filesIn(native('vault')).filter((path) => path.includes('partial'))).toEqual([]);
});

it('deletes the plaintext of a killed export as soon as its job is loaded, and writes it whole later', async () => {
  const [asset] = await jobs.call<AssetRecord[]>('assets');
  const { id, leftByKill } = await killAfter(
    2 * MIB,
    'vault-export',
    'startExport',
    asset!.assetId,
    'out/film.mp4',
  );
  expect(leftByKill).toEqual([expect.stringMatching(/^\.cvl-copy-/)]);
  // Polled, as the deletion needs no action on the job but may end after `killAfter` returns.
  await vi.waitFor(() => expect(readdirSync(native('out'))).toEqual([]), WAIT);

  await checkAndResume(id);
  expect(readdirSync(native('out'))).toEqual(['film.mp4']);
  expect(readFileSync(native('out/film.mp4')).equals(film)).toBe(true);
});
