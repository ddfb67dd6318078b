// @vitest-environment jsdom
import { lookup, type TextKey } from '@corvel/i18n';
import type { Runtime } from '@corvel/page-runtime';
import { RuntimeProvider } from '@corvel/page-runtime/react';
import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { StrictMode } from 'react';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { RECOVERY_AREAS, type RecoveryFindings, type RecoveryVerifyResult } from '#shared/recovery';
import type { PinResetResult } from '#shared/settings';
import type { SpaceStatus } from '#shared/space';
import type { VaultStatus } from '#shared/vault';
import { type Answers, BridgeStandIn } from '../runtime/bridge-stand-in';
import { createClientRuntime } from '../runtime/create-client-runtime';
import { heldForAll } from '../runtime/held-answer';
import { DataRecoveryEntry } from '.';

/**
 * Assigned anew by each start, so the helpers below work on the bridge and runtime of the running
 * test.
 */
let bridge: BridgeStandIn;
let runtime: Runtime;
afterEach(cleanup);

/**
 * Stands for a call that gives no answer at all, unlike one that answers with a failure state.
 */
const broken = () => Promise.reject(new Error('broken'));

/**
 * Mounts the entry with 'apply' as the default answer, which a test can replace because its own
 * answers are spread last. The bridge is installed before anything renders, so the first calls
 * already meet it. StrictMode mounts components twice in development, so the tests also cover
 * effects that run again.
 */
function start(answers: Answers) {
  bridge = new BridgeStandIn({ 'recovery.entry': () => ({ state: 'apply' }), ...answers }).install();
  const onExit = vi.fn();
  runtime = createClientRuntime();
  render(
    <RuntimeProvider runtime={runtime}>
      <DataRecoveryEntry maskedPhone="138****0001" onExit={onExit} />
    </RuntimeProvider>,
    { wrapper: StrictMode },
  );
  return onExit;
}

/**
 * These helpers wait for the element and fail the test if it doesn't come, so a bare call is
 * already a check.
 */
const see = (key: TextKey) => screen.findByText(lookup(key));
const button = (key: TextKey) => screen.findByRole<HTMLButtonElement>('button', { name: lookup(key) });
const press = async (key: TextKey) => userEvent.click(await button(key));

describe('the application', () => {
  // Chooses the damaged card and types the code. Enter submits the form, but has an effect only if
  // the code is complete.
  async function fillIn(code: string) {
    await userEvent.click(await screen.findByRole('combobox'));
    await userEvent.click(await see('datarecovery.problem.damaged'));
    await userEvent.type(screen.getByTestId('data-recovery-code'), `${code}{Enter}`);
  }

  // Where a code may still be on its way, the button stays disabled. A network failure shows the
  // same note as an unknown outcome, but leaves the button free for another try.
  it.each([
    ['rate-limited', 'datarecovery.sms-sent', true],
    ['unknown', 'datarecovery.sms-unknown', true],
    ['network', 'datarecovery.sms-unknown', false],
  ] as const)('waits for a code only where one may come: %s', async (reason, note, waits) => {
    start({ 'recovery.sendSms': () => ({ ok: false, reason }) });
    await press('datarecovery.get-code');
    await see(note);
    expect(screen.getByTestId<HTMLButtonElement>('data-recovery-get-code').disabled).toBe(waits);
  });

  // Submits three times: the first code is refused, the second submission gets no answer, and the
  // third repeats the second. Problem type, acknowledgement and request id must carry through all
  // of them.
  it('stays one and the same over a refused code and a lost answer', async () => {
    const onExit = start({
      'recovery.submit': () => ({ state: 'failed', reason: 'sms-invalid' }),
      'recovery.current': () => ({ state: 'none' }),
    });
    // The x is not taken, which leaves 123, too short to continue, so Enter does nothing. The 4
    // typed next completes 1234, the code found in the first submission below.
    await fillIn('1x23');
    expect((await button('datarecovery.verify-continue')).disabled).toBe(true);
    await userEvent.keyboard('4{Enter}');
    expect((await button('datarecovery.review.submit')).disabled).toBe(true);
    await userEvent.click(screen.getByTestId('data-recovery-ack'));
    await press('datarecovery.review.submit');
    await see('datarecovery.review.expired');
    expect((await button('datarecovery.review.submit')).disabled).toBe(true);

    // Back on the first step the problem is still chosen, so the new code alone is typed. The
    // acknowledgement is kept too: the next submit works without another click on the checkbox.
    await press('datarecovery.review.reverify');
    await userEvent.type(screen.getByTestId('data-recovery-code'), '5678{Enter}');
    // The rejected call leaves the outcome unknown. The check then asks 'recovery.current', and
    // its 'none' means that nothing arrived, which brings back the review with a note.
    bridge.answer({ 'recovery.submit': broken });
    await press('datarecovery.review.submit');
    await press('datarecovery.result.check');
    await see('datarecovery.result.not-submitted');

    // Built from local date parts, so 09:07 is the expected time in any time zone. Month 0 is
    // January.
    const createdAt = new Date(2026, 0, 5, 9, 7).toISOString();
    // A replayed submission ends on the same receipt as a newly created case.
    bridge.answer({ 'recovery.submit': () => ({ state: 'replayed', caseId: 'case-1', createdAt }) });
    await press('datarecovery.review.submit');
    await screen.findByText(lookup('datarecovery.result.time', { time: '2026-01-05 09:07' }));
    const sent = bridge.sent('recovery.submit');
    // The id of the first submission is expected in all three, which marks the later ones as the
    // same application and not as new ones.
    const same = { clientRequestId: sent[0]!.clientRequestId, problemType: 'damaged' };
    expect(sent).toEqual(['1234', '5678', '5678'].map((smsCode) => ({ ...same, smsCode })));
    // Nothing is clicked before this, so it works only if the done button has taken the focus.
    await userEvent.keyboard('{Enter}');
    expect(onExit).toHaveBeenCalledOnce();
  });
});

describe('the verification', () => {
  // Each area has a different state, so rows that got mixed up would show in the comparison.
  const findings: RecoveryFindings = {
    areas: { space: 'incomplete', vault: 'ok', conversation: 'none', cloud: 'unknown' },
    materials: 'pending',
  };
  const rows = () => RECOVERY_AREAS.map((area) => screen.getByTestId(`recovery-area-${area}`).dataset.state);
  const NO_CARD: VaultStatus = { kind: 'card', card: { kind: 'no-card' } };
  // The atom is set from outside React's events, so act makes sure the page has rendered the new
  // status before the test goes on.
  const card = (status: VaultStatus) => act(() => runtime.atoms.get('vault.status').set(status));
  const AWAITED: Answers = { 'recovery.entry': () => ({ state: 'verify', access: 'verified' }) };

  // The runtime exists only once start has run, so the card status is set after the first render.
  function check(status: VaultStatus, answers: Answers = {}) {
    const onExit = start({ ...AWAITED, ...answers });
    card(status);
    return onExit;
  }

  // Follows the card from absent to locked and back. The focus must land on the button of each new
  // step, and the half-typed PIN field must be gone once the card is.
  it('asks for the card, then for its PIN, and forgets what was typed when the card goes', async () => {
    check(NO_CARD);
    await see('datarecovery.verify.connect');
    card({ kind: 'pin-required' });
    expect(await button('settings.hw.verify-pin')).toBe(document.activeElement);
    await press('settings.hw.verify-pin');
    await userEvent.type(await screen.findByLabelText(lookup('pin.verify.field')), '2468');
    card(NO_CARD);
    await see('datarecovery.verify.connect');
    await waitFor(() => expect(screen.queryByLabelText(lookup('pin.verify.field'))).toBeNull());
    expect(await button('activation.action.retry-detect')).toBe(document.activeElement);
  });

  // A lost card that is also retired is treated like no card at all and the page asks for one to
  // be connected, while a card that is merely lost is named as the obstacle.
  it.each<[SpaceStatus, TextKey]>([
    [{ kind: 'multi-card' }, 'drawer.card-status.multiple.detail'],
    [{ kind: 'card-lost' }, 'activation.result.blocked.lost'],
    [{ kind: 'card-lost', retired: true }, 'datarecovery.verify.connect'],
  ])('says what keeps the card from it: %j', async (status, hint) => {
    check({ kind: 'card', card: status });
    await see(hint);
  });

  // Two verifications in a row: the first ends incomplete and turns the start button into one to
  // continue, the second completes and shows the record.
  it('shows what each area gave, and ends with the record on the overview, also without the card', async () => {
    const onExit = check(
      { kind: 'loading' },
      { 'recovery.verify': () => ({ state: 'incomplete', ...findings }) },
    );
    await press('datarecovery.verify.start');
    await see('datarecovery.verify.materials-pending');
    expect(rows()).toEqual(['incomplete', 'ok', 'none', 'unknown']);

    bridge.answer({
      'recovery.verify': () => ({
        state: 'completed',
        record: { caseId: 'case-1', completedAt: null },
        ...findings,
      }),
    });
    await press('datarecovery.verify.continue');
    expect((await screen.findByTestId('recovery-record')).textContent).toContain('case-1');
    // After completion the loss of the card no longer leads back to asking for one. The page says
    // that the record can't be read, and the way to the overview still works.
    card(NO_CARD);
    await see('datarecovery.record.unreadable');
    // The completed answer still carries 'pending' for the materials, but the note about them must
    // not be shown any more.
    expect(screen.queryByText(lookup('datarecovery.verify.materials-pending'))).toBeNull();
    // Starts from another section, so that 'overview' at the end can only come from the button.
    runtime.atoms.get('nav.section').set('settings');
    bridge.answer({
      'nav.request': () => ({ ok: true, kind: 'ungoverned', moduleId: 'overview', snapshotRevision: 1 }),
    });
    await press('datarecovery.verify.back-overview');
    await waitFor(() => expect(onExit).toHaveBeenCalledOnce());
    expect(runtime.atoms.get('nav.section').get()).toBe('overview');
  });

  // Exchanges the card at three moments: after an incomplete result, during a verification that
  // ends incomplete, and during one that completes. The first two must leave each row pending; the
  // last counts in spite of the exchange.
  it('shows nothing as checked for a card that comes back, until all has been', async () => {
    const isReset = async () => {
      await see('datarecovery.verify.title');
      await button('datarecovery.verify.start');
      expect(rows()).toEqual(['pending', 'pending', 'pending', 'pending']);
    };
    // Two separate updates, so the page renders once without a card before the next one arrives.
    const pullAndInsert = () => {
      card(NO_CARD);
      card({ kind: 'loading' });
    };
    check({ kind: 'loading' }, { 'recovery.verify': () => ({ state: 'incomplete', ...findings }) });
    await press('datarecovery.verify.start');
    await button('datarecovery.verify.continue');
    pullAndInsert();
    await isReset();

    // The answer is held back until the card has been exchanged. Arriving late, it must not fill
    // the rows for the card that is there now.
    const late = heldForAll<RecoveryVerifyResult>();
    bridge.answer({ 'recovery.verify': late.ask });
    await press('datarecovery.verify.start');
    pullAndInsert();
    await late.give({ state: 'incomplete', ...findings });
    await isReset();

    // The same order of events, but the answer is 'completed', and that is accepted although the
    // card has left in between.
    const last = heldForAll<RecoveryVerifyResult>();
    bridge.answer({ 'recovery.verify': last.ask });
    await press('datarecovery.verify.start');
    pullAndInsert();
    const record = { caseId: 'case-1', completedAt: null };
    await last.give({ state: 'completed', record, ...findings });
    await see('datarecovery.verify.done');
  });

  // The entry question is answered differently while the verification is held, and the note about
  // the materials has to follow.
  it('says what a long verification waits for, as long as it does', async () => {
    const verification = heldForAll<RecoveryVerifyResult>();
    check({ kind: 'loading' }, { 'recovery.verify': verification.ask });
    bridge.answer({
      'recovery.entry': () => ({ state: 'verify', access: 'verified', materials: 'pending' }),
    });
    await press('datarecovery.verify.start');
    await screen.findByText(lookup('datarecovery.verify.materials-pending'));
    // Nothing is pressed after this change, so the note can go only if the page asks again by
    // itself.
    bridge.answer(AWAITED);
    const isGone = () =>
      expect(screen.queryByText(lookup('datarecovery.verify.materials-pending'))).toBeNull();
    await waitFor(isGone);
  });

  // A verification that ends with 'not-ready' normally makes the entry ask again, which would
  // remount the page and empty the field. Once the card asks for its PIN, the late answer must not
  // do that.
  it('leaves the PIN alone that is being typed when a verification ends that the card had left', async () => {
    const verification = heldForAll<RecoveryVerifyResult>();
    check({ kind: 'loading' }, { 'recovery.verify': verification.ask });
    await press('datarecovery.verify.start');
    card({ kind: 'pin-required' });
    await press('settings.hw.verify-pin');
    const field = await screen.findByLabelText(lookup('pin.verify.field'));
    await userEvent.type(field, '2468');
    await act(() => verification.give({ state: 'not-ready' }));
    // Being still connected shows that it is the same field, not a new one in its place.
    expect([field.isConnected, (field as HTMLInputElement).value]).toEqual([true, '2468']);
  });

  // The card first asks for a new PIN, and that need disappears while the request is still held.
  // The refusal must nevertheless be told before the page goes on to the ordinary PIN check.
  it('tells of a refused new PIN, also once the card turns out to have another', async () => {
    const set = heldForAll<PinResetResult>();
    check({ kind: 'pin-required', newPinDue: true }, { 'settings.completeResetPin': set.ask });
    await waitFor(() => expect(document.activeElement).toBe(screen.getByTestId('rpin-next')));
    // Typed without a click, which relies on the first field having the focus. Tab leads to the
    // repetition and Enter submits.
    await userEvent.keyboard('24681357{Tab}24681357{Enter}');
    card({ kind: 'pin-required' });
    await act(() => set.give({ ok: false, reason: 'failed' }));
    await see('settings.rpin.error.failed');
    // The ordinary check must not push the error aside. It comes back after the reset has been
    // started and cancelled.
    expect(screen.queryByText(lookup('settings.hw.verify-pin'))).toBeNull();
    await press('settings.rpin.start');
    await waitFor(() => expect(document.activeElement).toBe(screen.getByTestId('rpin-sms')));
    await press('common.cancel');
    await button('settings.hw.verify-pin');
  });

  // The verification answers 'not-ready', so the entry asks again. Both an 'unknown' answer and a
  // rejected call must end on the page with the retry.
  it('says so when the service does not answer, and offers no application meanwhile', async () => {
    check({ kind: 'loading' }, { 'recovery.verify': () => ({ state: 'not-ready' }) });
    await button('datarecovery.verify.start');
    // Changed only after the verification page is up, so the first question has found a waiting
    // case and just the second goes unanswered.
    bridge.answer({ 'recovery.entry': () => ({ state: 'unknown' }) });
    await press('datarecovery.verify.start');
    await see('settings.rpin.error.unreachable');
    bridge.answer({ 'recovery.entry': broken });
    await press('activation.action.recheck-recovery');
    await see('settings.rpin.error.unreachable');
    bridge.answer(AWAITED);
    await press('activation.action.recheck-recovery');
    expect(await button('datarecovery.verify.start')).toBe(document.activeElement);
  });
});
