// @vitest-environment jsdom
import { FACTORY_PIN } from '@corvel/card-defaults';
import { lookup, type TextKey } from '@corvel/i18n';
import type { Runtime } from '@corvel/page-runtime';
import { RuntimeProvider } from '@corvel/page-runtime/react';
import { type CardPresenceView, INITIAL_CARD_PRESENCE_VIEW } from '@corvel/shell-contract/card-presence';
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { StrictMode } from 'react';
import { afterEach, describe, expect, it, vi } from 'vitest';
import type {
  ActivateResult,
  ActivationDetectResult,
  BuildSpaceResult,
  PinEntryResult,
} from '#shared/activation';
import { type Answers, BridgeStandIn } from '../runtime/bridge-stand-in';
import { createClientRuntime } from '../runtime/create-client-runtime';
import { heldForAll } from '../runtime/held-answer';
import { ActivationWizard } from './activation-wizard';
import { SETUP_ANSWERS, WORKSPACE, withCard } from './setup-answers';
import type { ActivationWizardPage } from './wizard-pages';

const NO_CARD = INITIAL_CARD_PRESENCE_VIEW;
const TWO_CARDS: CardPresenceView = { ...NO_CARD, connection: 'multi-card', multiCardCount: 2 };
const PIN = '24681357';

let bridge: BridgeStandIn;
let runtime: Runtime;
let setPresence: (presence: CardPresenceView) => void;
afterEach(async () => {
  cleanup();
  await runtime.destroy();
});

function start(page: ActivationWizardPage, answers: Answers = {}, presence = withCard('A')) {
  bridge = new BridgeStandIn({ ...SETUP_ANSWERS, ...answers }).install();
  runtime = createClientRuntime();
  const exits = { onExit: vi.fn(), onVerifyData: vi.fn() };
  const wizard = (now: CardPresenceView) => (
    <RuntimeProvider runtime={runtime}>
      <ActivationWizard initialPage={page} presence={now} {...exits} />
    </RuntimeProvider>
  );
  const { rerender } = render(wizard(presence), { wrapper: StrictMode });
  setPresence = (now) => rerender(wizard(now));
  return exits;
}

const broken = () => Promise.reject(new Error('broken'));
const see = (key: TextKey) => screen.findByText(lookup(key));
const press = async (key: TextKey) =>
  userEvent.click(await screen.findByRole('button', { name: lookup(key) }));
const count = (method: string) => bridge.requests.filter((asked) => asked === method).length;
const pinInput = () => document.getElementById('activation-pin-input') as HTMLInputElement;
const currentStep = () => document.querySelector('[aria-current="step"]')?.textContent;
const isIn = (testId: string, name: string, value: string) =>
  waitFor(() => expect(screen.getByTestId(testId).getAttribute(`data-${name}`)).toBe(value));
const phaseIs = (phase: string) => isIn('activation-activate', 'phase', phase);

/** The field has the focus by itself. */
async function enterPin(keys: string) {
  await screen.findByTestId('activation-pin-form');
  await userEvent.keyboard(`${keys}{Enter}`);
}

describe('the card', () => {
  it.each<[ActivationDetectResult, TextKey]>([
    [{ outcome: 'belongs-to-another-user' }, 'activation.result.other-user.desc'],
    [
      { outcome: 'account-has-other-card', cardTail: '1', notReplacement: true },
      'datarecovery.replace.not-this-card',
    ],
    [{ outcome: 'lost-or-blocked', blockedReason: 'retired' }, 'activation.result.blocked.retired'],
    [
      { outcome: 'unrecognized', unrecognizedReason: 'needs-reset' },
      'activation.result.unrecognized.needs-reset',
    ],
  ])('is refused as %j until another look finds it usable', async (result, text) => {
    start('connect', { 'activation.detect': () => result });
    await see(text);
    setPresence({ ...withCard('A'), cardState: 'present-querying' });
    setPresence(withCard('A'));
    await see(text);
    expect(count('activation.detect')).toBe(1);
    bridge.answer(SETUP_ANSWERS);
    await userEvent.keyboard('{Enter}');
    await see('activation.pin.set.title');
  });

  it('is never given the answer about the one before it', async () => {
    const first = heldForAll<ActivationDetectResult>();
    start('connect', { 'activation.detect': first.ask });
    await isIn('activation-connect', 'status', 'checking');
    setPresence(NO_CARD);
    await isIn('activation-connect', 'status', 'removed');
    bridge.answer({ 'activation.detect': broken });
    setPresence(withCard('B'));
    await first.give({ outcome: 'belongs-to-another-user' });
    await isIn('activation-detect-result', 'outcome', 'unknown');
  });

  it.each([
    ['pulled', NO_CARD, 'removed'],
    ['joined by another', TWO_CARDS, 'multiple'],
  ])('ends the run when it is %s, and what answers late leads nowhere', async (_case, presence, status) => {
    const activation = heldForAll<ActivateResult>();
    start('activate', { 'activation.activate': activation.ask }, NO_CARD);
    setPresence(withCard('A'));
    await phaseIs('running');
    setPresence(presence);
    await activation.give({ ok: false, reason: 'pin-expired' });
    await isIn('activation-connect', 'status', status);
    expect(count('activation.reset')).toBe(1);
  });

  it('that is the account’s already goes from its PIN straight to the activation', async () => {
    start('connect', {
      'activation.detect': () => ({ outcome: 'already-current-account', cardTail: '4821' }),
      'activation.preparePin': () => ({ ok: true, mode: 'verify' }),
    });
    await enterPin(PIN);
    await phaseIs('guide');
    expect([count('activation.recoveryDisclosure'), count('activation.activate')]).toEqual([0, 1]);
  });

  it('that is somebody else’s is forgotten, and setup is back at its start', async () => {
    const { onExit } = start('confirm');
    await press('activation.action.not-mine');
    expect(count('activation.reset')).toBe(1);
    await press('activation.action.later');
    expect([count('activation.reset'), onExit.mock.calls.length]).toEqual([2, 1]);
  });
});

describe('the PIN', () => {
  it.each<[string, TextKey[], string]>([
    ['', ['activation.pin.error.set-required', 'activation.pin.error.confirm-required'], 'card-pin'],
    ['1234567a{Tab}1234567a', ['activation.pin.error.format'], 'card-pin'],
    [`${FACTORY_PIN}{Tab}${FACTORY_PIN}`, ['activation.pin.error.factory'], 'card-pin'],
    [`${PIN}{Tab}11112222`, ['activation.pin.error.mismatch'], 'card-pin-confirm'],
  ])('"%s" never reaches the card', async (keys, errors, focused) => {
    start('pin');
    await enterPin(keys);
    for (const error of errors) await see(error);
    expect(document.activeElement?.getAttribute('name')).toBe(focused);
    expect([count('activation.preparePin'), count('activation.setPin')]).toEqual([1, 0]);
  });

  it.each<[Exclude<PinEntryResult, { ok: true }>['reason'], TextKey]>([
    ['not-factory', 'activation.pin.verify.title'],
    ['failed', 'activation.pin.set-failed'],
  ])('is asked for anew, in an empty field, after "%s"', async (reason, text) => {
    start('pin', { 'activation.setPin': () => ({ ok: false, reason }) });
    await enterPin(`${PIN}{Tab}${PIN}`);
    await see(text);
    expect([pinInput().value, document.activeElement]).toEqual(['', pinInput()]);
  });

  it('that the card may have taken is looked for, not set again; wrong ones are counted to the end', async () => {
    start('pin', { 'activation.setPin': () => ({ ok: false, reason: 'unknown' }) });
    await enterPin(`${PIN}{Tab}${PIN}`);
    bridge.answer({
      'activation.preparePin': () => ({ ok: true, mode: 'verify', attemptUsed: true }),
      'activation.verifyPin': () => ({ ok: false, reason: 'wrong', remainingAttempts: 1 }),
    });
    await press('activation.action.check-pin');
    await see('activation.pin.attempt-used');
    await enterPin('11112222');
    await screen.findByText(lookup('activation.pin.wrong') + lookup('activation.pin.remaining', { n: 1 }));
    bridge.answer({ 'activation.verifyPin': () => ({ ok: false, reason: 'locked' }) });
    await enterPin('33334444');
    await isIn('activation-pin', 'mode', 'locked');
    expect(bridge.sent('activation.verifyPin')).toEqual([{ pin: '11112222' }, { pin: '33334444' }]);
    expect(count('activation.setPin')).toBe(1);
  });
});

it('asks for consent when the service can’t say, and goes on only once it is recorded', async () => {
  start('disclose', {
    'activation.recoveryDisclosure': broken,
    'activation.confirmRecoveryDisclosure': broken,
  });
  const box = await screen.findByTestId('activation-recovery-ack');
  await press('activation.recovery.continue');
  expect(count('activation.confirmRecoveryDisclosure')).toBe(0);
  await userEvent.click(box);
  await press('activation.recovery.continue');
  await see('activation.recovery.save-failed');
  bridge.answer(SETUP_ANSWERS);
  await press('activation.recovery.continue');
  await screen.findByText('•••• 4821');
});

describe('the activation', () => {
  const buttons = () =>
    [...screen.getByTestId('activation-activate').querySelectorAll('button')].map(
      (button) => button.textContent,
    );
  const BACK = 'activation.action.back-intro';

  it.each<[ActivateResult, string, TextKey[]]>([
    [
      { ok: false, reason: 'failed', retryable: true },
      'failed',
      ['activation.action.continue-activate', BACK],
    ],
    [{ ok: false, reason: 'failed', retryable: false }, 'failed', [BACK]],
    [{ ok: false, reason: 'unknown' }, 'unknown', ['activation.action.check-activation', BACK]],
    [{ ok: false, reason: 'computer-limit' }, 'computer', [BACK]],
    [{ ok: false, reason: 'locked' }, 'locked', [BACK]],
  ])('answered %j offers only what is safe', async (answer, phase, offered) => {
    start('activate', { 'activation.activate': () => answer });
    await phaseIs(phase);
    expect(buttons()).toEqual(offered.map((key) => lookup(key)));
  });

  it.each<[BuildSpaceResult, string, TextKey[]]>([
    [{ ok: false, reason: 'too-small' }, 'too-small', ['activation.action.recheck-space']],
    [
      { ok: false, reason: 'failed', retryable: true },
      'space-failed',
      ['activation.action.build-space', BACK],
    ],
    [{ ok: false, reason: 'conflict' }, 'space-conflict', [BACK]],
    [{ ok: false, reason: 'unknown' }, 'space-unknown', [BACK]],
  ])('with a build answered %j offers only what is safe', async (answer, phase, offered) => {
    start('activate', { 'activation.buildSpace': () => answer });
    await press('activation.action.build-space');
    await phaseIs(phase);
    expect(buttons()).toEqual(offered.map((key) => lookup(key)));
  });

  it('shows its step, and comes back after a PIN that has expired', async () => {
    const activation = heldForAll<ActivateResult>();
    start('activate', {
      'activation.activate': activation.ask,
      'activation.preparePin': () => ({ ok: true, mode: 'verify' }),
    });
    await screen.findByText(lookup('activation.activate.step.activate'));
    bridge.answer({ 'activation.activate': () => ({ ok: true }) });
    await activation.give({ ok: false, reason: 'pin-expired' });
    await enterPin(PIN);
    await phaseIs('guide');
  });

  it('builds a changed proposal only after a second yes, and collects a missing consent at the end', async () => {
    const smaller = { capacityGb: 20, drive: 'N:' };
    const { onExit } = start('activate', {
      'activation.buildSpace': () => ({ ok: false, reason: 'changed', ...smaller }),
      'activation.recoveryReadiness': () => ({ state: 'not-ready', missing: ['consent'] }),
    });
    await press('activation.action.build-space');
    await see('activation.space.changed');
    bridge.answer({ 'activation.buildSpace': (workspace) => ({ ok: true, workspace }) });
    await userEvent.keyboard('{Enter}');
    await userEvent.click(await screen.findByTestId('activation-recovery-ack'));
    expect(bridge.sent('activation.buildSpace')).toEqual([WORKSPACE, smaller]);

    bridge.answer({
      'activation.recoveryReadiness': () => ({ state: 'not-ready', missing: ['consent', 'keys'] }),
    });
    await press('activation.recovery.continue');
    await phaseIs('recovery-not-ready');
    expect(screen.queryByText(lookup('activation.complete.recovery'))).toBeNull();
    expect(currentStep()).toContain(lookup('activation.stage.activate'));
    bridge.answer(SETUP_ANSWERS);
    await press('activation.action.recheck-recovery');
    await phaseIs('complete');
    expect(currentStep()).toBeUndefined();
    await userEvent.keyboard('{Enter}');
    expect(onExit).toHaveBeenCalledOnce();
  });

  it.each([
    [false, 'guide'],
    [true, 'adopt-failed'],
    [null, 'adopt-unknown'],
  ])('looks an unknown adoption up instead of repeating it: available %s', async (available, phase) => {
    start('activate', {
      'activation.activate': () => ({ ok: true, localData: 'adoptable' }),
      'activation.adoptLocalData': broken,
      'activation.adoptStatus': () => ({ available }),
    });
    await press('datarecovery.adopt.accept');
    await phaseIs('adopt-unknown');
    expect(buttons()).toEqual([lookup('datarecovery.adopt.check')]);
    await userEvent.keyboard('{Enter}');
    await phaseIs(phase);
    expect([count('activation.adoptLocalData'), count('activation.adoptStatus')]).toEqual([1, 1]);
    expect(document.activeElement?.tagName).toBe('BUTTON');
  });
});

it('opens the drive of an earlier card without proposing it, and says whose data it holds now', async () => {
  start('activate', {
    'activation.activate': () => ({ ok: true, localData: 'adoptable' }),
    'activation.adoptLocalData': () => ({ ok: true }),
    'activation.precheckSpace': () => ({ kind: 'ok', ...WORKSPACE, existing: true }),
  });
  await press('datarecovery.adopt.accept');
  await see('datarecovery.adopt.done');
  await phaseIs('complete');
  expect(bridge.sent('activation.buildSpace')).toEqual([WORKSPACE]);
});

it('takes a replacement card past its delivery to the check of its data, and builds no space', async () => {
  const found = (replacementStage: 'ready' | 'delivery-verification'): Answers => ({
    'activation.detect': () => ({
      outcome: 'replacement-card',
      replacementStage,
      partial: false,
      cardTail: '1',
    }),
  });
  const { onVerifyData } = start('connect', {
    ...found('delivery-verification'),
    'activation.recoveryVerifyDelivery': () => ({ ok: false, reason: 'invalid' }),
  });
  await press('datarecovery.get-code');
  await see('datarecovery.sms-sent');
  await userEvent.keyboard('12a3{Enter}4{Enter}');
  await see('datarecovery.code-invalid');
  expect(bridge.sent('activation.recoveryVerifyDelivery')).toEqual([{ smsCode: '1234' }]);

  bridge.answer({ ...SETUP_ANSWERS, ...found('ready') });
  await userEvent.keyboard('56{Enter}');
  await see('datarecovery.replace.delivery-done');
  expect(currentStep()).toContain(lookup('datarecovery.stage.delivery'));
  await press('datarecovery.replace.continue');
  await enterPin(`${PIN}{Tab}${PIN}`);
  await press('datarecovery.replace.start');
  await press('datarecovery.replace.verify-data');
  expect(currentStep()).toContain(lookup('datarecovery.stage.verify'));
  expect(onVerifyData).toHaveBeenCalledOnce();
  expect([count('activation.recoveryDisclosure'), count('activation.precheckSpace')]).toEqual([0, 0]);
});
