// @vitest-environment jsdom
import { lookup } from '@corvel/i18n';
import { act, cleanup, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, describe, expect, it } from 'vitest';
import type { SpaceCapacityInfo } from '#shared/space';
import type { TaskView } from '#shared/tasks';
import { takeSettingsItem } from '../kit';
import { OverviewPage } from '../overview';
import { CALM_DAY, openDrive } from '../overview/sample-answers';
import { showScreen } from '../runtime/show-screen';
import { sampleTask, snapshotOf } from '../tasks/sample-tasks';
import { SAMPLE_CAPACITY } from './sample-capacity';
import { SpaceCapacitySettings } from './space-capacity-settings';
import { SpacePage } from './space-page';

afterEach(cleanup);

const text = (testId: string) => screen.queryByTestId(testId)?.textContent ?? null;
const openButton = () => screen.queryByRole('button', { name: lookup('space.action.open') });
/**
 * Jobs made here have the id `grow`, the one the tests below put in `taskId` to have it followed.
 */
const growth = (fields: Partial<TaskView>) => sampleTask('grow', 'space-grow', fields);

// Readings alternate between the home page at even places and the drive page at odd ones. 95 is
// urgent and 94 still holds that; 92 drops to attention and 89 holds it; 87 ends the warning. The
// last 89 then tells nothing, though the same figure did before, because no warning is left to
// hold.
it('lets a warning end later than it began, across both pages and a closed drive', async () => {
  const told = [];
  for (const [at, used] of [101, 95, 94, 92, 89, 87, 89].entries()) {
    const { send } = await showScreen(at % 2 ? <SpacePage /> : <OverviewPage />, {
      'space.status': () => ({ kind: 'not-open' }),
    });
    // The page starts with a closed drive and gets the reading as a push, so the level being held
    // has to outlast both the closing and the page.
    await send('host.space.status', openDrive(used));
    const alert = screen.queryByRole('alert');
    // The label of the button to the settings is cut out of the alert's text, leaving the bare
    // message to compare.
    told.push(
      alert &&
        `${alert.dataset.severity} ${alert.textContent.replace(lookup('space.capacity.to-settings'), '')}`,
    );
    // Unmounting here keeps the alert of one reading from being found in the next.
    cleanup();
  }
  expect(told).toEqual([
    `error ${lookup('space.capacity.alert-full')}`,
    `error ${lookup('space.capacity.alert-urgent')}`,
    `error ${lookup('space.capacity.alert-urgent-holding')}`,
    `warning ${lookup('space.capacity.alert-attention')}`,
    `warning ${lookup('space.capacity.alert-attention-holding')}`,
    null,
    null,
  ]);
});

it.each([
  ['home', OverviewPage],
  ['drive', SpacePage],
  ['capacity', SpaceCapacitySettings],
])(
  'draws the %s page again for its own job, not for progress among 5,000',
  async (_, Page) => {
    // Finished jobs of another kind make the list long, so drawing for the whole list would show
    // up in the draw count.
    const old = Array.from({ length: 5000 }, (_, at) =>
      sampleTask(`old${at}`, 'vault-import', { status: 'completed' }),
    );
    // `done` moves the upload and the growth job alike, so the growth job is a changed object
    // while its id, status, stage and reason stay. A page that compared the job by identity, or
    // took in its progress, would be drawn again.
    const list = (done: number, stage = 'space-closing') =>
      snapshotOf([...old, sampleTask('a', 'cloud-upload', { done }), growth({ stage, done })]);
    const { send, draws } = await showScreen(<Page />, {
      ...CALM_DAY,
      'tasks.snapshot': () => list(0),
      'space.capacity': () => SAMPLE_CAPACITY,
    });
    // Counted after mounting, so the draws of the first answers don't matter.
    const before = draws();
    for (const done of [1, 2, 3]) await send('host.tasks.state', list(done));
    expect(draws()).toBe(before);
    // Progress stays at 3 and the stage alone changes, which has to reach the page.
    await send('host.tasks.state', list(3, 'space-growing'));
    expect(text('cap-task')).toContain(lookup('settings.cap.task.growing-desc'));
  },
  30_000,
);

describe('the drive page', () => {
  it('opens the drive once a PIN whose answer was lost turns out verified', async () => {
    // Replaced once the session check is asked for; calling it then settles that check, so the
    // test decides when the answer arrives.
    let answer = () => {};
    // The first opening asks for a PIN and the second doesn't. Verifying rejects, which leaves it
    // open whether the PIN was accepted until the session check tells.
    const { bridge, send } = await showScreen(<SpacePage />, {
      'space.status': () => ({ kind: 'pin-required' }),
      'space.open': () => ({
        needsPin: bridge.sent('space.open').length === 1,
        status: { kind: 'pin-required' },
      }),
      'space.verifyPin': () => Promise.reject(new Error('lost')),
      'space.checkSession': () => new Promise((resolve) => (answer = () => resolve({ verified: true }))),
    });
    await userEvent.click(openButton()!);
    await screen.findByRole('dialog');
    await userEvent.keyboard('12345678{Enter}');
    await userEvent.click(await screen.findByRole('button', { name: /检查/ }));
    // The status comes first, and takes the dialog away.
    await send('host.space.status', { kind: 'not-open' });
    // The dialog has gone by now, yet the late answer must still lead to the second opening.
    await act(async () => answer());
    expect(bridge.sent('space.open')).toHaveLength(2);
    // The lost answer is made up for by asking about the session, not by sending the PIN again.
    expect(bridge.sent('space.verifyPin')).toHaveLength(1);
  });

  it('tells that the file manager failed for as long as this opening lasts', async () => {
    const status = openDrive(1);
    const { send } = await showScreen(<SpacePage />, {
      'space.status': () => status,
      'space.open': () => ({ needsPin: false, status, explorer: 'failed' }),
    });
    await userEvent.click(openButton()!);
    expect((await screen.findByRole('alert')).textContent).toBe(lookup('space.error.explorer'));
    // Leaving the open state drops the failure, so the same open status coming back shows no
    // alert.
    await send('host.space.status', { kind: 'not-open' });
    await send('host.space.status', status);
    expect(screen.queryByRole('alert')).toBeNull();
  });

  it('offers no opening while the drive grows, and leads from a shortage to the settings', async () => {
    // 37 of 40 is 92.5 percent, enough for a shortage alert with its button to the settings.
    const { send, module } = await showScreen(<SpacePage />, {
      'space.status': () => openDrive(37, 40),
    });
    // Too late to stop it: it grows on, and the card must stay.
    for (const status of ['pausing', 'cancelling'] as const) {
      await send('host.tasks.state', snapshotOf([growth({ status, stage: 'space-growing' })]));
      expect([openButton(), text('cap-task')]).toEqual([
        null,
        expect.stringContaining(lookup('settings.cap.task.growing-desc')),
      ]);
    }
    // A paused job isn't among those at work: opening is offered again and the job's alert goes.
    await send('host.tasks.state', snapshotOf([growth({ status: 'paused' })]));
    expect([openButton() !== null, text('cap-task')]).toEqual([true, null]);
    await userEvent.click(screen.getByText(lookup('space.capacity.to-settings')));
    // The press changes the module and also leaves the item for the settings to take.
    expect([module(), takeSettingsItem()]).toEqual(['settings', 'space-capacity']);
  });
});

describe('the capacity settings', () => {
  // Starts without jobs, so the form is drawn unless the facts rule growing out.
  const show = (info: SpaceCapacityInfo = SAMPLE_CAPACITY) =>
    showScreen(<SpaceCapacitySettings />, {
      'space.capacity': () => info,
      'tasks.snapshot': () => snapshotOf([]),
    });

  // The first press only raises a question, with the focus on its cancel button; the request goes
  // out with the second.
  async function confirm() {
    await userEvent.click(screen.getByTestId('cap-grow'));
    expect(document.activeElement?.textContent).toBe(lookup('settings.cap.confirm.cancel'));
    await userEvent.click(screen.getByTestId('cap-confirm'));
  }

  it('submits the chosen size, follows the job, and offers the form again at its end', async () => {
    const { bridge, send } = await show();
    // The answer brings just the job's id. The job itself comes with the snapshot sent further
    // down.
    bridge.answer({ 'space.growCapacity': () => ({ state: 'submitted', taskId: 'grow' }) });
    // The smallest size on offer is 40, and 40 less the configured 35 is 5.00. Counted from the
    // file system's 34.99 it would be 5.01.
    expect(text('cap-delta')).toContain('5.00 GiB');
    await userEvent.click(screen.getByRole('combobox'));
    // The sample has room up to 50, so 60 is listed with an addition to its label but can't be
    // chosen.
    expect(screen.getByRole('menuitem', { name: /^60 GiB · / })).toHaveProperty('disabled', true);
    await userEvent.click(screen.getByRole('menuitem', { name: '50 GiB' }));
    await confirm();
    expect(bridge.sent('space.growCapacity')).toEqual([{ targetGiB: 50 }]);

    // This status isn't finished, so the alert gives the job's reason and the form stays away.
    await send(
      'host.tasks.state',
      snapshotOf([growth({ status: 'needs-action', reason: 'tasks.reason.space-busy' })]),
    );
    expect([text('cap-task'), text('cap-grow')]).toEqual([
      expect.stringContaining(lookup('tasks.reason.space-busy')),
      null,
    ]);
    // The pressed button went with the form, so the focus has to move to the alert's button.
    expect(document.activeElement).toBe(screen.getByTestId('cap-view-task'));
    // At the end the alert stays, now with the file system's size from the facts, and the form
    // comes back beside it.
    await send('host.tasks.state', snapshotOf([growth({ status: 'completed' })]));
    expect([text('cap-task'), text('cap-grow')]).toEqual([
      expect.stringContaining('34.99 GiB'),
      lookup('settings.cap.grow'),
    ]);
  });

  it('follows the job that is named, though the clock makes another the newest', async () => {
    // The facts name `grow`, which must win over the other job's later `createdAt`; choosing by
    // date would show a completed growth.
    const { send } = await show({ ...SAMPLE_CAPACITY, taskId: 'grow' });
    const later = sampleTask('other', 'space-grow', {
      status: 'completed',
      createdAt: '2030-01-01T00:00:00.000Z',
    });
    await send('host.tasks.state', snapshotOf([later, growth({ status: 'unknown' })]));
    expect(text('cap-task')).toContain(lookup('settings.cap.task.unknown-desc'));
  });

  it('shows a refusal, and no figures once the card has gone', async () => {
    const { bridge, send } = await show();
    bridge.answer({ 'space.growCapacity': () => ({ state: 'failed', reason: 'disk-space' }) });
    await confirm();
    expect(text('cap-submit-error')).toBe(lookup('tasks.reason.space-grow-disk'));
    bridge.answer({ 'space.capacity': () => ({ state: 'not-ready', reason: 'no-card' }) });
    // The card's state is part of the key for the capacity, so this push causes a new read, which
    // gets the not-ready answer.
    await send('host.space.status', { kind: 'no-card' });
    expect([text('cap-not-ready'), text('cap-current')]).toEqual([lookup('settings.cap.no-card'), null]);
  });

  // Three ways to be stuck: support that isn't confirmed, no larger size left, and a size left
  // that the disk has no room for.
  it.each([
    [{ supported: null }, 'settings.cap.unsupported'],
    [{ options: [] }, 'settings.cap.at-max'],
    [{ options: [{ targetGiB: 40, ok: false }] }, 'tasks.reason.space-grow-disk'],
  ] as [Partial<typeof SAMPLE_CAPACITY>, string][])(
    'cannot grow with %j, and says why',
    async (facts, why) => {
      await show({ ...SAMPLE_CAPACITY, ...facts });
      expect(text('settings-space-capacity')).toContain(lookup(why));
      // Matches an enabled button only, so the case passes whether the button is disabled or not
      // drawn.
      expect(document.querySelector('[data-testid="cap-grow"]:enabled')).toBeNull();
    },
  );
});
