// @vitest-environment jsdom
import { lookup } from '@corvel/i18n';
import { cleanup, screen, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import type { TaskView } from '#shared/tasks';
import { takeSettingsItem } from '../kit';
import { formatAssetDate } from '../lib/format-date';
import { showScreen } from '../runtime/show-screen';
import { sampleTask, snapshotOf } from './sample-tasks';
import { TaskCenterPage } from './task-center-page';

// Each drawing of a row writes one date.
vi.mock('../lib/format-date', { spy: true });

afterEach(cleanup);

/**
 * Mounts the page with an answer for each of the two requests that it makes. The snapshot is built
 * when it is asked for.
 */
const show = (tasks: TaskView[], partial = false) =>
  showScreen(<TaskCenterPage />, {
    'tasks.snapshot': () => snapshotOf(tasks, partial),
    'tasks.control': () => ({ ok: true }),
  });
const rows = () => screen.queryAllByTestId('tasks-row');
/**
 * Gives back the ids, since `sampleTask` names a job by its id and '.pdf'.
 */
const names = () => rows().map((row) => row.querySelector('[title]')?.textContent?.replace('.pdf', ''));
/**
 * Leaves just the digits of a tab's label: its count, or '' where it has none.
 */
const tabs = () => screen.getAllByRole('tab').map((tab) => tab.textContent.replace(/\D/g, ''));
const on = (day: number) => `2026-11-0${day}T00:00:00.000Z`;

it('puts what needs its owner first, and what ended last first among the finished', async () => {
  await show([
    sampleTask('late', 'vault-import', { createdAt: on(2) }),
    sampleTask('early', 'cloud-upload', { createdAt: on(1) }),
    sampleTask('unknown', 'vault-import', { createdAt: on(3), status: 'unknown' }),
    sampleTask('undated', 'vault-import', { status: 'ended' }),
    sampleTask('older', 'vault-import', { status: 'completed', endedAt: on(4) }),
    sampleTask('newer', 'cloud-upload', { status: 'cancelled', endedAt: on(5) }),
  ]);
  // The unknown one is the youngest, but it needs its owner. The other two follow by the time they
  // were created.
  expect(names()).toEqual(['unknown', 'early', 'late']);
  // Unfolds a row, so that the check below can tell that its detail goes with the change of tab.
  await userEvent.click(rows()[0]!);
  await userEvent.click(screen.getByTestId('tab-finished'));
  // A job without an end date compares as '', which puts it behind all that have one.
  expect([names(), screen.queryByTestId('tasks-detail')]).toEqual([['newer', 'older', 'undated'], null]);

  await userEvent.click(screen.getByRole('combobox'));
  // No job here belongs to the space module, so the filter doesn't offer it.
  expect(screen.queryByRole('menuitem', { name: lookup('nav.v12.workspace') })).toBeNull();
  await userEvent.click(screen.getByRole('menuitem', { name: lookup('nav.v12.cloud') }));
  await userEvent.click(screen.getByTestId('tab-open'));
  // The filter outlives the change of tab, and the counts follow it: of the cloud jobs, 'early' is
  // open and 'newer' has finished.
  expect([names(), tabs()]).toEqual([['early'], ['1', '1']]);
});

it('sends a control once for a double click, unfolds one row at a time, and leads back', async () => {
  const { bridge, module } = await show([sampleTask('a', 'vault-preview'), sampleTask('b', 'space-grow')]);
  // The second click comes with a `detail` of 2, which the button ignores.
  await userEvent.dblClick(screen.getByText(lookup('tasks.action.stop-preview')));
  expect(bridge.sent('tasks.control')).toEqual([{ id: 'a', action: 'cancel' }]);
  // A click in the actions cell must not unfold the row around it.
  expect(screen.queryByTestId('tasks-detail')).toBeNull();

  await userEvent.click(rows()[0]!);
  // The click has left the focus on the first row. The arrow takes it to the second, and the space
  // bar unfolds that one, which folds the first.
  await userEvent.keyboard('{ArrowDown} ');
  expect(rows().map((row) => row.ariaExpanded)).toEqual(['false', 'true']);
  await userEvent.click(within(rows()[1]!).getByTestId('tasks-back'));
  // Space jobs lead to the settings, with the item to open there left behind for that screen.
  expect([module(), takeSettingsItem()]).toEqual(['settings', 'space-capacity']);
});

it('lists a job of a kind and a module that only another version knows, and ends it', async () => {
  const known = sampleTask('a', 'vault-import', { status: 'needs-action', actions: ['resume', 'end'] });
  // The cast is needed because the shared types rule out such values. No text is known for the
  // stage 'packing', so the row has to fall back to the general one.
  const foreign = { kind: 'mail-archive', module: 'mail', stage: 'packing' } as unknown as Partial<TaskView>;
  const { bridge } = await show([{ ...known, ...foreign }]);
  expect(names()).toEqual(['a']);
  await userEvent.click(rows()[0]!);
  await userEvent.click(screen.getByText(lookup('tasks.action.end')));
  expect(bridge.sent('tasks.control')).toEqual([{ id: 'a', action: 'end' }]);
});

it('keeps the focus in the list when its button goes, and when its job does', async () => {
  const other = sampleTask('b', 'vault-import');
  const { send } = await show([sampleTask('a', 'vault-preview'), other]);
  screen.getByRole('button', { name: lookup('tasks.action.stop-preview') }).focus();
  await userEvent.keyboard('{Enter}');
  // The job stays in the list but has no actions any more, so the focused button vanishes and its
  // row has to take the focus.
  await send(
    'host.tasks.state',
    snapshotOf([sampleTask('a', 'vault-preview', { status: 'cancelling', actions: [] }), other]),
  );
  expect(document.activeElement).toBe(rows()[0]);
  expect(rows()[0]?.textContent).toContain(lookup('tasks.status.stopping-preview'));
  // Now the job has finished and leaves the open tab. The focus goes to the row that has moved
  // into its place.
  await send(
    'host.tasks.state',
    snapshotOf([sampleTask('a', 'vault-preview', { status: 'cancelled' }), other]),
  );
  expect([names(), document.activeElement]).toEqual([['b'], rows()[0]]);
});

it('moves no job under the pointer: a hasty second click would end the next one', async () => {
  const jobs = ['a', 'b'].map((id) => sampleTask(id, 'vault-preview'));
  const { bridge, send } = await show(jobs);
  // One user for the whole test keeps one pointer, which stays over the list from the click until
  // it is moved to the tab.
  const user = userEvent.setup();
  // The element itself is kept, to show later that the first row is still the same one and not a
  // new one in its place.
  const place = rows()[0]!;
  await user.click(within(place).getByText(lookup('tasks.action.stop-preview')));
  const urgent = sampleTask('c', 'vault-import', { status: 'needs-action', actions: ['resume', 'end'] });
  const ended = { ...jobs[0]!, status: 'cancelled', actions: [] } as const;
  await send('host.tasks.state', snapshotOf([ended, jobs[1]!, urgent]));
  // The ended job keeps its row, and the urgent one comes last instead of first. The tabs already
  // count by status: 'b' and 'c' are open, 'a' has finished.
  expect([names(), tabs(), rows()[0]]).toEqual([['a', 'b', 'c'], ['2', '1'], place]);
  expect(within(place).queryByTestId('tasks-action')).toBeNull();
  const later = sampleTask('d', 'vault-import', { status: 'unknown' });
  await send('host.tasks.state', snapshotOf([ended, jobs[1]!, { ...urgent, status: 'running' }, later]));
  // The place of 'c' was noted when it came, so 'd' lands behind it although it needs its owner.
  expect(names()).toEqual(['a', 'b', 'c', 'd']);

  await user.hover(place);
  await user.hover(screen.getByTestId('tab-open'));
  // Leaving the list lets the places go: 'a' drops out and 'd' moves to the front. 'b' and 'c'
  // were created at the same moment, so the stable sort leaves them in the snapshot's order.
  expect([names(), bridge.sent('tasks.control')]).toEqual([['d', 'b', 'c'], [{ id: 'a', action: 'cancel' }]]);
});

it('counts nothing in a list that is not whole, and shows nothing without the card', async () => {
  const { send } = await show([sampleTask('a', 'vault-import')], true);
  expect([tabs(), screen.getByTestId('tasks-partial').textContent]).toEqual([
    ['', ''],
    lookup('tasks.partial'),
  ]);
  // The version lies far above any that `snapshotOf` has reached in these tests.
  await send('host.tasks.state', { kind: 'restricted', version: 1e6 });
  // The card's status changes the text of the restricted page, not whether it is restricted.
  await send('host.space.status', { kind: 'pin-required' });
  expect(screen.getByTestId('status-card').textContent).toBe(lookup('tasks.restricted-pin'));
  expect([rows(), screen.queryByTestId('tasks-toolbar')]).toEqual([[], null]);
});

it('draws only the row of the job that got on, and nothing while the finished are shown', async () => {
  // Five of them are queued, so the open tab has six rows with 'a', and the other 4995 are in the
  // finished one.
  const others = Array.from({ length: 5000 }, (_, at) =>
    sampleTask(`job${at}`, 'vault-import', { status: at < 5 ? 'queued' : 'completed' }),
  );
  const list = (done: number) => [sampleTask('a', 'cloud-upload', { done }), ...others];
  const { send, draws } = await show(list(0));
  // Drops the calls of the first drawing, so that just the updates are counted.
  vi.mocked(formatAssetDate).mockClear();
  for (const done of [1, 2, 3]) await send('host.tasks.state', snapshotOf(list(done)));
  // Three updates draw one row each. If all six rows were drawn every time, there would be 18
  // calls.
  expect([rows().length, vi.mocked(formatAssetDate).mock.calls.length]).toEqual([6, 3]);

  await userEvent.click(screen.getByTestId('tab-finished'));
  // The job that gets on is open, so it touches neither the finished list nor the counts, and
  // nothing may be drawn again.
  const before = draws();
  await send('host.tasks.state', snapshotOf(list(4)));
  expect(draws()).toBe(before);
});
