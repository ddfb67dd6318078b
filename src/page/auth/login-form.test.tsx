// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { BridgeStandIn } from '../runtime/bridge-stand-in';
import { type AccountScript, accountAnswers } from './account-answers';
import { LoginForm } from './login-form';

// The fake clock has to stand before the form is rendered, so that the form's waiting time can be
// stepped through exactly.
beforeEach(() => {
  vi.useFakeTimers();
});
// The form is unmounted while the fake clock is still in place.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const phone = () => screen.getByLabelText<HTMLInputElement>('手机号');
const password = () => screen.getByLabelText<HTMLInputElement>('密码');
const submitButton = () => screen.getByTestId<HTMLButtonElement>('login-submit');
/**
 * Fires the form's event directly, which gets past a disabled button. What stops a second submit
 * is then the form's own busy check.
 */
const submit = () => fireEvent.submit(screen.getByTestId('login-form'));
const type = (field: HTMLInputElement, value: string) => fireEvent.change(field, { target: { value } });
/**
 * The async advance also lets settled promises run on, and `act` applies the state changes they
 * cause. `pass(0)` therefore means: let the answers that are ready arrive.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

/**
 * Returns the script object itself, so that a test can change the reply between two submits. The
 * closing `pass(0)` lets the form's first question about the account be answered.
 */
async function open(change: Partial<AccountScript> = {}) {
  const script: AccountScript = { reply: 'ok', delayMs: 0, ...change };
  const bridge = new BridgeStandIn(accountAnswers(script)).install();
  render(<LoginForm onGoRegister={vi.fn()} onGoRecover={vi.fn()} />);
  await pass(0);
  return { script, bridge };
}

it('asks for what is missing and sends nothing', async () => {
  const { bridge } = await open();
  submit();
  // Both fields are empty here, and the focus goes to the first of them. Once the phone number is
  // filled in, the next submit leads to the password.
  expect(document.activeElement).toBe(phone());
  expect(screen.getByText('请输入手机号')).toBeTruthy();
  type(phone(), '13800138000');
  expect(screen.queryByText('请输入手机号')).toBe(null);
  submit();
  expect(document.activeElement).toBe(password());
  expect(bridge.sent('account.login')).toEqual([]);
});

it('shows a quick refusal no sooner than a slow one, at the field that it concerns', async () => {
  const { bridge } = await open({ reply: 'bad-credentials', delayMs: 100, notice: 'remember-expired' });
  type(phone(), ' 13800138000 ');
  type(password(), ' abcd123');
  fireEvent.click(screen.getByTestId('login-remember'));
  submit();
  // The second submit comes while the first is running; the single entry expected from
  // `bridge.sent` below shows that it was dropped.
  submit();
  // The refusal arrives after 100 ms but is held back until 800 ms: at 790 the form is still busy,
  // and 10 ms later it is not.
  await pass(790);
  expect(submitButton().disabled).toBe(true);
  expect(phone().readOnly).toBe(true);
  await pass(10);
  expect(submitButton().disabled).toBe(false);
  // The phone number is trimmed before sending, the password keeps its leading blank.
  expect(bridge.sent('account.login')).toEqual([
    { phone: '13800138000', password: ' abcd123', remember: true },
  ]);
  expect(document.activeElement).toBe(password());
  expect([phone(), password()].map((field) => field.getAttribute('aria-invalid'))).toEqual(['true', 'true']);
  expect(screen.getByText('账号或密码不正确，请检查后重试。')).toBeTruthy();
  expect(screen.getByTestId('login-expired')).toBeTruthy();
  // The refusal concerns the pair, so editing one field takes the mark off both.
  type(phone(), '13800138001');
  expect([phone(), password()].map((field) => field.getAttribute('aria-invalid'))).toEqual([null, null]);
});

it('keeps the form filled while the service cannot be reached, and stays busy once signed in', async () => {
  const { script } = await open({ reply: 'rejected', notice: 'remember-expired' });
  type(phone(), '13800138000');
  type(password(), 'abcd1234');
  submit();
  await pass(800);
  expect(screen.getByTestId('login-error').textContent).toBe(
    '当前无法确认登录是否完成。请先检查账号状态或重新进入登录。',
  );
  // The notice about the ended sign-in gives way to the error, so the two are never shown
  // together.
  expect(screen.queryByTestId('login-expired')).toBe(null);
  expect([phone().value, password().value]).toEqual(['13800138000', 'abcd1234']);
  script.reply = 'ok';
  submit();
  // No time has passed, yet the old error is gone, since a new submit clears it before the answer
  // counts.
  await pass(0);
  expect(screen.queryByTestId('login-error')).toBe(null);
  // Far beyond the 800 ms: after a success the form does not become usable again by itself.
  await pass(5000);
  expect(submitButton().disabled).toBe(true);
});

it('shows and hides the password from the keyboard', async () => {
  await open();
  // Shown with the shortcut and hidden with the eye, which proves that both act on one state.
  fireEvent.keyDown(password(), { key: 'F8', altKey: true });
  expect(password().type).toBe('text');
  fireEvent.click(screen.getByTestId('password-toggle'));
  expect(password().type).toBe('password');
});
