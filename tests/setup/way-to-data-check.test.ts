/*
 * Takes a client with a simulated card and service through the replacement of a damaged card, and
 * checks that a file from the vault can still be exported at the end. Up to the verified delivery
 * it works by requests, and from there by clicks on the page, since the way from screen to screen
 * is what is tested. The order is fixed: the file goes in under the old card, the application is
 * submitted before the pull, and the approval follows the swap.
 */
import { expect, it, onTestFinished } from 'vitest';
import { ask, PHONE, PIN, setUpDrive, signUp, spaceStatusIs } from '../client/in-service';
import { startClient } from '../client/start-client';
import { exportedBytes, importBytes, vaultIsReady } from '../vault/client-vault';

const OK = { ok: true };

it('leads to the check of the data also when the replacement card was out during its setup, and back after leaving', async () => {
  const client = await startClient({ server: true, diskBytes: 100 * 1024 ** 3 });
  onTestFinished(client.kill);
  const { page, card, server } = client;
  const press = (testId: string) => page.getByTestId(testId).click();
  const smsCode = () => server.smsCode(PHONE);
  await signUp(client);
  await setUpDrive(client);
  await vaultIsReady(client);
  const { id } = await importBytes(client, 'will.txt', 'all to the cat');
  await ask(client, 'recovery.sendSms');
  const application = { clientRequestId: 'application-1', smsCode: smsCode(), problemType: 'damaged' };
  await ask(client, 'recovery.submit', application);
  card.pull();
  await spaceStatusIs(client, { kind: 'no-card' });
  card.swap();
  // After the swap, so that the approved serial is that of the new card.
  server.approveRecovery(PHONE, card.identity().serial);
  await spaceStatusIs(client, { kind: 'needs-setup', reason: 'activation' });
  await ask(client, 'activation.detect');
  await ask(client, 'activation.recoverySendSms');
  expect(await ask(client, 'activation.recoveryVerifyDelivery', { smsCode: smsCode() })).toEqual(OK);

  await press('ov-status-action');
  await press('activation-start');
  await press('replacement-continue');
  await page.locator('#activation-pin-input').fill(PIN);
  await page.locator('#activation-pin-confirm-input').fill(PIN);
  await press('activation-pin-submit');
  await press('activation-confirm-submit');
  await page.getByTestId('activation-verify-data').waitFor();
  // The setup has to survive this: once the card is back, the PIN is typed again, this time
  // without its confirmation.
  card.pull();
  await page.locator('[data-testid="activation-connect"][data-status="removed"]').waitFor();
  card.insert();
  await page.locator('#activation-pin-input').fill(PIN);
  await press('activation-pin-submit');
  await press('activation-build-space');
  await press('activation-enter-overview');

  const check = page.getByTestId('recovery-verify');
  await check.getByRole('button', { name: '返回' }).click();
  await press('nav-vault');
  // The check was left unfinished, so the vault shows the state "unknown", and the button there
  // leads back to it.
  await page.locator('[data-state="unknown"]').getByRole('button').click();
  await press('recovery-verify-start');
  await press('recovery-verify-done');
  await vaultIsReady(client);
  expect(String(await exportedBytes(client, id))).toBe('all to the cat');
});
