/*
 * Drives the real task center over a list in memory, with a clock that moves only when a test
 * moves it. The center helper registers one upload executor whose runs stay open until a test ends
 * them, and records its clean-ups. Tests submit jobs, act on them as the user or the run would,
 * let pending work go on with pass, and compare the views with what the store holds. A restart is
 * played by building a second center from the first one's records, a card that was taken out by
 * detach and attach.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { taskHandlers } from '../handlers/tasks';
import { memoryTasks } from './memory-tasks';
import { executorOf, type TaskCheckResult, type TaskContext, type TaskOutcome } from './task-executor';
import type { TaskRecord } from './task-record';

beforeEach(() => {
  // Replaces Date along with the timers, so time limits can be met to the millisecond.
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
});
afterEach(() => void vi.useRealTimers());

/**
 * Even with 0 it lets promises that are ready go on, so a test calls it after each action whose
 * effects come later.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

/** A task center whose uploads run until they are told how to end. */
async function center(stored: readonly TaskRecord[] = []) {
  // One entry for each start, in order. A job that is resumed has several.
  const runs: { context: TaskContext; end(outcome: TaskOutcome | Error): void }[] = [];
  const cleanUps: unknown[] = [];
  const check = vi.fn<() => Promise<TaskCheckResult>>();
  const executor = executorOf<unknown, unknown>('cloud-upload', {
    run: (context) =>
      new Promise((settle, fail) => {
        runs.push({
          context,
          // An Error plays a run that throws, anything else one that returns an outcome.
          end: (outcome) => (outcome instanceof Error ? fail(outcome) : settle(outcome)),
        });
      }),
    checkResult: check,
    // Both clean-up functions write to one list, so that the order between them can be compared
    // too.
    discard: async ({ id, checkpoint }) => void cleanUps.push(['discard', id, checkpoint]),
    onLoaded: async ({ id, checkpoint }) => void cleanUps.push(['loaded', id, checkpoint]),
  });
  // Ids go on from the length of the stored list: a fresh center begins with job-1, one with a
  // single stored job with job-2.
  const tasks = await memoryTasks([executor], stored);
  const { service, store } = tasks;
  // The latest run counts. A job that hasn't started has none, and asking for its context throws.
  const lastRun = (id: string) => runs.findLast(({ context }) => context.id === id)!;
  const submit = async (intent: unknown = {}) => {
    const id = await service.submit({ kind: 'cloud-upload', name: 'file', intent });
    // It runs once its start is stored.
    await pass();
    return id;
  };
  return {
    ...tasks,
    check,
    cleanUps,
    submit,
    // All are handed in before the first is awaited, as by a user who picks many files at once.
    submitMany: (count: number) => Promise.all(Array.from({ length: count }, () => submit())),
    started: () => runs.map(({ context }) => context.id),
    context: (id: string) => lastRun(id).context,
    // The pass afterwards lets the center take in the outcome before the test looks.
    end: (id: string, outcome: TaskOutcome | Error) => {
      lastRun(id).end(outcome);
      return pass();
    },
    status: (id: string) => service.view(id)?.status,
    // What the store was last given, which may lag behind what status reports.
    stored: () => store.records.map(({ status }) => status),
    /** The next write stands still until it is let through, or made to fail. */
    holdNextWrite: () => {
      // Kept so that the held write can put it back and finish with it.
      const { save } = store;
      let release = (_fails: boolean) => {};
      const released = new Promise<boolean>((resolve) => {
        release = resolve;
      });
      // Works because the scope opens this very object, so the replaced function is the one that
      // gets called.
      store.save = async (records) => {
        // Put back before waiting, so only a single write is held and later calls reach the real
        // one.
        store.save = save;
        if (await released) throw new Error('disk full');
        await save(records);
      };
      return (how: 'succeeds' | 'fails') => {
        release(how === 'fails');
        return pass();
      };
    },
  };
}

describe('submitting', () => {
  it('starts five jobs in their order, and the sixth when one has ended', async () => {
    const jobs = await center();
    await jobs.submitMany(6);
    // Five places exist, and the sixth job stays queued.
    expect(jobs.started()).toEqual(['job-1', 'job-2', 'job-3', 'job-4', 'job-5']);
    expect(jobs.service.view('job-6')).toMatchObject({
      status: 'queued',
      stage: 'queued',
      done: 0,
      total: 0,
    });
    // Pending counts the queued job as well as the five that run.
    expect([jobs.service.pendingCount(), jobs.service.hasActive()]).toEqual([6, true]);
    // Any place that comes free will do, not just the first one.
    await jobs.end('job-3', { kind: 'completed' });
    expect(jobs.service.view('job-6')).toMatchObject({ status: 'running', stage: 'encrypting' });
  });

  it('neither shows nor starts a job before it is on disk, and leaves no trace of one that is refused', async () => {
    const jobs = await center();
    await jobs.submit();
    // Nothing of job-1 may still be on its way to the store, or that write would be held instead
    // of the one for job-2.
    await pass();
    const write = jobs.holdNextWrite();
    const refused = jobs.submit();
    await jobs.end('job-1', { kind: 'completed' });
    // While its write is held, job-2 can't be acted on and isn't counted as pending, yet intentsOf
    // already lists it.
    expect(await jobs.service.control('job-2', 'cancel')).toBe(false);
    expect(jobs.service.pendingCount()).toBe(0);
    expect(jobs.service.intentsOf('cloud-upload').map(({ id }) => id)).toEqual(['job-1', 'job-2']);
    await write('fails');
    // The failed write costs only the new job: the end of job-1, reported meanwhile, still gets
    // stored.
    expect([await refused, jobs.started(), jobs.stored()]).toEqual([null, ['job-1'], ['completed']]);
    expect(JSON.stringify(jobs.snapshots)).not.toContain('job-2');
  });

  it('refuses without an executor, without a list, and when the list changes meanwhile', async () => {
    const jobs = await center();
    // The helper registers only uploads, so this kind has no executor.
    expect(await jobs.service.submit({ kind: 'space-grow', name: '', intent: {} })).toBe(null);
    // Not awaited, so that detach comes while the submission is still under way.
    const overtaken = jobs.submit();
    jobs.service.detach();
    expect([await overtaken, await jobs.submit(), jobs.started()]).toEqual([null, null, []]);
  });

  it('waits for a list that is still being read, unless another takes its place', async () => {
    const jobs = await center();
    await jobs.submit();
    await jobs.end('job-1', { kind: 'completed' });
    // Also not awaited: the list is still being read when the next submission arrives.
    void jobs.service.attach({ ...jobs.scope, accountId: 'somebody else' });
    const overtaken = jobs.submit();
    void jobs.service.attach(jobs.scope);
    // The first submission waited for a list that was then replaced, so it gets null and uses up
    // no id. The second gets job-2.
    expect(await Promise.all([overtaken, jobs.submit()])).toEqual([null, 'job-2']);
    await pass();
    expect(jobs.stored()).toEqual(['completed', 'running']);
  });

  it('reads a partial list again, once for all who submit, and never writes over it', async () => {
    const jobs = await center();
    await jobs.submit();
    await jobs.end('job-1', { kind: 'completed' });
    const load = vi.spyOn(jobs.store, 'load');
    // Two failures: one for attach, one for the first submission, which tries to read the list
    // again.
    load.mockRejectedValueOnce(new Error('card')).mockRejectedValueOnce(new Error('card'));
    await jobs.service.attach(jobs.scope);
    expect(jobs.service.snapshot()).toMatchObject({ kind: 'ready', tasks: [], partial: true });
    // A list that couldn't be read looks empty. Writing it back would wipe out the completed job,
    // so the submission is refused instead.
    expect([await jobs.submit(), jobs.stored()]).toEqual([null, ['completed']]);
    expect(await jobs.submitMany(2)).toEqual(['job-2', 'job-3']);
    await pass();
    // Three loads in all: attach, the refused submission, and one shared by the last two.
    expect([load.mock.calls.length, jobs.stored()]).toEqual([3, ['completed', 'running', 'running']]);
  });
});

describe('a run', () => {
  // The columns are outcome, status, reason and checkpoint. A finished job drops its checkpoint of
  // 7; the others keep it for the next run or check.
  it.each<[TaskOutcome | Error, string, string | undefined, unknown]>([
    [{ kind: 'completed' }, 'completed', undefined, null],
    [{ kind: 'ended' }, 'ended', undefined, null],
    [{ kind: 'paused' }, 'paused', undefined, 7],
    [
      { kind: 'paused', reason: 'tasks.reason.paused-uploading' },
      'paused',
      'tasks.reason.paused-uploading',
      7,
    ],
    [{ kind: 'needs-action' }, 'needs-action', 'tasks.reason.failed', 7],
    [new Error('thrown'), 'needs-action', 'tasks.reason.failed', 7],
    [{ kind: 'unknown' }, 'unknown', 'tasks.reason.waiting-network', 7],
  ])('that ends with %o leaves its job %s', async (outcome, status, reason, checkpoint) => {
    const jobs = await center();
    await jobs.submit();
    const stopped = jobs.service.wait('job-1');
    await jobs.context('job-1').saveCheckpoint(7);
    // Gives the record a reason of its own, which shows what each outcome does to it: "paused"
    // clears it, "needs-action" replaces it, and "unknown" without a reason keeps it.
    jobs.context('job-1').waiting('network');
    await jobs.end('job-1', outcome);
    // Too late: the run has returned.
    await jobs.context('job-1').saveCheckpoint(8);
    const [record] = jobs.store.records;
    expect([(await stopped)?.status, record?.reason, record?.checkpoint]).toEqual([
      status,
      reason,
      checkpoint,
    ]);
    // The rows with a null checkpoint are the finished ones, and only those carry an end time.
    expect(record?.endedAt !== undefined).toBe(checkpoint === null);
  });

  it('begins once its start is on disk, after one more try if need be', async () => {
    const jobs = await center();
    await jobs.submit();
    await jobs.end('job-1', { kind: 'paused' });
    const write = jobs.holdNextWrite();
    await jobs.service.control('job-1', 'resume');
    await pass();
    // The job already counts as running, but the only start is the first one, since the store
    // still says "paused".
    expect([jobs.status('job-1'), jobs.started().length, jobs.stored()]).toEqual(['running', 1, ['paused']]);
    // The held write goes on with the function it kept, so the failure hits the next call made
    // through the store.
    const save = vi.spyOn(jobs.store, 'save').mockRejectedValueOnce(new Error('card'));
    await write('succeeds');
    expect([jobs.started().length, jobs.stored()]).toEqual([2, ['running']]);

    await jobs.end('job-1', { kind: 'paused' });
    // From now on every write fails, so the job gives up and asks the user instead of running a
    // third time.
    save.mockRejectedValue(new Error('disk full'));
    await jobs.service.control('job-1', 'resume');
    await pass();
    expect([jobs.status('job-1'), jobs.started().length]).toEqual(['needs-action', 2]);
  });

  it('waits for no write where it leaves nothing behind', async () => {
    // This executor has run alone, without a check or clean-up that would need its start on disk.
    const { service, store } = await memoryTasks([
      executorOf('vault-preview', { run: async () => ({ kind: 'completed' }) }),
    ]);
    // The submission is stored, the write after it hangs for good, and the job completes all the
    // same.
    const save = vi
      .spyOn(store, 'save')
      .mockResolvedValueOnce()
      .mockReturnValue(new Promise(() => {}));
    const id = await service.submit({ kind: 'vault-preview', name: 'a.pdf', intent: {} });
    await pass();
    expect([service.view(id!)?.status, save.mock.calls.length]).toEqual(['completed', 2]);
  });

  it('gets copies, and after a pause exactly what it saved', async () => {
    const jobs = await center();
    const intent = { parts: [1], none: undefined };
    await jobs.submit(intent);
    // One change by the caller, one by the run itself; neither may reach the intent that the next
    // run gets.
    intent.parts.push(2);
    (jobs.context('job-1').intent as typeof intent).parts.push(3);
    const checkpoint = { done: 1 };
    await jobs.context('job-1').saveCheckpoint(checkpoint);
    // Changed after saving, so the stored copy must still say 1.
    checkpoint.done = 2;
    await jobs.service.control('job-1', 'pause');
    // A waiting mark must not hide that the job has been asked to pause.
    jobs.context('job-1').waiting('network');
    expect([jobs.status('job-1'), jobs.context('job-1').control()]).toEqual(['pausing', 'pause']);
    await jobs.end('job-1', { kind: 'paused' });
    await jobs.service.control('job-1', 'resume');
    await pass();
    const again = jobs.context('job-1');
    // The undefined field is gone, as JSON drops it, and the new run doesn't inherit the old
    // request to pause.
    expect([again.intent, again.checkpoint, again.control()]).toStrictEqual([
      { parts: [1] },
      { done: 1 },
      null,
    ]);
  });

  it('has its progress published at a pace and never written; other jobs keep their views', async () => {
    const jobs = await center();
    await jobs.submitMany(2);
    await pass();
    // Set after the starts are stored, so any call it counts would come from the progress below.
    const save = vi.spyOn(jobs.store, 'save');
    const untouched = jobs.service.view('job-2');
    jobs.snapshots.length = 0;
    const { progress } = jobs.context('job-1');
    for (let done = 1; done < 50; done++) progress('encrypting', done, 50);
    progress('verifying', 1, 2);
    // An upload has no such stage, so this report changes nothing.
    progress('space-growing', 1, 1);
    await pass(1000);
    const last = jobs.snapshots.at(-1);
    const [moved, other] = last?.kind === 'ready' ? last.tasks : [];
    // Fifty-one reports came out as two snapshots and no write.
    expect([jobs.snapshots.length, save.mock.calls.length]).toEqual([2, 0]);
    // Moving on to "verifying" fills up the first step from 49 to 50. The second has a total of 0,
    // so it stays as it is.
    expect(moved).toMatchObject({
      stage: 'verifying',
      done: 1,
      steps: [{ done: 50 }, { done: 0, total: 0 }, { done: 1, total: 2 }],
    });
    // The very same object, not an equal one: only a changed job gets a new view.
    expect(other).toBe(untouched);
    expect([other, other?.steps, other?.steps[0], other?.actions].every(Object.isFrozen)).toBe(true);
  });

  it('has the card to itself, also after another’s failure', async () => {
    const jobs = await center();
    await jobs.submitMany(2);
    const failing = jobs
      .context('job-1')
      .card(() => new Promise((_done, fail) => setTimeout(fail, 10, 'no')));
    const begun = Date.now();
    // Collected before time moves, so the rejection has a handler when it comes. The second work
    // begins at 10 ms, after the first has failed, and not at 0.
    const results = Promise.allSettled([failing, jobs.context('job-2').card(async () => Date.now() - begun)]);
    await pass(10);
    expect(await results).toMatchObject([{ reason: 'no' }, { value: 10 }]);
  });
});

describe('the user’s actions', () => {
  it.each([
    ['paused', 'cancel', 'cancelled'],
    ['needs-action', 'end', 'ended'],
  ] as const)('clean up after a job that is %s, with its last checkpoint', async (kind, action, status) => {
    const jobs = await center();
    await jobs.submit();
    await jobs.context('job-1').saveCheckpoint('half');
    await jobs.end('job-1', { kind });
    expect(await jobs.service.control('job-1', action)).toBe(true);
    await pass();
    // The discard still gets "half" although the finished record below has a null checkpoint.
    expect(jobs.cleanUps).toEqual([['discard', 'job-1', 'half']]);
    expect(jobs.store.records).toMatchObject([{ status, checkpoint: null }]);
  });

  it('clean up after a restart what a kill has cut short, once', async () => {
    const before = await center();
    await before.submit();
    await before.context('job-1').saveCheckpoint('half');
    // The clean-up waits for the run from before the card was taken out, which never returns.
    await before.service.attach(before.scope);
    before.check.mockResolvedValue('not-done');
    // The interrupted job came back "unknown", which offers only a check; "not-done" then turns it
    // into "needs-action", which can be ended.
    await before.service.control('job-1', 'check-result');
    await before.service.control('job-1', 'end');
    await pass();
    expect([before.cleanUps, before.stored()]).toEqual([[], ['ended']]);

    const after = await center(before.store.records);
    await pass();
    // The stored record remembered that the clean-up was due. Only a discard runs, as a finished
    // job isn't reported as loaded.
    expect([after.cleanUps, after.stored()]).toEqual([[['discard', 'job-1', 'half']], ['ended']]);
    // Once it has settled the reminder is stored as gone, so another restart cleans up nothing.
    expect((await center(after.store.records)).cleanUps).toEqual([]);
  });

  it.each<[TaskCheckResult | Error, string, string?]>([
    ['completed', 'completed'],
    ['not-done', 'needs-action', 'tasks.reason.not-done'],
    ['unknown', 'unknown'],
    [new Error('offline'), 'unknown'],
  ])('take a check that says %s for %s', async (answer, status, reason) => {
    const jobs = await center();
    await jobs.submit();
    await jobs.end('job-1', { kind: 'unknown' });
    jobs.check.mockImplementation(() =>
      answer instanceof Error ? Promise.reject(answer) : Promise.resolve(answer),
    );
    // Two clicks in a row. The second is accepted only if the first check left the job "unknown",
    // which a check that throws does too.
    const [first, second] = [1, 2].map(() => jobs.service.control('job-1', 'check-result'));
    await pass();
    expect([await first, await second, jobs.stored()]).toEqual([true, status === 'unknown', [status]]);
    expect(jobs.service.view('job-1')?.reason).toBe(reason);
  });

  it('are refused when the page asks for what the job doesn’t offer', async () => {
    const jobs = await center();
    await jobs.submit();
    // Goes through the handler because its parameters come from the page and can have any shape.
    const control = (params: unknown) => taskHandlers(jobs.service)['tasks.control'](params, {} as never);
    // Nothing at all, an action that doesn't exist, one that a running job doesn't offer, and one
    // without an id.
    const refused = [
      undefined,
      { id: 'job-1', action: 'delete' },
      { id: 'job-1', action: 'end' },
      { action: 'pause' },
    ];
    for (const params of refused) expect(await control(params)).toEqual({ ok: false });
    expect(await control({ id: 'job-1', action: 'cancel' })).toEqual({ ok: true });
    expect(jobs.context('job-1').control()).toBe('cancel');
  });

  it('never start a job whose kind has lost its executor', async () => {
    const before = await center();
    await before.submit();
    await before.end('job-1', { kind: 'paused' });
    const foreign = { ...before.store.records[0]!, id: 'foreign', accountId: 'somebody else' };
    // No executors, and a record of another account, which the snapshot below must leave out.
    const { service } = await memoryTasks([], [...before.store.records, foreign]);
    await service.control('job-1', 'resume');
    expect(service.snapshot()).toMatchObject({
      tasks: [{ id: 'job-1', status: 'needs-action', reason: 'tasks.not-integrated' }],
    });
  });
});

it('ends a job of a kind that only another version knows, and leaves the cleaning up to that', async () => {
  const before = await center();
  await before.submit();
  await before.context('job-1').saveCheckpoint('half');
  await before.end('job-1', { kind: 'unknown' });
  // Without an executor nobody can check the job, so "unknown" offers "end" here.
  const without = await memoryTasks([], before.store.records);
  expect(await without.service.control('job-1', 'end')).toBe(true);
  await pass();
  // A second start without the executor must carry the pending clean-up along instead of dropping
  // it.
  const again = await memoryTasks([], without.store.records);
  await pass();

  const after = await center(again.store.records);
  await pass();
  // The checkpoint has lived through both starts and reaches the first executor that knows the
  // kind.
  expect([after.cleanUps, after.status('job-1')]).toEqual([[['discard', 'job-1', 'half']], 'ended']);
});

describe('when the card is taken out', () => {
  it('withdraws the list, asks runs to stop, and drops what they report', async () => {
    const jobs = await center();
    await jobs.submitMany(2);
    await jobs.service.control('job-2', 'cancel');
    const waited = jobs.service.wait('job-1');
    jobs.service.detach();
    const version = jobs.snapshots.length;
    const context = jobs.context('job-1');
    // The run that was already cancelled keeps hearing "cancel"; the other is asked to pause, and
    // whoever waited for it gets null.
    expect([context.control(), jobs.context('job-2').control(), await waited]).toEqual([
      'pause',
      'cancel',
      null,
    ]);
    context.progress('uploading', 1, 2);
    // Progress is dropped without a sound, but a checkpoint rejects, since the run would otherwise
    // take it for stored.
    await expect(context.saveCheckpoint(1)).rejects.toThrow('task scope closed');
    await jobs.end('job-1', { kind: 'completed' });
    // The version equals the number of snapshots counted right after the detach, so nothing was
    // published since.
    expect(jobs.service.snapshot()).toEqual({ kind: 'restricted', version });
    // The late "completed" isn't stored. The next reading finds both jobs as they stood when the
    // card went.
    expect(jobs.stored()).toEqual(['running', 'cancelling']);
  });

  it('and put back under an old run, decides at once, but cleans up and runs again only after it', async () => {
    const jobs = await center();
    await jobs.submitMany(2);
    await jobs.context('job-1').saveCheckpoint('half');
    // Attaches again while both old runs are still open.
    await jobs.service.attach(jobs.scope);
    jobs.check.mockResolvedValue('not-done');
    for (const id of ['job-1', 'job-2']) await jobs.service.control(id, 'check-result');
    await jobs.service.control('job-1', 'end');
    await jobs.service.control('job-2', 'resume');
    // Resumed and paused again before it could start, which must not leave a start behind.
    await jobs.service.control('job-2', 'pause');
    expect([jobs.status('job-1'), jobs.status('job-2')]).toEqual(['ended', 'paused']);
    await jobs.service.control('job-2', 'resume');
    await pass();
    // Still only the two old runs, and the old context of job-1 goes on hearing "pause".
    expect([jobs.cleanUps, jobs.started().length, jobs.context('job-1').control()]).toEqual([[], 2, 'pause']);

    await jobs.end('job-1', { kind: 'paused' });
    // Comes from the old run, so it only clears the way; job-2 is not completed by it.
    await jobs.end('job-2', { kind: 'completed' });
    // For each job onLoaded comes first, then what the user decided meanwhile: the discard of
    // job-1 or the new run of job-2.
    expect(jobs.cleanUps).toEqual([
      ['loaded', 'job-1', 'half'],
      ['discard', 'job-1', 'half'],
      ['loaded', 'job-2', null],
    ]);
    expect([jobs.started().length, jobs.stored()]).toEqual([3, ['ended', 'running']]);
  });

  it('says of what it cut short that the card was away, and after a restart that the client had ended', async () => {
    const jobs = await center();
    await jobs.submitMany(2);
    // The list as stored while both ran. A save replaces the list, so this one stays as it is and
    // can play a client that was killed at that point.
    const { records } = jobs.store;
    await jobs.end('job-2', { kind: 'completed' });
    jobs.service.detach();
    await jobs.service.attach(jobs.scope);
    const reasons = ({ service }: typeof jobs) => [1, 2].map((n) => service.view(`job-${n}`)?.reason);
    // Job-2 had completed before the card went and needs no reason.
    expect(reasons(jobs)).toEqual(['tasks.reason.card-away', undefined]);
    expect(reasons(await center(records))).toEqual(Array(2).fill('tasks.reason.interrupted'));
  });

  it('reads the list only after its last write, and keeps only the latest attachment', async () => {
    const jobs = await center();
    await jobs.submit();
    await pass();
    const write = jobs.holdNextWrite();
    await jobs.end('job-1', { kind: 'completed' });
    // Must never be called, as the next line overtakes this attachment before the pending write is
    // through.
    const abandoned = vi.fn();
    void jobs.service.attach({ accountId: 'somebody else', open: abandoned });
    void jobs.service.attach(jobs.scope);
    await pass(2900);
    // Reading now would bring back job-1 as running, since its end isn't stored yet.
    expect(jobs.service.snapshot().kind).toBe('loading');
    await write('succeeds');
    expect([jobs.status('job-1'), abandoned.mock.calls]).toEqual(['completed', []]);
  });
});

describe('quitting', () => {
  it('pauses the runs, keeps a cancel, and starts nothing in the places that come free', async () => {
    const jobs = await center();
    await jobs.submitMany(6);
    await jobs.service.control('job-2', 'cancel');
    const suspended = vi.fn();
    void jobs.service.suspend(3000).then(suspended);
    // Only five contexts, because job-6 has never started.
    expect(jobs.started().map((id) => jobs.context(id).control())).toEqual([
      'pause',
      'cancel',
      'pause',
      'pause',
      'pause',
    ]);
    // Two places come free, but job-6 must stay queued, as the last line shows.
    await jobs.end('job-1', { kind: 'paused' });
    await jobs.end('job-2', { kind: 'cancelled' });
    await pass(2999);
    // Three runs haven't returned, so the full limit is waited out.
    expect(suspended).not.toHaveBeenCalled();
    await pass(1);
    expect(suspended).toHaveBeenCalled();
    // Those three are stored as "pausing", which the next start treats as interrupted work.
    expect(jobs.stored()).toEqual(['paused', 'cancelled', 'pausing', 'pausing', 'pausing', 'queued']);
  });

  it('waits for a write, but not for ever', async () => {
    const jobs = await center();
    await jobs.submit();
    await pass();
    // The returned function is dropped, so this write never ends.
    jobs.holdNextWrite();
    await jobs.end('job-1', { kind: 'completed' });
    // No job is pending any more, so only isWriting tells that quitting now would lose something.
    expect([jobs.service.pendingCount(), jobs.service.isWriting()]).toEqual([0, true]);
    const suspended = vi.fn();
    void jobs.service.suspend(3000).then(suspended);
    await pass(2999);
    expect(suspended).not.toHaveBeenCalled();
    // The limit also holds for a write that hangs, or the client could never quit.
    await pass(1);
    expect(suspended).toHaveBeenCalled();
  });
});
