import { ScriptedDesktop, type ScriptedOptions } from '@corvel/desktop/scripted';
import { lookup } from '@corvel/i18n';
import { WindowManager } from '@corvel/shell-contract';
import { createWindowFactory } from '@corvel/shell-host';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { CloseDelay } from '#shared/space';
import { openMainWindow, watchApplication } from './main-window';
import { QuitGuard } from './quit-guard';

// Each client listens for the end of this process.
process.setMaxListeners(30);

/** A running client with its window, a mounted space and jobs. */
function runningClient({
  jobs = 0,
  drive = null as string | null,
  ...options
}: Stake & ScriptedOptions = {}) {
  const desktop = new ScriptedDesktop(options);
  const doings: string[] = [];
  const stake = { jobs, drive, isSaving: false, delay: null as CloseDelay | null };
  // Does nothing until the guard calls `suspendJobs`, which puts the real one here. A test that
  // calls it before the teardown has begun leaves that teardown hanging.
  let finishSuspending = () => {};
  // Not null while a slow closing is under way; both `close` and `isClosingSpace` go by it.
  let closing: Promise<void> | null = null;
  const guard = new QuitGuard({
    dialogs: desktop.dialogs,
    space: {
      drive: () => stake.drive,
      close: async () => {
        await closing;
        // Returns without an error and leaves the drive set, so the guard can tell only from
        // `drive()` that the closing had no effect.
        if (stake.delay === 'disk-full') return;
        doings.push('space closed');
        stake.drive = null;
      },
    },
    keepSpaceClosed: () => undefined,
    isClosingSpace: () => closing !== null,
    closeDelay: () => stake.delay,
    pendingJobs: () => stake.jobs,
    isSavingJobs: () => stake.isSaving,
    suspendJobs: () =>
      new Promise((done) => {
        finishSuspending = () => {
          doings.push('jobs suspended');
          stake.jobs = 0;
          done();
        };
      }),
    app: desktop.app,
  });
  const windows = new WindowManager(
    createWindowFactory({ windows: desktop.windows, mainScriptDir: desktop.app.mainScriptDir }),
  );
  // Registered before the window opens, so that the end of the last window already leads to a
  // quit.
  watchApplication(desktop.app, windows, guard);
  openMainWindow(windows, guard);
  // A timeout of 0 runs after all pending promise callbacks, which lets the guard's chain of
  // awaits go as far as it can. Under fake timers it resolves only when the clock is advanced.
  const settled = () => new Promise((done) => setTimeout(done));
  return {
    desktop,
    guard,
    doings,
    stake,
    userCloses: () => desktop.live[0]?.close(),
    /** Gives what ends the closing. */
    closeSlowly: () => {
      // The promise's executor runs at once, so `finish` is already the real function when it is
      // returned.
      let finish = () => {};
      closing = new Promise((done) => {
        finish = () => {
          closing = null;
          done();
        };
      });
      return finish;
    },
    answer: (button: number) => {
      desktop.answer(button);
      return settled();
    },
    finishSuspending: () => {
      finishSuspending();
      return settled();
    },
  };
}

interface Stake {
  jobs?: number;
  drive?: string | null;
}

/**
 * Positions in the box's `buttons`. The guard takes only 1 for a yes; 0 is also its
 * `cancelButton`.
 */
const CANCEL = 0;
const QUIT = 1;

it('asks once before two jobs and an open space are left, and tears down in order', async () => {
  const client = runningClient({ jobs: 2, drive: 'M' });
  const { desktop } = client;

  client.userCloses();
  // The second close finds the question still open and shares its answer, so one box is shown, not
  // two.
  client.userCloses();
  expect(desktop.shown).toEqual([
    {
      kind: 'message',
      box: {
        kind: 'warning',
        title: '可能有文件正在使用',
        message: '确定要退出吗？',
        detail: [lookup('quitguard.tasks.detail', { count: 2 }), lookup('quitguard.detail')].join('\n\n'),
        buttons: ['取消', '仍要退出'],
        defaultButton: 0,
        cancelButton: 0,
        until: expect.any(AbortSignal),
      },
    },
  ]);

  await client.answer(CANCEL);
  expect([desktop.live.length, desktop.hasEnded, client.doings]).toEqual([1, false, []]);

  client.userCloses();
  await client.answer(QUIT);
  // The yes closes the window, its end quits the app, and the guard cancels that quit to tear
  // down. The client thus lives on without a window, and answers second starts itself until the
  // jobs are suspended.
  expect([desktop.live.length, desktop.hasEnded, desktop.holdsSecondStarts]).toEqual([0, false, true]);
  await client.finishSuspending();
  expect(client.doings).toEqual(['jobs suspended', 'space closed']);
  // Two boxes in all: the one that was cancelled and the one that was agreed to. The quits that
  // follow the yes add none.
  expect([desktop.hasEnded, desktop.shown.length]).toEqual([true, 2]);
});

// An open drive decides the title even beside jobs, as the test above shows; jobs have a title of
// their own only when no drive is open.
it.each<[string, Stake, string | null]>([
  ['jobs alone', { jobs: 1 }, '还有任务尚未结束'],
  ['an open space alone', { drive: 'M' }, '可能有文件正在使用'],
  ['nothing', {}, null],
])('asks by what is at stake: %s', (_case, stake, title) => {
  const { desktop, userCloses } = runningClient(stake);
  userCloses();
  expect(desktop.shown.map((dialog) => dialog.kind === 'message' && dialog.box.title)).toEqual(
    title === null ? [] : [title],
  );
  // With nothing at stake the window closes at once, and the quit that follows goes through
  // without a teardown.
  expect(desktop.hasEnded).toBe(title === null);
});

it('closes the space without asking once its window has gone with the screen', async () => {
  const client = runningClient({ drive: 'M' });
  // The window reports its end without having asked the guard. `onAllWindowsClosed` then stops all
  // asking before it quits, so the open drive leads straight to the teardown.
  client.desktop.live[0]?.raise('closed');
  await client.finishSuspending();
  expect(client.doings).toEqual(['jobs suspended', 'space closed']);
  expect([client.desktop.hasEnded, client.desktop.shown]).toEqual([true, []]);
});

it('asks for a quit from elsewhere too, and then keeps its window until the teardown is done', async () => {
  const client = runningClient({ jobs: 1 });
  // Here the question comes from `onBeforeQuit`, not from the window's close guard, so a yes
  // repeats the quit and leaves the window where it is.
  client.desktop.app.quit();
  await client.answer(QUIT);
  // Closing the window now must not end the process under the running teardown.
  client.userCloses();
  // The close is allowed, since the quit is confirmed, and the end of the last window quits once
  // more. `onBeforeQuit` cancels that quit while the teardown runs.
  expect(client.desktop.hasEnded).toBe(false);
  await client.finishSuspending();
  expect(client.desktop.hasEnded).toBe(true);
});

it('lets --graceful-quit win over the question on the screen, which goes', async () => {
  const client = runningClient({ jobs: 1, drive: 'M' });
  client.userCloses();
  // Joins the question that the window has raised instead of showing a second one.
  const answer = client.guard.allowsQuit();
  client.desktop.startAgain(['--graceful-quit']);
  // `confirm` aborts the box, which counts as a no for whoever waited on it. The quit itself goes
  // on, because it no longer depends on that answer.
  expect(await answer).toBe(false);
  await client.finishSuspending();
  expect([client.doings, client.desktop.hasEnded]).toEqual([['jobs suspended', 'space closed'], true]);
  expect(client.desktop.shown).toHaveLength(1);
});

it('quits although the space cannot be closed, after a while', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const error = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const desktop = new ScriptedDesktop();
  const guard = new QuitGuard({
    dialogs: desktop.dialogs,
    space: { drive: () => 'M', close: () => Promise.reject(new Error('busy')) },
    keepSpaceClosed: () => undefined,
    isClosingSpace: () => false,
    closeDelay: () => 'unverified',
    pendingJobs: () => 0,
    isSavingJobs: () => false,
    // A failure to suspend the jobs must not stop the teardown either.
    suspendJobs: () => Promise.reject(new Error('no store')),
    app: desktop.app,
  });
  desktop.app.onBeforeQuit((event) => guard.onBeforeQuit(event));
  // Confirmed without a user, so at the end nobody is told that the drive is still open.
  guard.confirm();
  desktop.app.quit();
  // The guard looks every 100 ms for up to 10 000 ms: after 9000 it still waits, after 11 000 it
  // has given up and quit.
  await vi.advanceTimersByTimeAsync(9000);
  expect(desktop.hasEnded).toBe(false);
  await vi.advanceTimersByTimeAsync(2000);
  expect(desktop.hasEnded).toBe(true);
  expect(error).toHaveBeenCalledWith(expect.stringContaining('[workspace] 退出前卸载失败 · Error'));
  error.mockRestore();
});

const textsOf = (desktop: ScriptedDesktop) =>
  desktop.shown.map((dialog) => (dialog.kind === 'message' ? dialog.box.detail : ''));

it('waits for a long closing, and tells whoever quits or starts the client again', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const client = runningClient({ drive: 'M' });
  const { desktop } = client;
  const finishClosing = client.closeSlowly();
  client.guard.confirm();
  client.userCloses();
  // Not awaited: its timeout is a fake one and would not fire before the clock is advanced below.
  client.finishSuspending();
  await vi.advanceTimersByTimeAsync(5000);
  expect(textsOf(desktop)).toEqual([lookup('quitguard.closing.exit')]);
  desktop.startAgain([]);
  // Sixty times the limit of 10 s for a driver that refuses. That limit doesn't count here,
  // because the teardown is still awaiting the close itself.
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  // The first text is the notice about the exit. The new start adds one of its own instead of
  // opening a window.
  expect(textsOf(desktop).slice(1)).toEqual([lookup('quitguard.closing.restart')]);
  expect(desktop.hasEnded).toBe(false);
  finishClosing();
  await vi.advanceTimersByTimeAsync(200);
  expect([client.doings, desktop.hasEnded]).toEqual([['jobs suspended', 'space closed'], true]);
});

it.each(['reads it', 'has made room', 'is at the terminal'])(
  'ends with the drive open for lack of room once its user %s',
  async (what) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const client = runningClient({ drive: 'M' });
    const { desktop, stake, guard } = client;
    stake.delay = 'disk-full';
    // `confirm` leaves the quit unattended: no question and no message, just the full 10 s of
    // trying. Otherwise the yes is scripted before the question comes, and makes the quit an
    // attended one.
    if (what === 'is at the terminal') guard.confirm();
    else desktop.answer(QUIT);
    client.userCloses();
    await vi.advanceTimersByTimeAsync(0);
    client.finishSuspending();
    // Past the limit of 10 s, so the unattended client has ended by now. The attended one skipped
    // that wait and is held only by the message on the screen.
    await vi.advanceTimersByTimeAsync(11_000);
    if (what !== 'is at the terminal') {
      expect([desktop.hasEnded, textsOf(desktop).at(-1)]).toEqual([
        false,
        lookup('quitguard.unclosed.disk-full'),
      ]);
      if (what === 'reads it') desktop.answer(CANCEL);
      else stake.drive = null;
      await vi.advanceTimersByTimeAsync(200);
    }
    expect(desktop.hasEnded).toBe(true);
  },
);

it('waits for the last write of a job that has just ended, without a question', async () => {
  const client = runningClient();
  // No job is pending and no drive open, so nothing is asked, yet the quit must still go through
  // the teardown.
  client.stake.isSaving = true;
  client.userCloses();
  await vi.waitFor(() => expect(client.desktop.live).toEqual([]));
  expect(client.desktop.hasEnded).toBe(false);
  await client.finishSuspending();
  // 'space closed' is missing because no drive was open, and the guard then doesn't call `close`.
  expect([client.desktop.hasEnded, client.doings]).toEqual([true, ['jobs suspended']]);
});

it('takes a yes to an installer for that launch alone', async () => {
  // With nothing at stake the answer is yes without a box.
  expect(await runningClient().guard.allowsQuit()).toBe(true);
  const client = runningClient({ drive: 'M' });
  const refused = client.guard.allowsQuit();
  await client.answer(CANCEL);
  const allowed = client.guard.allowsQuit();
  await client.answer(QUIT);
  expect([await refused, await allowed]).toEqual([false, true]);
  // The yes above didn't confirm the quit for good: closing the window asks again, and this time a
  // no keeps it open.
  client.userCloses();
  await client.answer(CANCEL);
  expect([client.desktop.live.length, client.doings]).toEqual([1, []]);
});

it('opens a window for a second start only when none is live', () => {
  const desktop = new ScriptedDesktop();
  const windows = new WindowManager(
    createWindowFactory({ windows: desktop.windows, mainScriptDir: desktop.app.mainScriptDir }),
  );
  // An empty guard will do, since a second start without the quit flag never touches it.
  watchApplication(desktop.app, windows, {} as QuitGuard);
  desktop.startAgain([]);
  expect(desktop.live).toHaveLength(1);
  desktop.startAgain([]);
  expect(desktop.live).toHaveLength(1);
});
