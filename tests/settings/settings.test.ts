/*
 * Drives the settings of a single running client with key presses and compares what the page shows
 * with what the client, its dialogs and the server report. The helpers wait for an element or for
 * the focus before they type, because keys go to whatever has the focus at that moment. Client,
 * page and collected errors are shared, so the cases have to run in order. The PIN moves on with
 * them from PIN to SECOND_PIN to THIRD_PIN, the card is pulled in one case and put back in the
 * next, and the sign-in ends near the close.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { lookup } from '@corvel/i18n';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { SETTINGS_ITEM_IDS } from '../../src/page/settings/settings-items';
import { ask, PASSWORD, PHONE, PIN, signIn, spaceStatusIs, startInService } from '../client/in-service';
import { pressButton, tabTo } from '../client/keyboard';
import type { Client } from '../client/start-client';
import { serveInstaller } from '../update/installer-server';

// One owner's way through the settings, by the keyboard alone: each case begins where the one before has ended.

const SECOND_PIN = '97531864';
const THIRD_PIN = '86427531';

let client: Client;
let page: Page;
/**
 * Uncaught errors of the page since the start. Never emptied, so a message found at the sign-out
 * may stem from a much earlier case.
 */
const errors: string[] = [];

beforeAll(async () => {
  client = await startInService();
  ({ page } = client);
  page.on('pageerror', (error) => errors.push(error.message));
  await page.getByTestId('nav-settings').waitFor();
  await pressButton(page, 'nav-settings');
  await shown('settings-page');
});
// The client is undefined if its start has failed, and the hook runs even then.
afterAll(() => client?.kill());

const shown = (testId: string) => page.getByTestId(testId).waitFor();
/**
 * The focus is part of the selector: the wait lasts until the element has it, not just until it is
 * visible.
 */
const focused = (testId: string) => page.locator(`[data-testid="${testId}"]:focus`).waitFor();
const open = (item: string) => pressButton(page, `settings-nav-${item}`);

/**
 * Waits first, since the button often appears as a result of the step before.
 */
async function press(testId: string) {
  await shown(testId);
  await pressButton(page, testId);
}

/** Into the field that has the focus and those after it; Enter in the last. */
async function enter(...texts: string[]) {
  for (const [at, text] of texts.entries()) {
    await page.keyboard.type(text);
    // A single text is first and last at once, so it is followed by Enter and no Tab.
    await page.keyboard.press(at === texts.length - 1 ? 'Enter' : 'Tab');
  }
}

/**
 * The PIN must not be typed before the dialog's field has the focus, nor may the next key be
 * pressed while the dialog is still there. If the dialog stays open, the last wait runs out and
 * the case fails.
 */
async function verify(button: string, pin: string) {
  await press(button);
  await page.getByRole('dialog').locator('input:focus').waitFor();
  await enter(pin);
  await page.getByRole('dialog').waitFor({ state: 'detached' });
}

/** Presses a button that sends a code, and reads that off the phone once the code's field has the focus. */
async function codeAfter(button: string): Promise<string> {
  // Read before the press, to tell the new code from one that an earlier case has left on the
  // phone.
  const before = client.server.smsCode(PHONE);
  await press(button);
  await page.getByTestId(button).getByText(/\d/).waitFor();
  await page.locator('[autocomplete="one-time-code"]:focus').waitFor();
  // The second operand is the code itself, so waitUntil resolves with it. It goes on waiting while
  // there is no code or still the old one.
  return vi.waitUntil(() => client.server.smsCode(PHONE) !== before && client.server.smsCode(PHONE), 30_000);
}

/**
 * The flow is the common start of the test ids: 'rpin' leads to rpin-start, rpin-sms and
 * rpin-get-code. codeAfter is done before enter types its first key, and leaves the focus in the
 * code's field; the password goes into the field after it.
 */
async function proveOwner(flow: 'rpin' | 'lost-recover') {
  await press(`${flow}-start`);
  await focused(`${flow}-sms`);
  await enter(await codeAfter(`${flow}-get-code`), PASSWORD);
}

it('shows the account and this computer, and copies the account number', async () => {
  await press('acct-copy');
  await page.getByText(lookup('settings.acct.copied')).waitFor();
  const { handle } = await ask(client, 'settings.accountHandle');
  // The page may show the number in groups, so its spaces go before the comparison.
  expect((await page.getByTestId('acct-handle').textContent())?.replaceAll(' ', '')).toBe(handle);
  await open('card');
  await press('hw-manage-computers');
  await shown('pc-current-ok');
});

it('leads to the profile editor, and back', async () => {
  await open('profile');
  await press('acct-edit-profile');
  await press('profile-back');
  await shown('acct-profile-name');
});

it('saves the support information that it has shown, and opens the site', async () => {
  const path = join(client.folders.home, 'support.txt');
  await open('support-info');
  await press('support-preview-btn');
  // Has to come before the export, whose dialog takes this path.
  client.dialogs.answer({ path });
  await press('support-export');
  await page.getByText(lookup('settings.info.support.saved')).waitFor();
  expect(readFileSync(path, 'utf8')).toContain(await ask(client, 'app.getVersion'));

  await open('legal');
  await press('site-terms');
  await vi.waitFor(() => expect(client.opened.at(-1)).toContain('terms'), 30_000);
});

it('finds an update, downloads it at the second try, and stays when the drive is to stay open', async () => {
  const downloads = await serveInstaller(Buffer.alloc(2 ** 16, 'installer'));
  onTestFinished(() => void downloads.stop());
  await open('update');
  // The first look must have ended without an update before the server offers one.
  await shown('upd-latest');
  client.server.offerUpdate({ version: '99.0.0', mandatory: false, ...downloads.info });
  // Breaks off the first download. The second round starts again from the check and reaches the
  // install button.
  downloads.mishaps.push('break-off');
  for (const button of ['upd-check', 'upd-download']) await press(button);
  await shown('upd-failed');
  for (const button of ['upd-check', 'upd-download']) await press(button);
  client.dialogs.answer({ button: 0 });
  await press('upd-install');
  await vi.waitFor(() => expect(client.dialogs.shown.at(-1)?.title).toBe(lookup('quitguard.title')), 30_000);
  // The button is still there after the dialog was answered: the client has not quit to install.
  await shown('upd-install');
});

it('walks through every item with the drive open, and again with the card pulled', async () => {
  async function walk() {
    // Back to the first entry, since the walk before has ended at the last.
    await tabTo(page, 'settings-nav-account-info');
    for (const item of SETTINGS_ITEM_IDS) {
      await page.keyboard.press('Enter');
      // Asks for the item by its id, so the page of the entry before can't pass for it. This needs
      // SETTINGS_ITEM_IDS in the order of the navigation, as ArrowDown goes on by one entry.
      await page.locator(`.cvl-settings[data-item="${item}"] .cvl-page-card`).first().waitFor();
      await page.keyboard.press('ArrowDown');
    }
  }
  await walk();
  client.card.pull();
  // Without this wait the second walk could begin while the pages still show the open drive. The
  // card stays out for the next case.
  await spaceStatusIs(client, { kind: 'no-card' });
  await walk();
  expect(errors).toEqual([]);
});

it('reports the absent card lost, and takes that back', async () => {
  await open('loss');
  await press('lost-report-start');
  // The focus starts on the way out, so another Enter would cancel and not report the loss.
  await focused('lost-report-cancel');
  await press('lost-report-confirm');
  await shown('lost-report-done');
  client.card.insert();
  // Putting the card back is not enough: it stays refused until the owner has given code and
  // password.
  await spaceStatusIs(client, { kind: 'card-lost' });

  await proveOwner('lost-recover');
  await shown('lost-recover-done');
  await shown('lost-report-unavailable');
  await spaceStatusIs(client, { kind: 'pin-required' });
});

it('changes the PIN', async () => {
  await open('pin');
  await verify('pin-verify', PIN);
  await shown('pin-form');
  await tabTo(page, 'pin-field-current');
  // The current PIN, then the new one twice. From here on SECOND_PIN is the valid one.
  await enter(PIN, SECOND_PIN, SECOND_PIN);
  await page.getByText(lookup('settings.pin.done')).waitFor();
  await focused('pin-verify');
  expect(await ask(client, 'space.verifyPin', { pin: PIN })).toMatchObject({ reason: 'wrong' });
});

it('replaces a forgotten PIN, and leads whoever goes to the drive too early back to the new one', async () => {
  await proveOwner('rpin');
  // The owner is proved but no new PIN is set yet. The case leaves at this point on purpose, and
  // the drive's page has to lead back to here.
  await focused('rpin-next');
  await press('nav-workspace');
  const drive = page.getByTestId('space-page');
  await drive.getByText(lookup('settings.rpin.forced.body')).waitFor();
  await drive.getByRole('button', { name: lookup('settings.rpin.forced.title') }).press('Enter');
  await shown('rpin-next');
  await tabTo(page, 'rpin-next');
  await enter(THIRD_PIN, THIRD_PIN);
  await shown('rpin-success');
  await verify('pin-verify', THIRD_PIN);
  await spaceStatusIs(client, { kind: 'not-open' });
});

it('unbinds this computer at the second try, and tells what came of each', async () => {
  await open('computers');
  await press('unbind-pc-start');
  await focused('unbind-pc-pin');
  // Wrong by now, since the case before has set THIRD_PIN.
  await enter(SECOND_PIN);
  await shown('unbind-pc-verify');
  expect(await page.getByTestId('unbind-pc').textContent()).toContain(lookup('activation.pin.wrong'));

  // The wrong PIN has taken the form away. It returns once the PIN was verified in the dialog.
  await verify('unbind-pc-verify', THIRD_PIN);
  await shown('unbind-pc-pin');
  await tabTo(page, 'unbind-pc-pin');
  await enter(THIRD_PIN);
  await page.getByTestId('pc-list').waitFor({ state: 'detached' });
  await shown('unbind-pc-done');
});

it('signs out', async () => {
  await open('account-info');
  await press('acct-logout-btn');
  await focused('logout-cancel');
  await press('logout-confirm');
  await shown('login-password');
  expect(errors).toEqual([]);
});

it('resets the password, which ends the sign-in', async () => {
  // The case before has signed out, and the settings need an account.
  await signIn(client);
  await press('nav-settings');
  await shown('settings-page');
  await open('credentials');
  await press('acct-reset-password');
  await press('reset-continue');
  await page.locator('#recover-phone-input:focus').waitFor();
  await page.keyboard.type(PHONE);
  // The argument is worked out first: codeAfter presses the button and returns when the code's
  // field has the focus, so the digits don't land in the phone field.
  await page.keyboard.type(await codeAfter('recover-send-sms'));
  await page.keyboard.press('Enter');
  await page.locator('#recover-password-input:focus').waitFor();
  // PASSWORD no longer holds after this, so a case added behind would have to sign in with the new
  // one.
  await enter('wxyz5678', 'wxyz5678');
  await press('recover-back-to-login');
  await shown('login-password');
});
