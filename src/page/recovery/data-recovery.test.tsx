// @vitest-environment jsdom
import { lookup, type TextKey } from '@corvel/i18n';
import type { Runtime } from '@corvel/page-runtime';
import { RuntimeProvider } from '@corvel/page-runtime/react';
import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { StrictMode } from 'react';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { RECOVERY_AREAS, type RecoveryFindings } from '#shared/recovery';
import { type Answers, BridgeStandIn } from '../runtime/bridge-stand-in';
import { createClientRuntime } from '../runtime/create-client-runtime';
import { DataRecoveryEntry } from '.';

let bridge: BridgeStandIn;
let runtime: Runtime;
afterEach(cleanup);

const broken = () => Promise.reject(new Error('broken'));

function start(answers: Answers) {
  bridge = new BridgeStandIn({ 'recovery.entry': broken, ...answers }).install();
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

const see = (key: TextKey) => screen.findByText(lookup(key));
const button = (key: TextKey) => screen.findByRole<HTMLButtonElement>('button', { name: lookup(key) });
const press = async (key: TextKey) => userEvent.click(await button(key));

describe('the application', () => {
  async function fillIn(code: string) {
    await userEvent.click(await screen.findByRole('combobox'));
    await userEvent.click(await see('datarecovery.problem.damaged'));
    await userEvent.type(screen.getByTestId('data-recovery-code'), `${code}{Enter}`);
  }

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

  it('stays one and the same over a refused code and a lost answer', async () => {
    const onExit = start({
      'recovery.submit': () => ({ state: 'failed', reason: 'sms-invalid' }),
      'recovery.current': () => ({ state: 'none' }),
    });
    await fillIn('1x23');
    expect((await button('datarecovery.verify-continue')).disabled).toBe(true);
    await userEvent.keyboard('4{Enter}');
    expect((await button('datarecovery.review.submit')).disabled).toBe(true);
    await userEvent.click(screen.getByTestId('data-recovery-ack'));
    await press('datarecovery.review.submit');
    await see('datarecovery.review.expired');
    expect((await button('datarecovery.review.submit')).disabled).toBe(true);

    await press('datarecovery.review.reverify');
    await userEvent.type(screen.getByTestId('data-recovery-code'), '5678{Enter}');
    bridge.answer({ 'recovery.submit': broken });
    await press('datarecovery.review.submit');
    await press('datarecovery.result.check');
    await see('datarecovery.result.not-submitted');

    const createdAt = new Date(2026, 0, 5, 9, 7).toISOString();
    bridge.answer({ 'recovery.submit': () => ({ state: 'replayed', caseId: 'case-1', createdAt }) });
    await press('datarecovery.review.submit');
    await screen.findByText(lookup('datarecovery.result.time', { time: '2026-01-05 09:07' }));
    const sent = bridge.sent('recovery.submit');
    const same = { clientRequestId: sent[0]!.clientRequestId, problemType: 'damaged' };
    expect(sent).toEqual(['1234', '5678', '5678'].map((smsCode) => ({ ...same, smsCode })));
    await userEvent.keyboard('{Enter}');
    expect(onExit).toHaveBeenCalledOnce();
  });
});

describe('the verification', () => {
  const findings: RecoveryFindings = {
    areas: { space: 'incomplete', vault: 'ok', conversation: 'none', cloud: 'unknown' },
    materials: 'pending',
  };
  const rows = () => RECOVERY_AREAS.map((area) => screen.getByTestId(`recovery-area-${area}`).dataset.state);
  const withAccess = (access: 'verified' | 'pin-required' | 'blocked'): Answers => ({
    'recovery.entry': () => ({ state: 'verify', access }),
  });

  it.each([
    ['not-needed', 'verified'],
    ['card-changed', 'blocked'],
  ] as const)('goes on from a PIN answered "%s" as %s', async (reason, access) => {
    start({ ...withAccess('pin-required'), 'space.verifyPin': () => ({ ok: false, reason }) });
    await press('settings.hw.verify-pin');
    bridge.answer(withAccess('blocked'));
    await userEvent.type(await screen.findByLabelText(lookup('pin.verify.field')), '24681357{Enter}');
    await waitFor(() => expect(screen.getByTestId('recovery-verify').dataset.access).toBe(access));
  });

  it('stops asking for the card once that has been checked', async () => {
    start(withAccess('blocked'));
    await see('datarecovery.verify.connect');
    bridge.answer(withAccess('pin-required'));
    act(() => runtime.atoms.get('space.status').set({ kind: 'pin-required' }));
    expect(await button('settings.hw.verify-pin')).toBe(document.activeElement);
  });

  it('shows what each area gave, forgets it with the card, and ends with the record on the overview', async () => {
    const onExit = start({
      ...withAccess('verified'),
      'recovery.verify': () => ({ state: 'incomplete', ...findings }),
    });
    await press('datarecovery.verify.start');
    await see('datarecovery.verify.materials-pending');
    expect(rows()).toEqual(['incomplete', 'ok', 'none', 'unknown']);

    bridge.answer({ ...withAccess('blocked'), 'recovery.verify': broken });
    await press('datarecovery.verify.continue');
    await see('datarecovery.verify.connect');
    bridge.answer({
      ...withAccess('verified'),
      'recovery.verify': () => ({
        state: 'completed',
        record: { caseId: 'case-1', completedAt: null },
        ...findings,
      }),
    });
    await press('activation.action.retry-detect');
    await button('datarecovery.verify.start');
    expect(rows()).toEqual(['pending', 'pending', 'pending', 'pending']);

    await userEvent.keyboard('{Enter}');
    expect((await screen.findByTestId('recovery-record')).textContent).toContain('case-1');
    await see('datarecovery.record.unreadable');
    expect(screen.queryByText(lookup('datarecovery.verify.materials-pending'))).toBeNull();
    runtime.atoms.get('nav.section').set('settings');
    bridge.answer({
      'nav.request': () => ({ ok: true, kind: 'ungoverned', moduleId: 'overview', snapshotRevision: 1 }),
    });
    await press('datarecovery.verify.back-overview');
    await waitFor(() => expect(onExit).toHaveBeenCalledOnce());
    expect(runtime.atoms.get('nav.section').get()).toBe('overview');
  });
});
