// @vitest-environment jsdom
import { lookup } from '@corvel/i18n';
import { act, cleanup, screen, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, describe, expect, it } from 'vitest';
import type { CloudStatus } from '#shared/cloud';
import type { MyProfileRead } from '#shared/profile';
import type { SpaceStatus } from '#shared/space';
import { setSetupNeed, takeAssetImport, takeConversationTarget } from '../kit';
import type { Answers } from '../runtime/bridge-stand-in';
import { showScreen } from '../runtime/show-screen';
import { sampleTask, snapshotOf } from '../tasks/sample-tasks';
import { OverviewPage } from './overview-page';
import { bookOf, CALM_DAY, contactOf, entryOf, quotaOf } from './sample-answers';

afterEach(cleanup);

/**
 * A test names just the answers that it changes; they replace those of `CALM_DAY` method by
 * method.
 */
const show = (answers: Answers = {}) => showScreen(<OverviewPage />, { ...CALM_DAY, ...answers });
const text = (testId: string) => screen.queryByTestId(testId)?.textContent ?? null;
/**
 * Gives each button as its text and variant, such as `Open filled`, so a test can check the order
 * and the primary mark at once.
 */
const buttons = (testId: string) =>
  within(screen.getByTestId(testId))
    .queryAllByRole('button')
    .map((button) => `${button.textContent} ${button.dataset.variant}`);
/**
 * The first `div` holds the name and the state but not the button, and `textContent` joins them
 * with nothing between.
 */
const rows = () => screen.queryAllByTestId('ov-task').map((row) => row.querySelector('div')?.textContent);
const never = () => new Promise<never>(() => undefined);
/**
 * Makes the rejection at the call, since one made on loading would count as unhandled before a
 * test used it.
 */
const rejects = () => Promise.reject(new Error('broken'));

// A failed opening neither changes the tone of the status nor gives a step; the continue list has
// the row for it, as `driveRow` below shows.
it.each<[SpaceStatus, string, string | null]>([
  [{ kind: 'no-card' }, 'neutral', 'recheck-connection'],
  [{ kind: 'multi-card' }, 'warning', 'recheck-connection'],
  [{ kind: 'loss-unverifiable' }, 'warning', 'recheck-status'],
  [{ kind: 'pin-required', afterSleep: true }, 'warning', 'verify-pin'],
  [{ kind: 'pin-locked' }, 'error', 'recovery'],
  [{ kind: 'card-lost', retired: true }, 'warning', null],
  [{ kind: 'needs-setup', reason: 'activation' }, 'warning', 'activate'],
  [{ kind: 'needs-setup', reason: 'space' }, 'warning', 'setup-computer'],
  [{ kind: 'open-failed' }, 'success', null],
])('shows %o in the tone %s, with the next step %s', async (status, tone, step) => {
  await show({ 'space.status': () => status });
  expect(screen.getByTestId('ov-status').dataset.tone).toBe(tone);
  // Without a step this compares null with null, as `text` gives null for an element that isn't
  // there.
  expect(text('ov-status-action')).toBe(step && lookup(`drawer.card-status.action.${step}` as string));
});

it.each<[SpaceStatus, string]>([
  [{ kind: 'no-card', notice: 'closing' }, 'space.notice.removed-closing'],
  [{ kind: 'open-unknown', delay: 'disk-full' }, 'space.state.close-failed.title'],
])('says that the drive may be open: %o', async (status, key) => {
  await show({ 'space.status': () => status });
  expect(text('ov-status')).toContain(lookup(key));
});

it('keeps the banner for as long as setup is needed', async () => {
  await show();
  // Set from outside React, so `act` is needed for the page to have rendered before the check.
  act(() => setSetupNeed('computer'));
  expect(text('ov-setup')).toContain(lookup('overview.setup.computer.title'));
  act(() => setSetupNeed(null));
  expect(text('ov-setup')).toBeNull();
});

describe('quick actions', () => {
  it('puts opening the drive first without conversations, but not while the drive grows', async () => {
    const { send, module } = await show({
      'space.status': () => ({ kind: 'not-open' }),
      'conversation.status': () => ({ kind: 'loading' }),
    });
    // Conversations are loading, so their action drops out and opening the drive, now first, gets
    // `filled`.
    expect(buttons('ov-quick')).toEqual([
      `${lookup('space.action.open')} filled`,
      `${lookup('assets.import.title')} soft`,
    ]);
    await userEvent.click(screen.getByText(lookup('assets.import.title')));
    // Taking the request shows that it was left for the vault, besides where the page went.
    expect([module(), takeAssetImport()]).toEqual(['vault', true]);

    // A growing job takes the opening action away, so the import moves up to `filled`, and the
    // growth text appears.
    await send('host.tasks.state', snapshotOf([sampleTask('a', 'space-grow', { stage: 'space-growing' })]));
    expect(buttons('ov-quick')).toEqual([`${lookup('assets.import.title')} filled`]);
    expect(text('cap-task')).toContain(lookup('settings.cap.task.growing-desc'));
  });
});

describe('attention', () => {
  it('counts what is known, and says that it is not all', async () => {
    await show({
      'conversation.contacts': () => bookOf({ incoming: [contactOf('a'), contactOf('b')] }),
      'conversation.list': () => ({
        ok: true,
        conversations: [3, null, 4].map((unread, at) => entryOf(`c${at}`, { unread })),
      }),
    });
    expect(text('ov-attention-requests')).toContain(`2 ${lookup('overview.attention.unit.requests')}`);
    // 3 and 4 are added and the null is passed over: the sum is 7, and the note on partial data
    // tells of the gap.
    expect(text('ov-attention-unread')).toContain(`7 ${lookup('overview.attention.unit.unread')}`);
    expect(text('ov-attention')).toContain(lookup('overview.partial'));
    await userEvent.click(screen.getByText(lookup('overview.attention.go-requests')));
    expect(takeConversationTarget()).toEqual({ kind: 'contacts', tab: 'incoming' });
  });

  it('shows no number for what could not be read', async () => {
    await show({ 'conversation.contacts': rejects });
    // The match is exact, so it also shows that there is no unit and no button.
    expect(text('ov-attention-requests')).toBe(
      `—${lookup('overview.attention.requests')}${lookup('overview.failed')}`,
    );
    // There are no drive or job rows here, so the failure stands for the whole list.
    expect(text('ov-continue')).toContain(lookup('overview.failed'));
  });

  it('keeps the last count until the next, drops a late one, and forgets it with the card', async () => {
    const { bridge, send } = await show();
    // Holds one resolver per request, in the order of asking, so that the test can answer them out
    // of order.
    const answers: ((unread: number) => void)[] = [];
    bridge.answer({
      'conversation.list': () =>
        new Promise((resolve) =>
          answers.push((unread) => resolve({ ok: true, conversations: [entryOf('a', { unread })] })),
        ),
    });
    const unread = () => text('ov-attention-unread')?.split(' ')[0];
    // Two revisions make two requests: `answers[0]` belongs to revision 2, `answers[1]` to
    // revision 3. Until one is answered, the 0 from before stays.
    for (const revision of [2, 3]) await send('host.conversation.status', { kind: 'ready', revision });
    expect(unread()).toBe('0');
    await act(async () => answers[1]?.(3));
    // The answer for revision 2 comes after the one for 3, and must not put 2 in the place of 3.
    await act(async () => answers[0]?.(2));
    expect(unread()).toBe('3');

    await send('host.conversation.status', { kind: 'card', card: { kind: 'no-card' } });
    // The revision is 3 again, yet the old count doesn't come back: it went when the card did.
    await send('host.conversation.status', { kind: 'ready', revision: 3 });
    expect(text('ov-attention')).toContain(lookup('overview.loading'));
  });
});

describe('the continue list', () => {
  const failedDrive: Answers = { 'space.status': () => ({ kind: 'open-failed' }) };
  const driveRow = `${lookup('nav.v12.workspace')}${lookup('space.state.open-failed.title')}`;

  it('lists drive, jobs, sends, requests and profile in that order, three at first', async () => {
    // Five jobs go in and three are counted, in two rows. The one conversation gives two rows,
    // unknown before sending, under its remark `Mine` rather than its display name. Of the
    // outgoing requests, just the one with `requestUnknown` makes a row.
    await show({
      ...failedDrive,
      'tasks.snapshot': () =>
        snapshotOf([
          sampleTask('a', 'conv-send-file'),
          sampleTask('b', 'conv-send-file', { status: 'unknown' }),
          sampleTask('c', 'vault-import', { status: 'waiting-card' }),
          sampleTask('d', 'cloud-upload', { status: 'paused' }),
          sampleTask('e', 'vault-preview', { status: 'paused' }),
        ]),
      'conversation.contacts': () =>
        bookOf({ outgoing: [contactOf('x'), contactOf('y', { displayName: 'Y', requestUnknown: true })] }),
      'conversation.list': () => ({
        ok: true,
        conversations: [entryOf('a', { remark: 'Mine', displayName: 'Theirs' })],
      }),
      'conversation.pendingSummary': () => [{ conversationId: 'a', unknown: 3, sending: 1 }],
      'conversation.myProfile': () => ({ ok: true, saveUnknown: true }) as MyProfileRead,
    });
    // Three rows and then the button for more. Taking the second word works as long as no label
    // has a space in it.
    expect(buttons('ov-continue').map((button) => button.split(' ')[1])).toEqual([
      'filled',
      'soft',
      'soft',
      'text',
    ]);
    await userEvent.click(screen.getByTestId('ov-more'));
    const [tasks, messaging] = [lookup('nav.v12.tasks'), lookup('nav.v12.messaging')];
    expect(rows()).toEqual([
      driveRow,
      `${tasks}${lookup('overview.task.files-attention', { count: 2 })}`,
      `${tasks}${lookup('overview.task.files-running', { count: 1 })}`,
      `${messaging} · Mine${lookup('overview.task.unknown-count', { count: 3 })}`,
      `${messaging} · Mine${lookup('conv.status.sending')}`,
      `${lookup('overview.attention.requests')} · Y${lookup('conv.contacts.row.unknown')}`,
      `${lookup('settings.v12.item.profile')}${lookup('overview.task.profile-unknown')}`,
    ]);
    expect(text('ov-partial')).toBeNull();
  });

  // Two cases differ in one point. While conversations are still opening, the drive row shows with
  // a note that it isn't all; once they are ready and just their answer is due, the list waits as
  // a whole, although the drive row is known.
  it.each<[string, Answers, string]>([
    ['nothing waits', {}, lookup('overview.continue.empty')],
    ['jobs may be missing', { 'tasks.snapshot': () => snapshotOf([], true) }, lookup('overview.partial')],
    [
      'conversations are opening',
      { ...failedDrive, 'conversation.status': () => ({ kind: 'loading' }) },
      `${driveRow}${lookup('overview.continue.failed')}${lookup('overview.partial')}`,
    ],
    [
      'their answer is due',
      { ...failedDrive, 'conversation.pendingSummary': never },
      lookup('overview.loading'),
    ],
    [
      'they cannot be read',
      { 'conversation.status': () => ({ kind: 'read-failed' }) },
      lookup('overview.failed'),
    ],
    [
      'the card is out',
      { 'conversation.status': () => ({ kind: 'card', card: { kind: 'no-card' } }) },
      lookup('overview.need-card'),
    ],
    [
      'the card lacks its new PIN',
      {
        'space.status': () => ({ kind: 'pin-required', newPinDue: true }),
        'conversation.status': () => ({ kind: 'pin-required' }),
      },
      lookup('settings.rpin.forced.title'),
    ],
  ])('says so when %s', async (_, answers, told) => {
    // Compared whole, heading included, so a row that shouldn't be there fails the test too.
    await show(answers);
    expect(text('ov-continue')).toBe(`${lookup('overview.section.continue')}${told}`);
  });
});

describe('the summary', () => {
  it('counts an empty vault without asking, and drops a count that cannot be read', async () => {
    const { bridge, send } = await show({
      'vault.status': () => ({ kind: 'ready', empty: true }),
      'vault.overview': rejects,
    });
    expect(text('ov-summary-assets')).toContain(`0 ${lookup('overview.summary.asset-count')}`);
    expect(bridge.requests).not.toContain('vault.overview');
    // The vault is no longer empty, so the count has to be asked for; the request fails, and the
    // card goes rather than keeping the 0.
    await send('host.vault.status', { kind: 'ready', empty: false });
    expect(text('ov-summary-assets')).toBeNull();
  });

  // The meter counts both amounts while the text gives the first: 1 and 1 of 5 GB make 40, and 4
  // and 2 would make 120 but stop at 100. With three zeros there is no percentage, though the
  // module can still be entered.
  it.each<[CloudStatus, string, string | null]>([
    [quotaOf(1e9, 1e9), 'enter', '已用 1 GB / 共 5 GB 40'],
    [quotaOf(4e9, 2e9), 'enter', `已用 4 GB / 共 5 GB${lookup('cloud.quota.full')} 100`],
    [quotaOf(0, 0, 0), 'enter', lookup('cloud.quota.failed')],
    [{ kind: 'offline' }, 'unavailable', lookup('cloud.quota.failed')],
    [{ kind: 'not-provisioned' }, 'hidden', null],
  ])('tells of the cloud space %j', async (status, state, told) => {
    await show({ 'cloud.status': () => status });
    const cloud = lookup('nav.v12.cloud');
    const percent = screen.queryByRole('meter', { name: cloud })?.ariaValueNow;
    // `join` turns null and undefined into empty strings and `trim` takes off the space left over,
    // so no card at all compares as an empty string.
    expect([text('ov-summary-cloud'), percent].join(' ').trim()).toBe(told ? `${cloud}${told}` : '');
    expect(text('ov-module-cloud')).toBe(`${cloud}${lookup(`overview.module.${state}` as string)}`);
  });

  it('asks the service once for each verification, and goes with it', async () => {
    const { bridge, send } = await show({ 'vault.status': () => ({ kind: 'loading' }) });
    await send('host.vault.status', { kind: 'ready', empty: false });
    await send('host.vault.status', { kind: 'pin-required' });
    await send('host.space.status', { kind: 'pin-required' });
    // One request over the whole sequence, and no summary left once both the vault and the drive
    // want the PIN.
    expect([bridge.sent('cloud.status').length, text('ov-summary')]).toEqual([1, null]);
  });
});

it('asks nothing for the sample', async () => {
  const { bridge } = await showScreen(<OverviewPage />, CALM_DAY, { overviewPreview: '1' });
  expect(text('overview-page')).toContain(lookup('overview.preview'));
  // Other methods may be called. `^` binds to `cloud` alone, and the remaining words match
  // anywhere in the name.
  expect(bridge.requests.filter((method) => /^cloud|storage|overview|contacts|list/.test(method))).toEqual(
    [],
  );
});
