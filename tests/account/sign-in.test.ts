/*
 * Drives the account screens of a running client by keyboard, against a test server that reveals
 * its SMS codes and can be stopped or made to fail. The helpers type into whatever has the focus,
 * so each depends on the screen before it having put the focus in the right field. `invoke` goes
 * round the screens where a test needs a state rather than the way to it. Clients made by `start`
 * are killed after each test.
 */
import { lookup } from '@corvel/i18n';
import type { Page } from 'playwright-core';
import { afterEach, expect, it } from 'vitest';
import { pressButton, tabTo } from '../client/keyboard';
import type { Server } from '../client/server';
import { type Client, startClient } from '../client/start-client';

const PHONE = '13800000001';
const clients: Client[] = [];
afterEach(async () => {
  for (const client of clients.splice(0)) await client.kill();
});

/**
 * Passing an earlier client's server puts both clients on the same accounts.
 */
async function start(server: true | Server): Promise<Client> {
  const client = await startClient({ server });
  clients.push(client);
  return client;
}

/**
 * Rejects when the element does not become visible in time, so it serves as an assertion too.
 */
const see = (page: Page, testId: string) => page.getByTestId(testId).waitFor();

/** These accounts have no card yet, so setup is the first thing they are shown. */
const seeSignedIn = (page: Page) => see(page, 'activation-intro');

/** From the phone number's field on. */
async function signIn(page: Page, password: string, { remember = false } = {}): Promise<void> {
  await see(page, 'login-form');
  // No field is clicked: this relies on the form giving the phone number the focus when it
  // appears.
  await page.keyboard.type(PHONE);
  await page.keyboard.press('Tab');
  await page.keyboard.type(password);
  if (remember) {
    await tabTo(page, 'login-remember');
    await page.keyboard.press('Space');
  }
  await pressButton(page, 'login-submit');
}

/** Without the screens, and signed in. */
async function createAccount({ invoke, server }: Client): Promise<void> {
  // The order matters: there is no code to read before the SMS is requested, and registration
  // comes after the number is verified.
  await invoke('account.sendRegisterSms', { phone: PHONE });
  await invoke('account.verifyRegisterSms', { phone: PHONE, smsCode: server.smsCode(PHONE) });
  const created = await invoke('account.register', { phone: PHONE, password: 'abcd1234' });
  expect(created).toMatchObject({ result: { ok: true } });
}

/** Step 0 of registration and recovery, from the phone number's field on. */
async function verifyNumber({ page, server }: Client, flow: 'register' | 'recover'): Promise<void> {
  await see(page, `${flow}-step-verify`);
  await page.keyboard.type(PHONE);
  // Read before sending, because recovery uses the number that registration already had a code
  // for. Without the comparison below, the old code could be typed.
  const former = server.smsCode(PHONE);
  await pressButton(page, `${flow}-send-sms`);
  await expect.poll(() => server.smsCode(PHONE)).not.toBe(former);
  await expect.poll(() => page.getByTestId(`${flow}-send-sms`).textContent()).toMatch(/\d+s/);
  // The focus has gone on to the code.
  await page.keyboard.type(`${server.smsCode(PHONE)}`);
  await page.keyboard.press('Enter');
}

async function setPassword(page: Page, flow: 'register' | 'recover', password: string): Promise<void> {
  // Expects the focus in the first password field, where the step before has to have left it.
  await page.keyboard.type(password);
  await tabTo(page, `#${flow}-confirm-input`);
  await page.keyboard.type(password);
}

it('takes a newcomer through the whole life of an account by keyboard alone', async () => {
  const client = await start(true);
  await see(client.page, 'login-form');
  await pressButton(client.page, 'login-go-register');
  await verifyNumber(client, 'register');
  await see(client.page, 'register-step-credential');
  await setPassword(client.page, 'register', 'abcd1234');
  await tabTo(client.page, 'register-agree');
  await client.page.keyboard.press('Space');
  await pressButton(client.page, 'register-create');
  await see(client.page, 'register-success');
  await pressButton(client.page, 'register-enter-overview');
  await seeSignedIn(client.page);

  // Logs out past the screens; `signIn` then waits for the page to return to the form on its own.
  expect(await client.invoke('settings.logout')).toMatchObject({ result: { ok: true } });
  await signIn(client.page, 'wrong123');
  // The clock starts only after the submit key has been pressed, so the measured time is slightly
  // short and the 750 ms bound errs on the strict side.
  const pressed = performance.now();
  const refusal = client.page.getByText(lookup('auth.login.error.bad-credentials'));
  await refusal.waitFor();
  expect(performance.now() - pressed).toBeGreaterThan(750);

  // The password's field has the focus, with the wrong one in it.
  await client.page.keyboard.press('Control+A');
  // Replaces the selected text; without the selection the field would hold 'wrong123' and the new
  // password together.
  await client.page.keyboard.type('abcd1234');
  await tabTo(client.page, 'login-remember');
  await client.page.keyboard.press('Space');
  await pressButton(client.page, 'login-submit');
  await seeSignedIn(client.page);
  // The box to be remembered was ticked just before, so the client must come back signed in
  // without another login.
  await client.restart();
  await seeSignedIn(client.page);
  // Of 13800000001 the first three and last four digits stay, and the four between become
  // asterisks.
  expect(await client.invoke('account.validate')).toMatchObject({
    result: { authState: 'Authenticated', maskedPhone: '138****0001' },
  });

  // This client stays signed in while the first one resets the password of the same account.
  const second = await start(client.server);
  await signIn(second.page, 'abcd1234');
  await seeSignedIn(second.page);
  await client.invoke('settings.logout');
  await see(client.page, 'login-form');
  await pressButton(client.page, 'login-go-recover');
  await verifyNumber(client, 'recover');
  await see(client.page, 'recover-step-password');
  await setPassword(client.page, 'recover', 'wxyz6789');
  await pressButton(client.page, 'recover-reset');
  await see(client.page, 'recover-success');
  await pressButton(client.page, 'recover-back-to-login');
  await signIn(client.page, 'wxyz6789');
  await seeSignedIn(client.page);

  // It learns of it with its next request.
  await second.invoke('account.validate');
  // The reset has ended this client's session too, though it was made on the other client.
  await see(second.page, 'login-form');
});

it('says clearly why nobody could be signed in, and keeps what was typed', async () => {
  const client = await start(true);
  const { page, server } = client;
  await createAccount(client);
  // Registration leaves the client signed in. The login after this shows that the password works
  // before any failure is brought about.
  await client.invoke('settings.logout');
  await signIn(page, 'abcd1234');
  await seeSignedIn(page);
  await client.invoke('settings.logout');

  const error = page.getByTestId('login-error');
  // Besides the message, checks that both fields still hold their values, which is why the later
  // attempts only press the button.
  const outage = async (text: string, { limitMs = 5_000 } = {}) => {
    await error.waitFor({ timeout: limitMs });
    expect(await error.textContent()).toBe(text);
    expect(await page.locator('#login-account-input').inputValue()).toBe(PHONE);
    expect(await page.locator('#login-password-input').inputValue()).toBe('abcd1234');
  };
  await server.stop();
  await signIn(page, 'abcd1234');
  await outage(lookup('auth.login.error.network'));
  await server.start();

  server.fault({ path: '/account/login', how: { status: 503 } });
  await pressButton(page, 'login-submit');
  // The message from the stopped server has the same text as the one expected next. Unless it is
  // seen to go, the check could pass on the old one.
  await error.waitFor({ state: 'detached' });
  await outage(lookup('auth.login.error.network'));

  // A late answer has its own message, not the network one, and needs the longer limit of 18
  // seconds.
  server.fault({ path: '/account/login', how: 'late' });
  await pressButton(page, 'login-submit');
  await outage(lookup('auth.login.error.unknown'), { limitMs: 18_000 });

  // No fault is set this time, so the values kept through three failures are enough to sign in.
  await pressButton(page, 'login-submit');
  await seeSignedIn(page);
});

it.each([
  ['a laptop at 150%', 1280, 672, 1.5],
  ['the smallest window at 200%', 600, 400, 2],
])('loses nobody over a wrong code and a failed request, on %s', async (_case, width, height, scale) => {
  const client = await start(true);
  const { page, server } = client;
  const browser = await page.context().newCDPSession(page);
  // Width and height are CSS pixels: 1280 by 672 at 1.5 makes 1920 by 1008 device pixels, and 600
  // by 400 at 2 makes 1200 by 800.
  await browser.send('Emulation.setDeviceMetricsOverride', {
    width,
    height,
    deviceScaleFactor: scale,
    mobile: false,
  });
  // Gathers the card's top edge from each look. One value left at the end means that the card
  // stood at the same height on every screen looked at.
  const tops = new Set<number>();
  /** The failure or else the focus is in view, nothing overflows sideways, and on the laptop no form needs scrolling. */
  const look = async (name: string) => {
    // Adding `scrollTop` turns window positions into positions within the scrolled content: a card
    // at -80 after scrolling by 120 still counts as 40. An alert, if there is one, is what must be
    // in view; otherwise it is the focused element.
    const seen = await page.getByTestId('auth-card').evaluate((card) => {
      const { scrollTop, scrollWidth, clientWidth } = card.parentElement!;
      const wanted = (
        card.querySelector('[role="alert"]') ?? document.activeElement!
      ).getBoundingClientRect();
      return {
        top: card.getBoundingClientRect().top + scrollTop,
        hasFocus: card.contains(document.activeElement),
        inView: wanted.top >= 39 && wanted.bottom <= innerHeight + 1,
        fitsWidth: scrollWidth <= clientWidth,
        buttonBottom: card.querySelector('[type="submit"]')!.getBoundingClientRect().bottom + scrollTop,
      };
    });
    tops.add(seen.top);
    expect(seen, name).toMatchObject({ hasFocus: true, inView: true, fitsWidth: true });
    if (height === 672) expect(seen.buttonBottom, name).toBeLessThan(height);
  };
  // Polls, since the focus may settle only after the page has drawn its new state.
  const focusIsOn = (testId: string) =>
    expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute('data-testid'))).toBe(testId);

  await see(page, 'login-form');
  await look('start');
  await pressButton(page, 'login-go-recover');
  await see(page, 'recover-step-verify');
  // Submits the form with nothing typed, to look at it after a refused attempt.
  await page.keyboard.press('Enter');
  await look('recovery');
  await page.getByRole('button', { name: lookup('auth.link.back-to-login') }).press('Enter');
  await pressButton(page, 'login-go-register');
  await see(page, 'register-step-verify');
  await page.keyboard.type(PHONE);
  await page.keyboard.press('Enter');
  const code = page.locator('#register-sms-input');
  // Read once, without waiting: the field must already be marked when the key press returns.
  expect(await code.getAttribute('aria-invalid')).toBe('true');
  await tabTo(page, 'register-send-sms');
  await look('code-missing');
  await page.keyboard.press('Enter');
  await page.getByText('验证码请求已提交').waitFor();
  // Asking for a code takes the mark off again; null means that the attribute is gone.
  expect(await code.getAttribute('aria-invalid')).toBeNull();
  await look('code-sent');

  // The wrong code must have six digits and must not be right by chance, so '111111' steps in when
  // the real one is '000000'.
  await page.keyboard.type(server.smsCode(PHONE) === '000000' ? '111111' : '000000');
  await page.keyboard.press('Enter');
  await page.getByText(lookup('auth.register.error.sms-code-rejected')).waitFor();
  await look('code-wrong');
  await page.keyboard.press('Control+A');
  await page.keyboard.type(`${server.smsCode(PHONE)}`);
  await page.keyboard.press('Enter');
  await see(page, 'register-step-credential');
  await setPassword(page, 'register', 'abcd1234');
  await tabTo(page, 'register-agree');
  await page.keyboard.press('Space');
  // Stopped only after the form is complete, so creating the account is the one request that
  // fails.
  await server.stop();
  await page.keyboard.press('Enter');
  await page.getByRole('alert').waitFor();
  await focusIsOn('register-agree');
  await look('not-created');
  await server.start();
  // The focus is still on the checkbox, so Enter alone submits the same form again, with nothing
  // typed anew.
  await page.keyboard.press('Enter');
  await see(page, 'register-success');
  await pressButton(page, 'register-enter-overview');
  await seeSignedIn(page);

  await client.invoke('settings.logout');
  await see(page, 'login-form');
  await page.keyboard.type(PHONE);
  await page.keyboard.press('Tab');
  await page.keyboard.type('abcd1234');
  await tabTo(page, 'login-remember');
  // Here the server keeps running and only the login path fails, unlike the outage during
  // registration.
  server.fault({ path: '/account/login', how: { status: 503 } });
  await page.keyboard.press('Enter');
  await see(page, 'login-error');
  await focusIsOn('login-remember');
  await look('not-signed-in');
  await page.keyboard.press('Enter');
  await seeSignedIn(page);
  // A set keeps equal values once, so a single shift of the card would make this 2.
  expect(tops.size).toBe(1);
});
