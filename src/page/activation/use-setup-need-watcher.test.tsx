// @vitest-environment jsdom
import type { Runtime } from '@corvel/page-runtime';
import { RuntimeProvider } from '@corvel/page-runtime/react';
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import type { AccountStateView } from '#shared/account';
import type { RecoveryEntryResult } from '#shared/recovery';
import type { SpaceStatus } from '#shared/space';
import {
  closeDataRecovery,
  dismissActivationWizard,
  resetActivationSignals,
  useActivationWizardOpen,
  useDataRecoveryOpen,
  useSetupNeed,
} from '../kit';
import { type Answers, BridgeStandIn } from '../runtime/bridge-stand-in';
import { createClientRuntime } from '../runtime/create-client-runtime';
import { useSetupNeedWatcher } from './use-setup-need-watcher';

/**
 * Assigned by `watch` and destroyed after each test, so every test has to call `watch` exactly
 * once.
 */
let runtime: Runtime;
afterEach(async () => {
  // Unmounts the hooks first, so that none of them still listens to atoms of a runtime that is
  // being destroyed. The wizard's signals and the recovery flag live outside the runtime and would
  // leak into the next test.
  cleanup();
  await runtime.destroy();
  resetActivationSignals();
  closeDataRecovery();
});

type AccountCard = NonNullable<Answers['settings.accountCard']>;
/**
 * The service's answer that the watcher turns into the need "activation".
 */
const noCard: AccountCard = () => ({ kind: 'none' });

/** Until the bridge's answers have arrived. */
async function settled(change: () => void): Promise<void> {
  // The first `act` makes the change and runs the effects that start the bridge calls. The second
  // lets a timer turn pass, so that the promises behind those calls settle and their state updates
  // render. With fake timers a real `setTimeout` would never fire, hence the advance by 0 ms.
  act(change);
  await act(() =>
    vi.isFakeTimers() ? vi.advanceTimersByTimeAsync(0) : new Promise((done) => setTimeout(done)),
  );
}

function watch(accountCard: AccountCard, answers: Answers = {}) {
  // Comes before the render, since the effects call the bridge as soon as the hook has mounted.
  new BridgeStandIn({ 'settings.accountCard': accountCard, ...answers }).install();
  runtime = createClientRuntime();
  const { result } = renderHook(
    () => {
      useSetupNeedWatcher();
      // The pair that the tests compare: what is missing, and whether the wizard is open.
      return [useSetupNeed(), useActivationWizardOpen()];
    },
    { wrapper: ({ children }) => <RuntimeProvider runtime={runtime}>{children}</RuntimeProvider> },
  );
  return {
    result,
    account: (authState: AccountStateView['authState']) =>
      settled(() => runtime.atoms.get('account.state').set({ authState, maskedPhone: null })),
    space: (status: SpaceStatus) => settled(() => runtime.atoms.get('space.status').set(status)),
  };
}

// A reason other than "activation" becomes "computer". Only "no-card" and "checking" ask the
// service, where "none" means activation, while another kind of card or a failed call means that
// nothing is known to be missing.
it.each<[SpaceStatus, AccountCard, string | null]>([
  [{ kind: 'needs-setup', reason: 'activation' }, noCard, 'activation'],
  [{ kind: 'needs-setup', reason: 'space' }, noCard, 'computer'],
  [{ kind: 'account-mismatch' }, noCard, null],
  [{ kind: 'no-card' }, noCard, 'activation'],
  [{ kind: 'no-card' }, () => ({ kind: 'bound' }), null],
  [{ kind: 'checking' }, () => Promise.reject(new Error('broken')), null],
])('with %j (case %#) knows what is missing', async (status, accountCard, need) => {
  const { result, account, space } = watch(accountCard);
  await space(status);
  // Only "Authenticated" counts as signed in. With any other state the watcher resets its signals
  // instead of reporting a need.
  await account('mock');
  expect(result.current).toEqual([null, false]);
  await account('Authenticated');
  expect(result.current).toEqual([need, need !== null]);
});

it('opens the wizard once for each sign-in', async () => {
  const { result, account, space } = watch(noCard);
  await account('Authenticated');
  await settled(dismissActivationWizard);
  await space({ kind: 'needs-setup', reason: 'computer' });
  // The new need is still reported after the dismissal, but it doesn't open the wizard a second
  // time.
  expect(result.current).toEqual(['computer', false]);
  // Signing out resets the signals, which allows the next sign-in to open the wizard again.
  await account('Unauthenticated');
  await account('Authenticated');
  expect(result.current).toEqual(['computer', true]);
});

it('drops the service’s answer once the card has spoken', async () => {
  // Replaced by the promise's `resolve` when the watcher asks, so that the test decides when the
  // service answers.
  let answer: (card: { kind: 'none' }) => void = () => undefined;
  const { result, account, space } = watch(
    () =>
      new Promise((resolve) => {
        answer = resolve;
      }),
  );
  await account('Authenticated');
  // The need changes to null, and the effect's cleanup marks the pending request as outdated.
  await space({ kind: 'open', drive: 'M:', capacity: null });
  // Without that mark, this late "none" would set the need to "activation" and open the wizard
  // over a drive that is already open.
  await settled(() => answer({ kind: 'none' }));
  expect(result.current).toEqual([null, false]);
});

/** What the service answers, one after the other; the last one stays. */
const entries = (...answers: RecoveryEntryResult[]): Answers => ({
  'recovery.entry': () => (answers.length > 1 ? answers.shift()! : answers[0]!),
});
/**
 * Pending materials lead to the check even while the drive is closed.
 */
const MATERIALS_LACK = { state: 'verify', access: 'pin-required', materials: 'pending' } as const;

it('leads back to the check of the data, after each setup and once for each sign-in', async () => {
  const { account, space } = watch(noCard, entries({ state: 'apply' }, MATERIALS_LACK));
  const { result: checkOpen } = renderHook(useDataRecoveryOpen);
  await space({ kind: 'card-lost' });
  // Uses up the first answer, "apply", which opens nothing but still spends this occasion.
  await account('Authenticated');
  await space({ kind: 'needs-setup', reason: 'activation' });
  // Nothing is missing any more, but the wizard is still open, and the check has to wait until it
  // is left.
  await space({ kind: 'pin-required' });
  expect(checkOpen.current).toBe(false);
  // The dismissal raises the generation by one and so the occasion by two, for example from 0 to
  // 2. That is above the last one used, so the service is asked again.
  await settled(dismissActivationWizard);
  expect(checkOpen.current).toBe(true);
  await settled(closeDataRecovery);
  await space({ kind: 'no-card' });
  // The wizard was not dismissed in between, so the occasion is the same as before and counts as
  // used.
  await space({ kind: 'pin-required' });
  expect(checkOpen.current).toBe(false);
  // Signing out sets the last used occasion back to -1, below any that can follow.
  await account('Unauthenticated');
  await account('Authenticated');
  expect(checkOpen.current).toBe(true);
  await settled(closeDataRecovery);
  // An open drive adds one to the occasion, which makes the check due once more.
  await space({ kind: 'open', drive: 'M:', capacity: null });
  expect(checkOpen.current).toBe(true);
});

it('asks for the check of the data until the service answers, ever more seldom', async () => {
  // Has to precede `watch`, so that the pauses run on fake time and `settled` takes its fake
  // branch.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const asked = vi.fn(() => ({ state: 'unknown' }) as RecoveryEntryResult);
  const { account, space } = watch(noCard, { 'recovery.entry': asked });
  const { result: checkOpen } = renderHook(useDataRecoveryOpen);
  await space({ kind: 'pin-required' });
  await account('Authenticated');
  await act(() => vi.advanceTimersByTimeAsync(60 * 60_000));
  // The pauses are 5, 10, 20, 40, 80 and 160 seconds, then 300 each. That puts requests at 0, 5,
  // 15, 35, 75, 155 and 315 seconds and ten more within the hour, 17 in all. A constant pause of 5
  // seconds would make over 700.
  expect(asked.mock.calls.length).toBeLessThan(20);
  asked.mockReturnValue(MATERIALS_LACK);
  // As long as the longest pause, so at least one more request falls into it.
  await act(() => vi.advanceTimersByTimeAsync(5 * 60_000));
  expect(checkOpen.current).toBe(true);
});

it('leads back to a check that only lacks its end, once the drive has opened', async () => {
  const { account, space } = watch(noCard, {
    'recovery.entry': () => ({ state: 'verify', access: 'pin-required' }),
  });
  const { result: checkOpen } = renderHook(useDataRecoveryOpen);
  await space({ kind: 'pin-required' });
  await account('Authenticated');
  // A change of the card alone is no new occasion: the sign-in's was spent on an answer that has
  // to wait for the drive.
  await space({ kind: 'open-failed' });
  expect(checkOpen.current).toBe(false);
  await space({ kind: 'open', drive: 'M:', capacity: null });
  expect(checkOpen.current).toBe(true);
  await settled(closeDataRecovery);
  await space({ kind: 'not-open' });
  // Opening the drive again gives the same odd number as the first time, which is already used.
  await space({ kind: 'open', drive: 'M:', capacity: null });
  expect(checkOpen.current).toBe(false);
});
