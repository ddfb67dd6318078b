/*
 * Checks what becomes of jobs when their process is restarted, their owner signs out, the card is
 * pulled or a card call fails. Jobs are steered through `jobs`, started once and shared by the
 * tests in order. Each job counts into a file of its own, and the digits found there are compared
 * with the job's status to tell how far the work got. Because the list is shared, each test uses
 * new file names and ends with the card in and the user signed in.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { toNative } from '@corvel/windows-files';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { TaskKind } from '#shared/tasks';
import { type Jobs, startJobs } from './start-jobs';
import type { Counting } from './told-executors';

const INTERRUPTED = 'tasks.reason.interrupted';

let jobs: Jobs;
beforeAll(async () => {
  jobs = await startJobs(join(import.meta.dirname, 'told-executors.ts'));
});
// `jobs` is still unset if the start failed, hence the `?.`.
afterAll(() => jobs?.stop());

/**
 * The job takes its file's name, which lets `standing` find the file from the view alone.
 */
const submit = (kind: TaskKind, intent: Counting) => jobs.submit({ kind, name: intent.file, intent });

async function atWork(kind: TaskKind, intent: Counting): Promise<string> {
  const id = await submit(kind, intent);
  await jobs.until(id, ({ done }) => done === intent.stopAt);
  return id;
}

/**
 * A file not yet made reads as an empty string, which is what a job that never began is expected
 * to show.
 */
function counted(file: string): string {
  const path = toNative(jobs.encryption.path(file));
  return existsSync(path) ? readFileSync(path, 'utf8') : '';
}

/**
 * The condition accepts any view, so this waits only for each job to be listed, not for it to
 * change. Rows keep the order of `ids`.
 */
async function standing(ids: string[]): Promise<unknown[]> {
  const views = await Promise.all(ids.map((id) => jobs.until(id, () => true)));
  return views.map(({ name, status, reason }) => [name, status, reason, counted(name)]);
}

it('finds jobs again that were killed at work, runs none by itself, and goes on from each checkpoint', async () => {
  const upload = await atWork('cloud-upload', { file: 'upload', upTo: 5, stopAt: 2 });
  const preview = await atWork('vault-preview', { file: 'preview', upTo: 4, stopAt: 3 });
  const exported = await atWork('vault-export', { file: 'export', upTo: 2, stopAt: 2 });
  const cancelled = await atWork('conv-save-file', { file: 'cancelled', upTo: 3, stopAt: 1 });
  const pausing = await atWork('vault-import', { file: 'pausing', upTo: 3, stopAt: 1 });
  // Submitted without waiting for progress, unlike the five above.
  const queued = await submit('space-grow', { file: 'queued', upTo: 2 });
  await jobs.control(cancelled, 'cancel');
  await jobs.control(pausing, 'pause');
  // Lets pending writes finish before the restart, so that what is found afterwards does not
  // depend on timing.
  await jobs.call('writesEnded');
  const all = [upload, preview, exported, cancelled, pausing, queued];

  // The second start finds what the first one made of them.
  for (const _start of [1, 2]) {
    await jobs.restart();
    await jobs.call('writesEnded');
    // The digits match the counts reached before the restart, so nothing ran on. 'export' had done
    // 2 of 2 steps but not ended, and is expected as 'unknown' rather than 'completed'.
    expect(await standing(all)).toEqual([
      ['upload', 'unknown', INTERRUPTED, '12'],
      ['preview', 'paused', INTERRUPTED, '123'],
      ['export', 'unknown', INTERRUPTED, '12'],
      ['cancelled', 'needs-action', INTERRUPTED, '1'],
      ['pausing', 'unknown', INTERRUPTED, '1'],
      ['queued', 'paused', INTERRUPTED, ''],
    ]);
  }

  // A job in 'unknown' refuses to resume until its result has been checked, which the next line
  // does for all three of them.
  expect(await jobs.control(upload, 'resume')).toBe(false);
  for (const id of [upload, exported, pausing]) await jobs.control(id, 'check-result');
  await jobs.control(cancelled, 'end');
  // 'exported' is left out because the check alone should complete it. 'upload' goes on from '12'
  // to '12345', with each digit there once.
  for (const id of [upload, preview, pausing, queued]) await jobs.control(id, 'resume');
  for (const id of all) await jobs.wait(id);
  await jobs.call('writesEnded');
  expect(await standing(all)).toEqual([
    ['upload', 'completed', undefined, '12345'],
    ['preview', 'completed', undefined, '1234'],
    ['export', 'completed', undefined, '12'],
    ['cancelled', 'ended', undefined, '1'],
    ['pausing', 'completed', undefined, '123'],
    ['queued', 'completed', undefined, '12'],
  ]);
});

it('keeps the end of a job that ended just before its owner signed out', async () => {
  const id = await submit('cloud-upload', { file: 'last', upTo: 1 });
  // Waiting and signing out both happen inside the job process, so no message between processes
  // delays the sign-out after the job's end.
  await jobs.call('signOutAfter', id);
  await jobs.untilList('restricted');
  await jobs.call('signIn', true);
  expect(await standing([id])).toEqual([['last', 'completed', undefined, '1']]);
});

it('withdraws the list with the card, and has the job again when it is back', async () => {
  const id = await atWork('cloud-preview', { file: 'pulled', upTo: 3, stopAt: 1, listens: true });
  jobs.encryption.program.card.pull();
  await jobs.untilList('restricted');
  // A withdrawn list has no `tasks` key at all, not even an empty array.
  expect(Object.keys(jobs.snapshot())).toEqual(['kind', 'version']);
  jobs.encryption.program.card.insert();
  // The process lived on, so the reason is the absent card, not an interruption; the job stays
  // paused until resumed.
  expect(await standing([id])).toEqual([['pulled', 'paused', 'tasks.reason.card-away', '1']]);
  await jobs.control(id, 'resume');
  await jobs.wait(id);
  expect(counted('pulled')).toBe('123');
});

it('takes jobs again after one card call failed while the list was read', async () => {
  const old = await submit('vault-preview', { file: 'old', upTo: 1 });
  await jobs.wait(old);
  await jobs.call('writesEnded');
  await jobs.call('signIn', false);
  // Set while signed out, so that it strikes the reading which the next sign-in starts.
  jobs.encryption.program.card.fault({ fn: 'QCRDGmXtsUnits', call: 1, how: 28 });
  await jobs.call('signIn', true);
  await jobs.untilList('ready');
  // The list counts as ready although 'old' could not be shown; `partial` tells this apart from a
  // list that is really empty.
  expect(jobs.snapshot()).toMatchObject({ partial: true, tasks: [] });

  const id = await submit('vault-preview', { file: 'new', upTo: 1 });
  await jobs.wait(id);
  await jobs.call('writesEnded');
  // There was no further sign-in or restart, yet 'old' must be listed again beside 'new'.
  expect(await standing([old, id])).toEqual([
    ['old', 'completed', undefined, '1'],
    ['new', 'completed', undefined, '1'],
  ]);
});
