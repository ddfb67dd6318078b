// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { AccountFailureReason } from '#shared/account';
import { BridgeStandIn } from '../runtime/bridge-stand-in';
import { createClientRuntime } from '../runtime/create-client-runtime';
import { type AccountScript, accountAnswers } from './account-answers';
import { PasswordRecoveryPage } from './password-recovery-page';
import { RegistrationPage } from './registration-page';

const PHONE = '13800138000';
/**
 * The answers keep a reference to this object. A test therefore changes its fields; assigning a
 * new object would leave the bridge with the old one.
 */
let script: AccountScript;
let bridge: BridgeStandIn;
beforeEach(() => {
  // Before any render, so that the countdown and the delays of the answers run on fake time.
  vi.useFakeTimers();
  script = { reply: 'ok', delayMs: 0 };
  bridge = new BridgeStandIn(accountAnswers(script)).install();
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/**
 * Inside `act`, so that the state updates which timers and promises cause are rendered before the
 * next assertion.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const field = (id: string) => document.getElementById(id) as HTMLInputElement;
const type = (id: string, value: string) => fireEvent.change(field(id), { target: { value } });
const see = (testId: string) => screen.queryByTestId(testId);
async function press(testId: string) {
  fireEvent.click(screen.getByTestId(testId));
  // Even a delay of 0 goes through a timer, which this fires. With a longer `delayMs` the request
  // is still pending when `press` returns.
  await pass(0);
}

function openRegistration() {
  const holdAtom = createClientRuntime().atoms.get('ui.authHold');
  const onBackToLogin = vi.fn();
  render(<RegistrationPage holdDeps={{ holdAtom }} onBackToLogin={onBackToLogin} onGoRecover={vi.fn()} />);
  return { holdAtom, onBackToLogin };
}

async function proveNumber() {
  type('register-phone-input', PHONE);
  type('register-sms-input', '123456');
  await press('register-continue');
}

async function create() {
  type('register-password-input', 'abcd1234');
  type('register-confirm-input', 'abcd1234');
  // A second click would take the agreement back, so a box that is already ticked stays untouched.
  if (!(screen.getByTestId('register-agree') as HTMLInputElement).checked) await press('register-agree');
  await press('register-create');
}

it('sends a code only to a whole number, and the next one only after the wait', async () => {
  openRegistration();
  // With no number typed, neither going on nor asking for a code may reach the bridge.
  await press('register-continue');
  await press('register-send-sms');
  expect(screen.getByText('请输入验证码')).toBeTruthy();
  expect(bridge.sent('account.sendRegisterSms')).toEqual([]);

  // The leading blank has to be gone from what is sent.
  type('register-phone-input', ` ${PHONE}`);
  await press('register-send-sms');
  expect(bridge.sent('account.sendRegisterSms')).toEqual([{ phone: PHONE }]);
  type('register-sms-input', '1');
  expect(see('register-send-sms')?.textContent).toBe('重新发送（60s）');
  // One second at a time, so that the page renders between the ticks. After 59 of them, 1 of the
  // 60 seconds is left.
  for (let second = 0; second < 59; second++) await pass(1000);
  expect(see('register-send-sms')?.textContent).toBe('重新发送（1s）');
  expect(screen.getByText('验证码请求已提交。如未收到，可在 60 秒后重新获取。')).toBeTruthy();
  // Pressed during the last second of the wait, and without effect: the count at the end is still
  // one request.
  await press('register-send-sms');
  await pass(1000);
  expect(see('register-send-sms')?.textContent).toBe('获取验证码');
  expect(bridge.sent('account.sendRegisterSms')).toHaveLength(1);
});

// A refusal has a known reason, while a call that failed leaves open whether the code was sent,
// and the text has to say so.
it.each<[AccountFailureReason | 'rejected', string]>([
  ['rate-limited', '获取验证码过于频繁，请稍后再试。'],
  ['rejected', '暂时无法确认验证码请求是否完成。'],
])('says why no code came when its request ended "%s", until the next one is sent', async (reply, text) => {
  openRegistration();
  type('register-phone-input', PHONE);
  script.reply = reply;
  await press('register-send-sms');
  expect(see('register-notice')?.textContent).toContain(text);
  script.reply = 'ok';
  await press('register-send-sms');
  // Looks for a part of the text, as the notice may hold more than this sentence. An exact search
  // could miss it and pass wrongly.
  expect(screen.queryByText(text, { exact: false })).toBeNull();
});

it('asks for a new proof only when the number has changed', async () => {
  openRegistration();
  type('register-phone-input', PHONE);
  await press('register-send-sms');
  type('register-sms-input', ' 123456');
  await press('register-continue');
  expect(bridge.sent('account.verifyRegisterSms')).toEqual([{ phone: PHONE, smsCode: '123456' }]);
  // The focus moves along with the step, so that typing can go on at once.
  expect(document.activeElement).toBe(field('register-password-input'));

  fireEvent.click(screen.getByText('返回上一步'));
  // The number is the one already proved, so this goes on without a second request.
  await press('register-continue');
  expect(bridge.sent('account.verifyRegisterSms')).toHaveLength(1);

  fireEvent.click(screen.getByText('返回上一步'));
  // Another number invalidates the code, the proof and the wait, which belonged to the old one.
  type('register-phone-input', '13800138001');
  expect(see('register-notice')?.textContent).toBe('手机号已更改，请重新获取验证码。');
  expect(field('register-sms-input').value).toBe('');
  expect(see('register-send-sms')?.textContent).toBe('获取验证码');
  // Typing the first number again doesn't bring its proof back, hence the second verification.
  type('register-phone-input', PHONE);
  type('register-sms-input', '123456');
  await press('register-continue');
  expect(bridge.sent('account.verifyRegisterSms')).toHaveLength(2);
});

it('stays on its success, although the account is signed in, until the user goes on', async () => {
  const { holdAtom } = openRegistration();
  await proveNumber();
  // Set after the proof, so that only the creation is slow.
  script.delayMs = 500;
  await create();
  // The hold is in place while the request is still pending. Taken only after the answer, it could
  // come too late to keep this screen in front of a signed-in account.
  expect(holdAtom.get()).toBe(true);
  // A second press during the request must not create a second account; one request is expected
  // below.
  await press('register-create');
  await pass(500);
  expect(bridge.sent('account.register')).toEqual([{ phone: PHONE, password: 'abcd1234' }]);
  expect(document.activeElement).toBe(see('register-enter-overview'));
  expect(holdAtom.get()).toBe(true);
  await press('register-enter-overview');
  expect(holdAtom.get()).toBe(false);
});

// Each failure shows up where it can be dealt with: a taken number back at the first step, a weak
// password at its own step, and an uncertain outcome on a screen of its own. A reason without a
// text of its own, such as "session-cap", gets the general one.
it.each<[AccountFailureReason | 'rejected', string, string]>([
  ['rejected', 'register-unknown', '暂时无法确认账号是否创建成功。'],
  ['verification-expired', 'register-notice', '手机号验证已过期，请重新验证后创建账号。'],
  ['phone-taken', 'register-step-verify', '该手机号已注册，请去登录或找回账号或密码。'],
  ['weak-password', 'register-step-credential', '密码须为 8 位，且同时包含字母和数字。'],
  ['network', 'register-notice', '当前无法连接账号服务。请检查网络后重试。'],
  ['session-cap', 'register-notice', '账号创建未完成，请检查后重试。'],
])('answers a creation that ended "%s"', async (reply, place, text) => {
  const { holdAtom } = openRegistration();
  await proveNumber();
  script.reply = reply;
  await create();
  expect(see(place)?.textContent).toContain(text);
  // A hold left behind by a failure would keep these screens in front after a later sign-in.
  expect(holdAtom.get()).toBe(false);
});

it('proves the number again from the start once its proof has run out', async () => {
  openRegistration();
  await proveNumber();
  script.reply = 'verification-expired';
  await create();
  fireEvent.click(screen.getByText('重新验证手机号'));
  // The number stays for convenience, but the code is emptied because it belongs to the expired
  // proof.
  expect([field('register-phone-input').value, field('register-sms-input').value]).toEqual([PHONE, '']);
  script.reply = 'ok';
  await proveNumber();
  // The password typed before the proof ran out is not carried over.
  expect(field('register-password-input').value).toBe('');
});

it('opens what is to be agreed to without agreeing', async () => {
  // The press has to cope with a link that can't be opened: Vitest fails a run that has an
  // unhandled rejection.
  bridge.answer({ 'app.openSiteLink': () => Promise.reject(new Error('no browser')) });
  openRegistration();
  await proveNumber();
  await press('register-terms');
  expect(bridge.sent('app.openSiteLink')).toEqual([{ key: 'terms' }]);
  // The password fields are empty as well, so it is the mark on the box that shows the missing
  // agreement was noticed.
  await press('register-create');
  expect(see('register-agree')?.getAttribute('aria-invalid')).toBe('true');
  expect(bridge.sent('account.register')).toEqual([]);
});

it('sends an unknown number on to registration where there is one', async () => {
  const onGoRegister = vi.fn();
  // One page with or without the way to registration, so that `rerender` can take it away while
  // the notice stays.
  const page = (go?: () => void) => <PasswordRecoveryPage onBackToLogin={vi.fn()} onGoRegister={go} />;
  const { rerender } = render(page(onGoRegister));
  script.reply = 'phone-not-registered';
  type('recover-phone-input', PHONE);
  type('recover-sms-input', '123456');
  await press('recover-continue');
  fireEvent.click(screen.getByText('去注册'));
  expect(onGoRegister).toHaveBeenCalled();
  rerender(page());
  expect(see('recover-notice')?.querySelector('button')).toBe(null);
  // The notice speaks of the old number, so it goes as soon as another one is typed.
  type('recover-phone-input', '13800138001');
  expect(see('recover-notice')).toBe(null);
});

it.each<['ok' | 'rejected', string, string]>([
  ['ok', 'success', 'recover-success'],
  ['rejected', 'unknown', 'recover-unknown'],
])('reports a reset that ended "%s" as %s', async (reply, outcome, place) => {
  const onResult = vi.fn();
  render(<PasswordRecoveryPage onBackToLogin={vi.fn()} onResult={onResult} />);
  type('recover-phone-input', PHONE);
  type('recover-sms-input', '123456');
  await press('recover-continue');
  type('recover-password-input', 'abcd1234');
  // Differs in the last digit. The mismatch is caught on the page, which is why only one request
  // is expected in the end.
  type('recover-confirm-input', 'abcd1235');
  await press('recover-reset');
  expect(screen.getByText('两次输入的密码不一致。')).toBeTruthy();
  type('recover-confirm-input', 'abcd1234');
  // Set after the number has been verified, so that only the reset itself gets this reply.
  script.reply = reply;
  await press('recover-reset');
  expect(bridge.sent('account.resetPassword')).toEqual([{ phone: PHONE, newPassword: 'abcd1234' }]);
  // Reported exactly once, and a call that failed counts as "unknown", since the password may have
  // been changed all the same.
  expect(onResult.mock.calls).toEqual([[outcome]]);
  expect(see(place)).not.toBe(null);
});
