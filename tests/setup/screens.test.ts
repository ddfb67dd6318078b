/*
 * Drives the client's pages as a user would, by mouse or keyboard, through first setup, the
 * recovery of a locked card's drive and a preview without a server. The helpers act on the one
 * client that start() puts into a shared variable, so each test calls start() before anything
 * else, and the client is killed after each test. Steps on the page alternate with acts on the
 * simulated card and server, and a wait for a page or status between them keeps the order certain.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { lookup } from '@corvel/i18n';
import type { Page } from 'playwright-core';
import { afterEach, expect, it } from 'vitest';
import {
  ask,
  openDrive,
  PASSWORD,
  PHONE,
  PIN,
  setUpDrive,
  signIn,
  signUp,
  spaceStatusIs,
} from '../client/in-service';
import { pressButton, tabTo } from '../client/keyboard';
import { type Client, type ClientOptions, startClient } from '../client/start-client';

let client: Client;
afterEach(() => client.kill());

async function start(options: ClientOptions = {}): Promise<Page> {
  client = await startClient({ server: true, diskBytes: 100 * 1024 ** 3, ...options });
  return client.page;
}

/**
 * The state is appended to the selector without a space, so it must hold for the same element:
 * see('activation-connect', '[data-status="waiting"]') doesn't match a waiting element inside the
 * page.
 */
const see = (testId: string, state = '') =>
  client.page.locator(`[data-testid="${testId}"]${state}`).waitFor();

/** Asks for a code by the given act, and gives it once it has arrived. */
async function smsCodeAfter(act: () => Promise<void>): Promise<string> {
  // Counts the requests for codes, so that a code from an earlier sending isn't taken for the new
  // one.
  const sent = () => client.server.log().filter(({ path }) => path.includes('sms')).length;
  const before = sent();
  await act();
  await expect.poll(sent).toBeGreaterThan(before);
  // A button that counts down, such as "59s", shows that the page itself has taken in the sending.
  await client.page.getByRole('button', { name: /\d+s/ }).waitFor();
  return client.server.smsCode(PHONE)!;
}

/**
 * Lets one scenario run with either device. press and tick take test ids, but type takes a
 * selector such as "#register-phone-input".
 */
interface Hands {
  press(testId: string): Promise<void>;
  tick(testId: string): Promise<void>;
  type(inputId: string, text: string): Promise<void>;
}

/**
 * Playwright's click and fill wait by themselves until the element can be used, so no waits are
 * needed here.
 */
const MOUSE: Hands = {
  press: (testId) => client.page.getByTestId(testId).click(),
  tick: (testId) => client.page.getByTestId(testId).click(),
  type: (inputId, text) => client.page.locator(inputId).fill(text),
};

const KEYBOARD: Hands = {
  async press(testId) {
    // A key press goes to whatever has the focus and doesn't wait for a button, so it has to be
    // enabled first.
    await see(testId, ':enabled');
    await pressButton(client.page, testId);
  },
  async tick(testId) {
    await see(testId);
    await tabTo(client.page, testId);
    await client.page.keyboard.press('Space');
  },
  async type(inputId, text) {
    await client.page.locator(inputId).waitFor();
    await tabTo(client.page, inputId);
    await client.page.keyboard.type(text);
  },
};

async function setPin({ type, press }: Hands, pin: string): Promise<void> {
  await type('#activation-pin-input', pin);
  await type('#activation-pin-confirm-input', pin);
  await press('activation-pin-submit');
}

it.each([
  ['mouse', MOUSE],
  ['keyboard', KEYBOARD],
])('takes a newcomer from signing up to a file in the open drive, by %s', async (_case, hands) => {
  const { press, tick, type } = hands;
  const page = await start({ card: 'none' });
  await press('login-go-register');
  await type('#register-phone-input', PHONE);
  // The argument is evaluated first: the code is requested and has arrived before the field for it
  // is typed into.
  await type('#register-sms-input', await smsCodeAfter(() => press('register-send-sms')));
  await page.keyboard.press('Enter');
  await type('#register-password-input', PASSWORD);
  await type('#register-confirm-input', PASSWORD);
  await tick('register-agree');
  await press('register-create');
  await press('register-enter-overview');

  await press('activation-start');
  await see('activation-connect', '[data-status="waiting"]');
  client.card.insert();
  await setPin(hands, PIN);
  await tick('activation-recovery-ack');
  await press('activation-recovery-continue');

  // Pulled at the last moment, the card has kept its PIN, and the service the consent.
  await see('activation-confirm');
  client.card.pull();
  await see('activation-connect', '[data-status="removed"]');
  client.card.insert();
  // The PIN is asked for once and not twice as in setPin, because the card already has one.
  await type('#activation-pin-input', PIN);
  await press('activation-pin-submit');
  await page.getByTestId('activation-summary-account').getByText('138****0001').waitFor();

  // The answer to the confirmation is cut off, so the press leads to the button for another try,
  // from which the setup must still be completed.
  client.server.fault({ path: '/card-activations/*/confirm', how: 'cut-after' });
  await press('activation-confirm-submit');
  await press('activation-try-again');
  await press('activation-build-space');
  await see('activation-activate', '[data-phase="complete"]');
  // Counted without waiting, which is sound only because the complete phase was awaited just
  // before.
  expect(await page.locator('[data-state="completed"]').count()).toBe(4);
  await page.getByText(lookup('activation.complete.space-drive', { drive: 'M:' })).waitFor();
  await press('activation-enter-overview');

  await see('app-shell');
  await spaceStatusIs(client, { kind: 'open', drive: 'M:' });
  writeFileSync(join(client.drives.folder('M')!, 'letter.txt'), 'dear all');
  client.card.pull();
  await spaceStatusIs(client, { kind: 'no-card' });
  client.card.insert();
  expect(readFileSync(join(await openDrive(client), 'letter.txt'), 'utf8')).toBe('dear all');
});

it('brings a locked card’s drive back by keyboard, from the last wrong PIN to the verified data', async () => {
  const { press, tick } = KEYBOARD;
  const page = await start();
  await signUp(client);
  await setUpDrive(client);
  writeFileSync(join(client.drives.folder('M')!, 'letter.txt'), 'dear all');
  client.card.pull();
  await spaceStatusIs(client, { kind: 'no-card' });
  client.card.insert();
  await spaceStatusIs(client, { kind: 'pin-required' });
  await press('ov-status-action');
  for (let wrong = 1; wrong <= 6; wrong++) {
    // Each round begins once the field has the focus and takes input, and ends when it is no
    // longer read-only. Otherwise the next PIN could be typed while the last is still being
    // checked. The end also holds when the field disappears, as it may after the sixth try.
    await page.locator('[name="card-pin"]:focus:not([readonly])').waitFor();
    await page.keyboard.type('11112222');
    await page.keyboard.press('Enter');
    await page.locator('[name="card-pin"][readonly]').waitFor({ state: 'detached' });
  }
  await spaceStatusIs(client, { kind: 'pin-locked' });
  client.card.pull();
  // A card swapped within a second wouldn't be noticed.
  await spaceStatusIs(client, { kind: 'no-card' });
  // Data recovery is entered from the login page here, so the user has to be signed out first.
  await ask(client, 'settings.logout');

  await press('login-go-data-recovery');
  await press('auth-data-recovery-login');
  await signIn(client);
  await see('data-recovery', '[data-step="apply"]');
  await tabTo(page, 'data-recovery-problem');
  await page.keyboard.press('Enter');
  // Without this wait the second Enter could reach the button again instead of the menu's focused
  // item.
  await page.locator('[role="menuitem"]:focus').waitFor();
  await page.keyboard.press('Enter');
  // Typed without choosing a field, so this also checks that the page has moved the focus to the
  // code's input.
  await page.keyboard.type(await smsCodeAfter(() => press('data-recovery-get-code')));
  await page.keyboard.press('Enter');
  await tick('data-recovery-ack');
  // With the answer to the submission cut off, the page can't know the outcome. The check that it
  // offers must find the application created.
  client.server.fault({ path: '/data-recovery/cases', how: 'cut-after' });
  await press('data-recovery-submit');
  await press('data-recovery-check');
  await see('data-recovery', '[data-result="created"]');
  await press('data-recovery-done');
  await see('app-shell');

  client.card.swap();
  client.server.approveRecovery(PHONE, client.card.identity().serial);
  await press('activation-start');
  await page.keyboard.type(await smsCodeAfter(() => press('replacement-get-code')));
  await page.keyboard.press('Enter');
  await press('replacement-continue');
  // Differs from the lost card's PIN, so the old drive must come back without that PIN being used
  // again.
  await setPin(KEYBOARD, '97531864');
  await press('activation-confirm-submit');
  await page.getByTestId('replacement-summary').getByText(lookup('datarecovery.adopt.done')).waitFor();
  await press('activation-verify-data');

  // Enter acts on the focused element, so waiting for the focus both makes the key safe to press
  // and checks that the page sets it.
  await see('recovery-verify-start', ':focus');
  await page.keyboard.press('Enter');
  await see('recovery-verify', '[data-result="completed"]');
  await see('recovery-verify-done', ':focus');
  await page.keyboard.press('Enter');
  await see('app-shell');
  await spaceStatusIs(client, { kind: 'open', drive: 'M:' });
  expect(readFileSync(join(client.drives.folder('M')!, 'letter.txt'), 'utf8')).toBe('dear all');
});

it('begins the preview on the page that its flag names, with no way out', async () => {
  await start({ server: false, card: 'none', env: { CVL_UI05_PREVIEW: 'connect' } });
  // The two buttons lie over each other, and a double click must press only the first.
  await client.page.getByTestId('activation-back-intro').dblclick();
  await see('activation-intro');
  // count() doesn't wait, so it is asked only once the intro is visible. On a page not yet drawn
  // it would be 0 in any case.
  expect(await client.page.getByTestId('activation-later').count()).toBe(0);
  await client.page.getByTestId('activation-start').dblclick();
  await see('activation-connect');
});
