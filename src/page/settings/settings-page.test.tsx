// @vitest-environment jsdom
import { lookup, type TextKey } from '@corvel/i18n';
import type { Runtime } from '@corvel/page-runtime';
import { RuntimeProvider, useAtomValue } from '@corvel/page-runtime/react';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { StrictMode } from 'react';
import { afterEach, describe, expect, it } from 'vitest';
import type { AccountActionResult } from '#shared/account';
import type { MyProfileRead } from '#shared/profile';
import type { CardLossView, PinResetSmsResult, UnbindThisPcResult } from '#shared/settings';
import { siteUrl } from '#shared/site-links';
import type { SpaceStatus } from '#shared/space';
import { INITIAL_UPDATE_STATE } from '#shared/update';
import type { VaultStatus } from '#shared/vault';
import { requestSettingsItem, resetActivationSignals, SnackbarStack } from '../kit';
import { type Answers, BridgeStandIn } from '../runtime/bridge-stand-in';
import { createClientRuntime } from '../runtime/create-client-runtime';
import { heldForAll } from '../runtime/held-answer';
import { SETTINGS_ANSWERS } from './sample-settings';
import { SettingsPage } from './settings-page';

const PIN = '11112222';
const NEW_PIN = '33334444';
const VERIFIED: SpaceStatus = { kind: 'not-open' };
const OPEN: SpaceStatus = { kind: 'open', drive: 'M:', capacity: null };
const NEW_PIN_DUE = { kind: 'pin-required', newPinDue: true } as const;
/**
 * Fits both status types, because the tests set it on vault.status as well as on space.status.
 */
const PIN_REQUIRED: SpaceStatus & VaultStatus = { kind: 'pin-required' };
const NO_CARD: SpaceStatus = { kind: 'no-card' };

/**
 * Replaced by each call of show, and read by the helpers below, so a test has to call show before
 * it uses them.
 */
let bridge: BridgeStandIn;
let runtime: Runtime;

// Unmounts first, so that no mounted page reacts to the reset. The signals take no runtime and so
// outlive the one that show makes, and without the reset a request could reach the next test.
afterEach(() => {
  cleanup();
  resetActivationSignals();
});

/** The settings, for as long as the rail hasn't led elsewhere. */
function Module() {
  return useAtomValue(runtime.atoms.get('nav.section')) === 'settings' && <SettingsPage />;
}

/** Does it, and lets every answer arrive that isn't held back. */
async function step(action: () => unknown) {
  // `void` drops what the action returns. A promise handed back here would turn this into an
  // asynchronous act that nobody awaits.
  act(() => void action());
  // A timer fires after the promise callbacks already queued, so chains of settled answers run to
  // their end first, and act applies the state changes they cause.
  await act(() => new Promise((resolve) => setTimeout(resolve)));
}

/**
 * Mounts the page at one item, with the given card status and with `answers` laid over the
 * successful ones. The bridge is installed and the atoms are set before the render, so the first
 * render already sees them. StrictMode runs initialisers and effects twice in development, so
 * every test that uses this also checks that the page bears it.
 */
async function show(item: string, status: SpaceStatus, answers: Answers = {}) {
  bridge = new BridgeStandIn({ ...SETTINGS_ANSWERS, ...answers }).install();
  runtime = createClientRuntime();
  runtime.atoms.get('account.state').set({ authState: 'Authenticated', maskedPhone: '138****0001' });
  runtime.atoms.get('space.status').set(status);
  runtime.atoms.get('nav.section').set('settings');
  // Asked for before the page exists, so this goes through takeSettingsItem in the page's initial
  // state. Later calls reach a mounted page through useSettingsItem instead.
  requestSettingsItem(item);
  await step(() =>
    render(
      <StrictMode>
        <RuntimeProvider runtime={runtime}>
          <SnackbarStack>
            <Module />
          </SnackbarStack>
        </RuntimeProvider>
      </StrictMode>,
    ),
  );
}

/**
 * Changes the atom alone. What the bridge answers stays as it was, so a test that needs both to
 * change must also call bridge.answer.
 */
const cardIs = (status: SpaceStatus) => step(() => runtime.atoms.get('space.status').set(status));
const press = (testId: string) => step(() => screen.getByTestId(testId).click());
/**
 * Bears absence, unlike press and textOf, which throw when the element is missing.
 */
const there = (testId: string) => screen.queryByTestId(testId) !== null;
const textOf = (testId: string) => screen.getByTestId(testId).textContent;
/**
 * Searches the whole body, so dialogs and snackbars outside the page count too.
 */
const says = (key: TextKey) => document.body.textContent.includes(lookup(key));
const selected = () => screen.getByTestId('settings-page').dataset.item;

/** By test id or element id. */
function fill(values: Record<string, string>) {
  for (const [id, value] of Object.entries(values)) {
    // Sets the whole text in one change event, as a paste would, so filters on the input see the
    // complete value at once.
    fireEvent.change(screen.queryByTestId(id) ?? document.getElementById(id)!, { target: { value } });
  }
}

describe('the frame', () => {
  it('shows the item that is asked for, before and while it is there', async () => {
    await show('pin', VERIFIED);
    // With a verified card the PIN item needs nothing from the bridge to show itself.
    expect(bridge.requests).toEqual([]);
    // A name that every plain object inherits. It passes for an item if ids are looked up on an
    // object without care, and must leave the selection alone.
    await step(() => requestSettingsItem('constructor'));
    expect(selected()).toBe('pin');
    // The group's breadcrumb leads to the first item of that group, which is 'card' here.
    await step(() => screen.getByRole('button', { name: lookup('settings.v12.group.card-pc') }).click());
    expect(selected()).toBe('card');

    expect(there('settings-dot-update')).toBe(false);
    await step(() => runtime.atoms.get('update.state').set({ ...INITIAL_UPDATE_STATE, phase: 'ready' }));
    expect(there('settings-dot-update')).toBe(true);
    await step(() => requestSettingsItem('update'));
    await press('upd-install');
    expect(bridge.requests.at(-1)).toBe('update.install');
  });

  // Walks from the credentials through phone, code and new password up to the sent reset, and
  // returns with its answer still held. The caller decides when and how the reset ends, and can
  // leave the page or switch items before that.
  async function beginReset(status: SpaceStatus) {
    const reset = heldForAll<AccountActionResult>();
    await show('credentials', status, {
      'account.verifyRecoverSms': () => ({ ok: true, expiresInSeconds: 600 }),
      'account.resetPassword': reset.ask,
    });
    await press('acct-reset-password');
    await press('reset-continue');
    fill({ 'recover-phone-input': '13800000001', 'recover-sms-input': '123456' });
    await press('recover-continue');
    fill({ 'recover-password-input': 'abcd1234', 'recover-confirm-input': 'abcd1234' });
    await press('recover-reset');
    return reset;
  }

  it('leads the keyboard on to the way back of a lost card, which stays in its place', async () => {
    const loss = heldForAll<CardLossView>();
    await show('loss', { kind: 'card-lost' }, { 'settings.lossState': loss.ask });
    // The status of the card is enough to show the way back and focus it, while the answer on the
    // loss is still held. When that answer then says the same, the text must not change under the
    // user.
    expect(document.activeElement).toBe(screen.getByTestId('lost-recover-start'));
    const told = textOf('settings-loss');
    await loss.give({ kind: 'lost' });
    expect(textOf('settings-loss')).toBe(told);
  });

  it('keeps a password reset that is under way, and lets go of one that has failed', async () => {
    const reset = await beginReset(VERIFIED);
    await press('settings-nav-loss');
    await step(() => requestSettingsItem('update'));
    // The selection follows the request although the recovery still fills the pane, so the list
    // marks 'update' beside a reset that stays visible.
    expect([selected(), there('settings-reset')]).toEqual(['update', true]);
    // A failure by network ends the waiting without finishing the recovery, so the next selection
    // closes it.
    await reset.give({ ok: false, reason: 'network' });
    await step(() => requestSettingsItem('about'));
    expect([there('settings-reset'), there('settings-about')]).toEqual([false, true]);
  });

  // One row for each branch of resetNotice: success, an unknown outcome and a plain failure.
  it.each<[AccountActionResult, TextKey]>([
    [{ ok: true }, 'auth.recover.success-hint'],
    [{ ok: false, reason: 'unknown' }, 'auth.recover.unknown-line2'],
    [{ ok: false, reason: 'network' }, 'auth.recover.error.reset-failed'],
  ])('tells of a reset that ends with %j after the settings were left', async (result, told) => {
    const reset = await beginReset(VERIFIED);
    // Unmounts the page but not the SnackbarStack around it, which is where followReset must then
    // put the result.
    await step(() => runtime.atoms.get('nav.section').set('vault'));
    await reset.give(result);
    expect([there('settings-page'), says(told)]).toEqual([false, true]);
  });

  // An open space makes the sign-out ask first, so the question is there and 0 requests are sent.
  // With the space not open there is no question and 1 request has gone out.
  it.each([
    [OPEN, true],
    [VERIFIED, false],
  ])('after a reset signs out, and tells when it cannot; with %j it asks first: %s', async (status, asks) => {
    await (await beginReset(status)).give({ ok: true });
    bridge.answer({ 'settings.logout': () => ({ ok: false, reason: 'space-close-failed' }) });
    // Selecting another item doesn't close a finished reset, so its button is still there to be
    // pressed next.
    await press('settings-nav-loss');
    await press('recover-back-to-login');
    expect([says('quitguard.detail'), bridge.sent('settings.logout').length]).toEqual([asks, asks ? 0 : 1]);
    if (asks) await press('logout-confirm');
    expect(says('settings.acct.logout.failed')).toBe(true);
    // A failed sign-out leaves the finished reset on screen, from where it can be tried again.
    expect(there('recover-success')).toBe(true);
  });
});

describe('the account', () => {
  it('asks nothing of a card that is not verified, and drops what comes after it was pulled', async () => {
    // One held answer serves both askings: it comes too late for the first verification, and is
    // there for the second.
    const named = heldForAll<{ handle: string }>();
    await show('account-info', NO_CARD, { 'settings.accountHandle': named.ask });
    expect(bridge.requests).toEqual([]);
    await cardIs(VERIFIED);
    await cardIs(NO_CARD);
    // The card is gone by now, so the handle must not appear, although it was asked for while the
    // card was verified.
    await named.give({ handle: '2048613975' });
    expect([textOf('acct-handle'), there('acct-copy')]).toEqual(['—', false]);
    await cardIs(VERIFIED);
    // Ten digits are shown in groups of three, three and four.
    expect(textOf('acct-handle')).toBe('204 861 3975');
  });

  it('waits with the profile for the conversations to open, but not for ones that cannot', async () => {
    // 'not-ready' alone doesn't tell whether waiting helps. The conversation status decides: at
    // first it shows loading, and 'read-failed' turns the same answer into an error.
    const notReady = (): MyProfileRead => ({ ok: false, reason: 'not-ready' });
    await show('profile', VERIFIED, { 'conversation.myProfile': notReady });
    const conversations = runtime.atoms.get('conversation.status');
    expect([textOf('acct-note'), there('acct-edit-profile')]).toEqual([
      lookup('settings.v12.loading'),
      false,
    ]);
    await step(() => conversations.set({ kind: 'read-failed' }));
    expect(textOf('acct-note')).toBe(lookup('settings.acct.read-failed'));

    bridge.answer(SETTINGS_ANSWERS);
    await step(() => conversations.set({ kind: 'ready', revision: 1 }));
    // The sample profile has a null department, and its row is left out rather than shown blank.
    expect([textOf('acct-profile-name'), there('acct-profile-department')]).toEqual(['林晓', false]);
    await press('acct-edit-profile');
    expect(there('profile-page')).toBe(true);
    // An item asked for from elsewhere closes the profile editor, just as a click in the list
    // does.
    await step(() => requestSettingsItem('about'));
    expect(there('profile-page')).toBe(false);
  });
});

describe('the PIN', () => {
  async function change() {
    fill({ 'pin-field-current': PIN, 'pin-field-next': NEW_PIN, 'pin-field-confirm': NEW_PIN });
    await press('pin-submit');
  }

  it('empties the form, names the tries left, and forgets that with the card', async () => {
    await show('pin', VERIFIED, {
      'settings.changePin': () => ({ ok: false, reason: 'wrong-pin', remaining: 2 }),
    });
    await change();
    expect(bridge.sent('settings.changePin')).toEqual([{ currentPin: PIN, newPin: NEW_PIN }]);
    expect(textOf('pin-result')).toBe('PIN不正确，请检查后重试。 还可尝试 2 次。');
    // The emptied form starts again at the current PIN, so the user can type without reaching for
    // the field.
    expect(document.activeElement).toBe(screen.getByTestId('pin-field-current'));
    expect([...document.querySelectorAll('input')].map(({ value }) => value)).toEqual(['', '', '']);
    await cardIs(NO_CARD);
    expect(there('pin-result')).toBe(false);
  });

  it('says that a change is in doubt until a PIN has been accepted', async () => {
    // A rejected request doesn't tell whether the card took the new PIN, so the result is
    // 'unknown' rather than failed.
    await show('pin', VERIFIED, { 'settings.changePin': () => Promise.reject(new Error('gone')) });
    await change();
    // Asking for a PIN settles nothing, so the doubt stays on screen. The verified status that
    // follows shows that a PIN was accepted, and removes it.
    await cardIs(PIN_REQUIRED);
    expect(screen.getByTestId('pin-result').dataset.reason).toBe('unknown');
    await cardIs(VERIFIED);
    expect(there('pin-result')).toBe(false);
  });

  it('sends one code for two presses, and invites no old PIN while the new one is due', async () => {
    const code = heldForAll<PinResetSmsResult>();
    await show('pin', PIN_REQUIRED, { 'settings.resetPinSms': code.ask });
    await press('rpin-start');
    await press('rpin-get-code');
    // Pressed while the first request is still held, so it must not send another.
    await press('rpin-get-code');
    await code.give({ ok: true, cooldownSec: 0 });
    expect(bridge.sent('settings.resetPinSms')).toHaveLength(1);
    // A cooldown of 0 in the answer still gives a wait of about a minute. The pattern takes 50 to
    // 60, so a slow run passes.
    expect(textOf('rpin-get-code')).toMatch(/^(60|5\d) 秒后重发$/);

    await press('rpin-reset');
    expect([says('settings.rpin.error.sms-required'), says('settings.rpin.error.password-required')]).toEqual(
      [true, true],
    );
    // The code field keeps digits and cuts at six: '12a 34567' becomes '1234567' and then
    // '123456'. The password goes out as typed, with its leading space.
    fill({ 'rpin-sms': '12a 34567', 'rpin-password': ' secret' });
    await cardIs(NEW_PIN_DUE);
    await press('rpin-reset');
    expect(bridge.sent('settings.resetPin')).toEqual([{ smsCode: '123456', password: ' secret' }]);
    expect(there('pin-verify')).toBe(false);

    // Pulling the card leaves the form for the new PIN in place, with a note that there is no
    // card.
    await cardIs(NO_CARD);
    expect([says('settings.hw.no-card'), there('rpin-set')]).toEqual([true, true]);
    await cardIs(NEW_PIN_DUE);
    fill({ 'rpin-next': NEW_PIN, 'rpin-confirm': NEW_PIN });
    // The status no longer says that a new PIN is due, yet the form begun before must stay usable
    // until it is sent.
    await cardIs(PIN_REQUIRED);
    await press('rpin-set');
    expect([there('rpin-success'), there('pin-verify')]).toEqual([true, true]);
  });

  it('asks for the new PIN wherever the old one was asked for, and resets once more if need be', async () => {
    await show('pin', NEW_PIN_DUE, { 'settings.completeResetPin': () => ({ ok: false, reason: 'failed' }) });
    await press('settings-nav-card');
    expect(there('hw-verify-pin')).toBe(false);
    await press('card-way');
    // A further reset is offered after a failed attempt, not from the start.
    expect([there('pin-verify'), there('rpin-again')]).toEqual([false, false]);

    // Another computer has given the card a PIN meanwhile.
    fill({ 'rpin-next': NEW_PIN, 'rpin-confirm': NEW_PIN });
    await press('rpin-set');
    await press('rpin-again');
    expect([there('rpin-sms'), there('pin-verify')]).toEqual([true, false]);
    await press('rpin-cancel');
    expect(there('rpin-set')).toBe(true);
  });

  it('can be entered, reset and not changed while an unknown file keeps the drive shut', async () => {
    // This space status says nothing of the PIN, so what the page shows about it has to come from
    // vault.status.
    await show('pin', { kind: 'old-file' });
    const vaultIs = (status: VaultStatus) => step(() => runtime.atoms.get('vault.status').set(status));
    await vaultIs(PIN_REQUIRED);
    expect([there('pin-verify'), there('rpin-start'), there('pin-form')]).toEqual([true, true, false]);
    await press('settings-nav-card');
    expect(textOf('hw-pin-status')).toBe(lookup('settings.hw.pin-required'));
    // The space status is still 'old-file' here. The vault alone turns the PIN to verified.
    await vaultIs({ kind: 'ready', empty: true });
    expect(textOf('hw-pin-status')).toBe(lookup('settings.hw.pin.verified'));
  });

  it('closes the form for a forgotten PIN when the card locks', async () => {
    await show('pin', PIN_REQUIRED);
    await press('rpin-start');
    await cardIs({ kind: 'pin-locked' });
    expect(there('rpin-locked')).toBe(true);
    // The form doesn't come back by itself: the user is led to the start of the reset again.
    await cardIs(PIN_REQUIRED);
    expect(there('rpin-start')).toBe(true);
  });
});

describe('unbinding this computer', () => {
  it.each<[UnbindThisPcResult, TextKey]>([
    [{ ok: false, reason: 'pin-wrong', remaining: 2 }, 'activation.pin.wrong'],
    [{ ok: true, pendingServerRevoke: true }, 'settings.unpc.pending'],
  ])('tells of %j although the verification has ended', async (result, told) => {
    const unbinding = heldForAll<UnbindThisPcResult>();
    await show('computers', OPEN, { 'settings.unbindThisPc': unbinding.ask });
    await press('unbind-pc-start');
    expect(says('quitguard.detail')).toBe(true);
    // Seven digits are one too few. Confirming them sends nothing, so the single request found
    // below carries the full PIN of eight.
    fill({ 'unbind-pc-pin': '1234567' });
    await press('unbind-pc-confirm');
    fill({ 'unbind-pc-pin': PIN });
    await press('unbind-pc-confirm');
    expect(bridge.sent('settings.unbindThisPc')).toEqual([{ pin: PIN }]);

    // The verification ends while the answer is held, which takes the list and the PIN field away.
    // The result must be told all the same.
    await cardIs(PIN_REQUIRED);
    await unbinding.give(result);
    expect([says(told), there('pc-list'), there('unbind-pc-pin')]).toEqual([true, false, false]);
    await cardIs(VERIFIED);
    // The field returns after a wrong PIN, for another try, and stays away once the unbinding has
    // gone through.
    expect([says(told), there('unbind-pc-pin')]).toEqual([true, !result.ok]);
  });

  it('is not offered where five other computers hold the card', async () => {
    // Spreading the string gives five ids. None is the current computer, so the card's places are
    // taken by others.
    const computers = [...'abcde'].map((id) => ({ id, name: null, current: false }));
    await show('computers', VERIFIED, { 'settings.authorizedPcs': () => ({ kind: 'known', computers }) });
    expect([there('pc-limit'), there('unbind-pc')]).toEqual([true, false]);
  });
});

describe('a lost card', () => {
  it('follows the card, and asks anew for a confirmation that the card has interrupted', async () => {
    await show('loss', VERIFIED);
    const state = heldForAll<CardLossView>();
    bridge.answer({ 'settings.lossState': state.ask });
    await cardIs(NO_CARD);
    // With no card and no answer yet, the report is unavailable. It can be started once the state
    // comes as 'reportable'.
    expect(there('lost-report-unavailable')).toBe(true);
    await state.give({ kind: 'reportable' });
    await press('lost-report-start');

    bridge.answer(SETTINGS_ANSWERS);
    // The card's return interrupts the open confirmation. When it is gone again, the start is
    // offered and the confirmation must be opened anew.
    await cardIs(PIN_REQUIRED);
    bridge.answer({ 'settings.lossState': state.ask });
    await cardIs(NO_CARD);
    expect([there('lost-report-start'), there('lost-report-confirm')]).toEqual([true, false]);
  });

  it('is found reported at the second press, when the first one’s answer got lost', async () => {
    await show('loss', NO_CARD, {
      'settings.lossState': () => ({ kind: 'reportable' }),
      'settings.lossReport': () => ({ ok: false, reason: 'unreachable' }),
    });
    await press('lost-report-start');
    await press('lost-report-confirm');
    expect(says('settings.rpin.error.unreachable')).toBe(true);
    // Stands for a first report that did arrive: the state is now 'lost' and a repeat is refused
    // as 'already-lost', which must count as done rather than as an error.
    bridge.answer({
      'settings.lossState': () => ({ kind: 'lost' }),
      'settings.lossReport': () => ({ ok: false, reason: 'already-lost' }),
    });
    await press('lost-report-confirm');
    expect([there('lost-report-done'), there('lost-recover-start')]).toEqual([true, true]);
  });

  // After an adoption with no answer, what is still available decides: false means that it was
  // done, true that it failed, and null leaves it unknown. Without a card it is unknown whatever
  // the answer.
  it.each([
    [VERIFIED, false, 'datarecovery.adopt.done'],
    [VERIFIED, true, 'datarecovery.adopt.failed'],
    [VERIFIED, null, 'datarecovery.adopt.unknown'],
    [NO_CARD, false, 'datarecovery.adopt.unknown'],
  ] as const)('settles a doubtful adoption by looking: %j, left %s', async (status, available, told) => {
    await show('loss', VERIFIED, {
      'activation.adoptStatus': () => ({ available: true }),
      'activation.adoptLocalData': () => Promise.reject(new Error('gone')),
    });
    await press('loss-adopt-action');
    bridge.answer({ 'activation.adoptStatus': () => ({ available }) });
    await cardIs(status);
    // The second press looks and doesn't adopt again, hence the count of 1 below.
    await press('loss-adopt-action');
    expect([says(told), bridge.sent('activation.adoptLocalData').length]).toEqual([true, 1]);
  });
});

describe('support', () => {
  it('exports what the preview shows, whatever has changed since', async () => {
    await show('support-info', OPEN, { 'app.exportSupportInfo': () => ({ state: 'cancelled' }) });
    await press('support-preview-btn');
    // Pulling the card after the preview was built must not alter what is exported, so both checks
    // still read 'ok' below.
    await cardIs(NO_CARD);
    await press('support-export');
    // Cancelling is neither success nor failure: the preview stays open and no result is shown.
    expect([there('support-preview'), there('support-result')]).toEqual([true, false]);
    bridge.answer(SETTINGS_ANSWERS);
    await press('support-export');
    const [first, second] = bridge.sent('app.exportSupportInfo');
    expect(second).toEqual(first);
    expect(second).toMatchObject({ appVersion: '1.2.0', checks: { card: 'ok', space: 'ok' } });
    expect([there('support-preview'), says('settings.info.support.saved')]).toEqual([false, true]);
  });

  it('builds no preview without the version', async () => {
    await show('support-info', OPEN, { 'app.getVersion': () => '' });
    await press('support-preview-btn');
    expect([there('support-preview'), says('settings.info.support.failed')]).toEqual([false, true]);
  });

  it('names the address that no browser has opened', async () => {
    await show('legal', NO_CARD, { 'app.openSiteLink': () => false });
    await press('site-terms');
    expect(screen.getByTestId('snackbar-stack').textContent).toContain(siteUrl('terms'));
  });

  it('shows one licence at a time', async () => {
    await show('third-party', NO_CARD);
    const buttons = await screen.findAllByText(lookup('settings.info.third.show'));
    // Opening the second licence closes the first, so one region is left.
    for (const button of buttons.slice(0, 2)) fireEvent.click(button);
    expect(screen.getAllByRole('region').map((text) => text.getAttribute('aria-label'))).toEqual([
      'react-dom',
    ]);
  });
});
