// @vitest-environment jsdom
import { lookup } from '@corvel/i18n';
import type { Runtime } from '@corvel/page-runtime';
import { RuntimeProvider } from '@corvel/page-runtime/react';
import { act, cleanup, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { Profiler, StrictMode } from 'react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { SpaceStatus } from '#shared/space';
import type { TaskStatus, TaskView } from '#shared/tasks';
import { SETUP_ANSWERS, withCard } from '../activation/setup-answers';
import { SnackbarStack } from '../kit';
import { openActivationWizard, openDataRecovery, takeSettingsItem } from '../kit/signals';
import { type Answers, BridgeStandIn } from '../runtime/bridge-stand-in';
import { createClientRuntime } from '../runtime/create-client-runtime';
import { AppShell } from './app-shell';

/**
 * The answer to 'reachability.snapshot' unless a test replaces it: overview and tasks are open,
 * settings are blocked, and a module without a row, such as the vault, stays pending. Revision 4
 * has to come back as expectedSnapshotRevision when the page asks to navigate.
 */
const verdicts = {
  snapshotRevision: 4,
  verdicts: [
    { moduleId: 'overview', kind: 'ungoverned' },
    { moduleId: 'tasks', kind: 'ungoverned' },
    {
      moduleId: 'settings',
      kind: 'blocked',
      reason: 'r',
      policyId: 'p',
      policyVersion: 'v',
      memoKey: 'm',
    },
  ],
  facts: {},
  evalMs: 0,
} as const;

describe('AppShell', () => {
  let bridge: BridgeStandIn;
  // In the order in which the provider's factory made them. StrictMode can lead to more than one,
  // so the tests take the last.
  let runtimes: Runtime[];
  // Commits within the shell, counted by the Profiler; start() sets it back to 0.
  let draws: number;

  beforeEach(() => {
    vi.spyOn(console, 'log').mockImplementation(() => undefined);
    runtimes = [];
  });
  // Unmounts the page after each test, so that queries don't find the screens of the one before.
  afterEach(cleanup);

  // Mounts the shell over a fresh bridge. A test's own answers are spread last and so win over the
  // default verdicts. The bridge is installed before the render, since the page talks to it as
  // soon as it mounts.
  function start(answers: Answers = {}): void {
    draws = 0;
    bridge = new BridgeStandIn({ 'reachability.snapshot': () => verdicts, ...answers }).install();
    // Keeps hold of each runtime that the provider makes, so that a test can reach its atoms and
    // its lifecycle.
    const factory = () => {
      runtimes.push(createClientRuntime());
      return runtimes.at(-1)!;
    };
    render(
      <StrictMode>
        <RuntimeProvider factory={factory}>
          <SnackbarStack>
            <Profiler id="page" onRender={() => draws++}>
              <AppShell />
            </Profiler>
          </SnackbarStack>
        </RuntimeProvider>
      </StrictMode>,
    );
  }

  it('comes up in development mode, which mounts twice, with one living connection', async () => {
    start();
    await screen.findByTestId('app-shell');
    const runtime = runtimes.at(-1)!;
    await waitFor(() => expect(runtime.lifecycle.current()).toBe('activate'));
    await waitFor(() => expect(bridge.subscriptions).toHaveLength(14));
    // A subscription made twice would make the set smaller than the list, so this catches a first
    // mount that left its own behind.
    expect(new Set(bridge.subscriptions).size).toBe(14);
    expect(runtime.destroyed).toBe(false);
    // One start and no second: the runtime that stays did not go through the lifecycle twice.
    expect(runtime.lifecycle.history().map(({ next }) => next)).toEqual(['spawn', 'activate']);
  });

  it.each([
    ['pending', 'overlay-host', ['app-shell', 'auth-shell']],
    ['Unauthenticated', 'auth-shell', ['app-shell']],
    ['Authenticated', 'app-shell', ['auth-shell']],
  ] as const)('shows by the account: %s', async (authState, shown, hidden) => {
    start({ 'account.state': () => ({ authState, maskedPhone: null }) });
    // The absences below would hold on a page that has not begun, so the test first waits until
    // the page has put a question to the host.
    await waitFor(() => expect(bridge.requests).toContain('conversation.status'));
    expect(await screen.findByTestId(shown)).toBeTruthy();
    for (const testId of hidden) expect(screen.queryByTestId(testId)).toBeNull();
  });

  it('says so when the connection cannot be made, above a module that still shows', async () => {
    bridge = new BridgeStandIn().install();
    // Fails at the first subscription, which is enough to put the connection into its error state.
    vi.spyOn(bridge.client.events, 'subscribe').mockImplementation(() => {
      throw new Error('no events');
    });
    const runtime = createClientRuntime();
    // Without a connection the account's state has to be put in by hand, and before the render.
    // 'mock' leads to the product shell, where the note about the connection stands.
    runtime.atoms.get('account.state').set({ authState: 'mock', maskedPhone: null });
    render(
      <RuntimeProvider runtime={runtime}>
        <SnackbarStack>
          <AppShell />
        </SnackbarStack>
      </RuntimeProvider>,
    );
    expect((await screen.findByRole('alert')).textContent).toContain(lookup('error.ipc.cause'));
    expect(screen.getByTestId('module-content')).toBeTruthy();
  });

  it('opens only what the verdicts open, and counts the open jobs', async () => {
    start();
    const tasks = await screen.findByTestId('nav-tasks');
    await waitFor(() => expect(tasks.dataset.verdict).toBe('ungoverned'));
    expect(screen.getByTestId('nav-settings').hasAttribute('disabled')).toBe(true);
    // The spread makes a plain object of the element's dataset for the comparison.
    expect({ ...screen.getByTestId('nav-vault').dataset }).toMatchObject({ verdict: 'pending' });

    const jobs = (count: number, status: TaskStatus) =>
      Array.from({ length: count }, (_, at) => ({ id: `${status}${at}`, status }) as TaskView);
    // Sends the list as the host would, inside act so that the page has drawn it before the next
    // expectation. Each call gives a higher version.
    const publish = (version: number, list: TaskView[], partial = false) =>
      act(() => bridge.send('host.tasks.state', { kind: 'ready', version, tasks: list, partial }));
    // Completed jobs aren't open, so three of them give no count at all, not a 0.
    publish(1, jobs(3, 'completed'));
    expect(screen.queryByTestId('nav-count-tasks')).toBeNull();
    // 150 open jobs are more than the badge spells out, so it shows 99+.
    publish(2, jobs(150, 'running'));
    expect(screen.getByTestId('nav-count-tasks').textContent).toContain('99+');
    // The same 150 as a partial list: a count of it could be too low, so none is shown.
    publish(3, jobs(150, 'running'), true);
    expect(screen.queryByTestId('nav-count-tasks')).toBeNull();
  });

  it('leads from the end of setup to the overview, wherever setup was opened', async () => {
    start({
      ...SETUP_ANSWERS,
      'activation.detect': () => ({ outcome: 'already-current-account', cardTail: '4821' }),
      'activation.preparePin': () => ({ ok: true, mode: 'verify' }),
      'nav.request': () => ({ ok: true, kind: 'ungoverned', moduleId: 'overview', snapshotRevision: 4 }),
    });
    await screen.findByTestId('app-shell');
    const { atoms } = runtimes.at(-1)!;
    // The section is set to tasks before setup opens. Ending at the overview then proves that
    // setup navigated, and didn't merely uncover what was there.
    act(() => {
      atoms.get('card.presence').set(withCard('A'));
      atoms.get('nav.section').set('tasks');
      openActivationWizard();
    });
    const press = async (testId: string) => userEvent.click(await screen.findByTestId(testId));
    await press('activation-start');
    await screen.findByTestId('activation-pin-form');
    // Typed without a click into the field, so this also needs the form to have taken the focus by
    // itself.
    await userEvent.keyboard('24681357{Enter}');
    await press('activation-build-space');
    await press('activation-enter-overview');
    expect(await screen.findByTestId('overview-page')).toBe(document.activeElement);
    expect(atoms.get('nav.section').get()).toBe('overview');
  });

  it('leads from an application for data recovery back to where it began', async () => {
    start({ 'recovery.entry': () => ({ state: 'apply' }) });
    await screen.findByTestId('app-shell');
    // The section is set through its atom because the rail's settings button is disabled under the
    // default verdicts. It is what makes leaving the recovery ask for the item 'loss'.
    act(() => {
      runtimes.at(-1)!.atoms.get('nav.section').set('settings');
      openDataRecovery();
    });
    await userEvent.click(await screen.findByTestId('data-recovery-back'));
    expect((await screen.findByTestId('settings-page')).dataset.item).toBe('loss');
  });

  it('draws nothing anew while jobs only get on', async () => {
    start();
    await screen.findByTestId('app-shell');
    await waitFor(() => expect(runtimes.at(-1)!.lifecycle.current()).toBe('activate'));
    const publish = (version: number, status: TaskStatus) => {
      const jobs = [
        { id: 'a', status: 'needs-action' },
        { id: 'b', status, done: version },
      ] as TaskView[];
      act(() => bridge.send('host.tasks.state', { kind: 'ready', version, tasks: jobs, partial: false }));
    };
    publish(1, 'running');
    expect(screen.getByTestId('status-unread').dataset.unread).toBe('1');
    // Counted from after the first list, which had to be drawn. The eight lists that follow,
    // versions 2 to 9, differ only in the progress of job b and must cause no commit.
    const before = draws;
    for (let version = 2; version < 10; version++) publish(version, 'running');
    expect(draws).toBe(before);
    // The second job now needs attention as well, hence n is 2. It also shows that lists were
    // still arriving while nothing was drawn.
    publish(10, 'unknown');
    expect(screen.getByTestId('notice-item').textContent).toContain(
      lookup('notice.v12.tasks-attention', { n: 2 }),
    );
  });

  it('asks once while the card is being looked at again', async () => {
    // Holds the resolver of the pending request, so that the test decides when the card has been
    // looked at.
    let answer: (status: SpaceStatus) => void = () => undefined;
    start({
      'space.status': () => ({ kind: 'no-card' }),
      'space.recheckConnection': () => new Promise<SpaceStatus>((resolve) => (answer = resolve)),
    });
    await userEvent.click(await screen.findByTestId('status-device'));
    const action = await within(screen.getByTestId('card-status-drawer')).findByRole('button', {
      name: lookup('drawer.card-status.action.recheck-connection'),
    });
    // The second click lands while the first request is still unanswered and must not send
    // another.
    await userEvent.dblClick(action);
    expect(bridge.requests.filter((method) => method === 'space.recheckConnection')).toHaveLength(1);
    // Once answered, the button works again: the next click brings the total to 2.
    await act(async () => answer({ kind: 'no-card' }));
    await userEvent.click(action);
    expect(bridge.requests.filter((method) => method === 'space.recheckConnection')).toHaveLength(2);
  });

  // Over the overview the settings page still has to appear; over the settings it is already
  // there. The focus must reach the same button in both cases.
  it.each(['overview', 'settings'] as const)(
    "leads the keyboard from the card drawer over the %s to the card's need",
    async (section) => {
      start({
        'space.status': () => ({ kind: 'card-lost' }),
        'settings.lossState': () => ({ kind: 'lost' }),
        'nav.request': () => ({ ok: true, kind: 'ungoverned', moduleId: 'settings', snapshotRevision: 4 }),
      });
      const opener = await screen.findByTestId('status-device');
      act(() => runtimes.at(-1)!.atoms.get('nav.section').set(section));
      opener.focus();
      await userEvent.keyboard('{Enter}');
      const drawer = within(screen.getByTestId('card-status-drawer'));
      // The button is focused and pressed with Enter, not clicked, so that the whole way is one
      // for the keyboard.
      (await drawer.findByText(lookup('settings.lost.recover.title'))).closest('button')!.focus();
      await userEvent.keyboard('{Enter}');
      await waitFor(() => expect(document.activeElement).toBe(screen.getByTestId('lost-recover-start')));
    },
  );

  // A locked PIN offers recovery in the drawer, and here the host refuses the way to the settings.
  // The drawer closes and the overview stays, but the item asked for is kept until the settings
  // take it.
  it('leaves word with the settings even when they may not be entered now', async () => {
    start({
      'space.status': () => ({ kind: 'pin-locked' }),
      'nav.request': () => ({ ok: false, kind: 'blocked', moduleId: 'settings', snapshotRevision: 4 }),
    });
    await userEvent.click(await screen.findByTestId('status-device'));
    const drawer = within(screen.getByTestId('card-status-drawer'));
    await userEvent.click(await drawer.findByText(lookup('drawer.card-status.action.recovery')));
    await waitFor(() =>
      expect(bridge.sent('nav.request')).toEqual([{ moduleId: 'settings', expectedSnapshotRevision: 4 }]),
    );
    expect(takeSettingsItem()).toBe('loss');
    expect(screen.getByTestId('card-status-drawer').dataset.open).toBe('false');
    expect(screen.getByTestId('module-content').dataset.module).toBe('overview');
  });
});
