import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { eventually } from '../client/eventually';
import { ask, PASSWORD, PHONE, PIN, setUpDrive, signUp, spaceStatusIs } from '../client/in-service';
import { type Client, startClient } from '../client/start-client';

const NEW_PIN = '97531864';
const OK = { ok: true };
const OUTCOME = '/pin-reset/reset-outcome';
const COMM_FAIL = 17;
const LIMIT_MS = 180_000;

// One card whose PIN is forgotten again and again: each test goes on where the one before has ended.
let client: Client;

beforeAll(async () => {
  client = await startClient({ server: true, diskBytes: 100 * 1024 ** 3 });
  await signUp(client);
  await setUpDrive(client);
  await client.restart();
  await spaceStatusIs(client, { kind: 'pin-required' });
}, LIMIT_MS);
afterAll(() => client.kill());

const smsCode = () => client.server.smsCode(PHONE);

async function resetPin() {
  expect(await ask(client, 'settings.resetPinSms')).toMatchObject(OK);
  return ask(client, 'settings.resetPin', { smsCode: smsCode(), password: PASSWORD });
}

async function setNewPin(): Promise<void> {
  const { page } = client;
  await page.getByTestId('rpin-next').fill(NEW_PIN);
  await page.getByTestId('rpin-confirm').fill(NEW_PIN);
  await page.getByTestId('rpin-set').click();
}

/** By the button that stands in place of the request for the PIN. */
async function goFromVaultToNewPin(): Promise<void> {
  await client.page.getByTestId('nav-vault').click();
  await client.page.locator('[data-state="new-pin"]').getByRole('button').click();
}

it(
  'asks for the new PIN after a reload of the page',
  async () => {
    expect(await resetPin()).toEqual(OK);
    await client.page.reload();
    await goFromVaultToNewPin();
    await setNewPin();
    await client.page.getByTestId('rpin-success').waitFor();
    expect(await ask(client, 'space.status')).toEqual({ kind: 'pin-required' });
  },
  LIMIT_MS,
);

it(
  'asks for the new PIN after an end of the client while the service was being told of the reset',
  async () => {
    client.server.fault({ path: OUTCOME, how: 'late' });
    void resetPin().catch(() => undefined);
    await eventually(() => expect(client.server.log().at(-1)?.path).toContain(OUTCOME));
    await client.kill();
    await client.restart();
    await spaceStatusIs(client, { kind: 'pin-required', newPinDue: true });
    await goFromVaultToNewPin();
    await setNewPin();
    await client.page.getByTestId('rpin-success').waitFor();
  },
  LIMIT_MS,
);

it(
  'leads to another reset after one that the card has left open',
  async () => {
    client.card.fault({ fn: 'QCRDResetPin', call: 1, how: COMM_FAIL });
    expect(await resetPin()).toEqual({ ok: false, reason: 'unknown' });
    await client.restart();
    await goFromVaultToNewPin();
    await setNewPin();
    const { page } = client;
    await page.getByTestId('rpin-again').click();
    await page.getByTestId('rpin-get-code').click();
    await page.getByTestId('rpin-get-code').getByText(/\d/).waitFor();
    await page.getByTestId('rpin-sms').fill(smsCode()!);
    await page.getByTestId('rpin-password').fill(PASSWORD);
    await page.getByTestId('rpin-reset').click();
    await setNewPin();
    await page.getByTestId('rpin-success').waitFor();
  },
  LIMIT_MS,
);

it(
  "goes on with the check of a replacement card's data once the new PIN is set",
  async () => {
    await replaceCard();
    await client.restart();
    await spaceStatusIs(client, { kind: 'pin-required' });
    await client.page.getByTestId('recovery-verify-pin').waitFor();
    expect(await resetPin()).toEqual(OK);
    await client.page.getByTestId('recovery-new-pin').waitFor();
    await client.restart();
    const { page } = client;
    await page.getByTestId('recovery-new-pin').waitFor();
    await setNewPin();
    await page.getByTestId('recovery-verify-pin').click();
    await page.getByTestId('pin-verify-field').locator('input').fill(NEW_PIN);
    await page.keyboard.press('Enter');
    await page.getByTestId('recovery-verify-start').click();
    await page.getByTestId('recovery-verify-done').click();
    await spaceStatusIs(client, { kind: 'open' });
  },
  LIMIT_MS,
);

it(
  'asks for the new PIN also where an unknown file keeps the drive shut',
  async () => {
    await client.stop();
    const disk = client.drives.folder('D')!;
    const registry = readdirSync(disk, { recursive: true, encoding: 'utf8' }).filter((name) =>
      name.endsWith('registry.full.json'),
    );
    for (const name of registry) rmSync(join(disk, name));
    await client.restart();
    await spaceStatusIs(client, { kind: 'old-file' });
    expect(await resetPin()).toEqual(OK);
    await client.restart();
    await spaceStatusIs(client, { kind: 'old-file' });
    await goFromVaultToNewPin();
    await client.page.getByTestId('rpin-next').waitFor();
  },
  LIMIT_MS,
);

/** By one that was sent for it, with the check of the data still to be done. */
async function replaceCard(): Promise<void> {
  client.card.swap();
  await ask(client, 'recovery.sendSms');
  const application = { clientRequestId: 'application-1', smsCode: smsCode(), problemType: 'damaged' };
  expect(await ask(client, 'recovery.submit', application)).toMatchObject({ state: 'created' });
  client.server.approveRecovery(PHONE, client.card.identity().serial);
  expect(await ask(client, 'activation.detect')).toMatchObject({ outcome: 'replacement-card' });
  await ask(client, 'activation.recoverySendSms');
  expect(await ask(client, 'activation.recoveryVerifyDelivery', { smsCode: smsCode() })).toEqual(OK);
  expect(await ask(client, 'activation.detect')).toMatchObject({ replacementStage: 'ready' });
  expect(await ask(client, 'activation.setPin', { pin: PIN })).toEqual(OK);
  expect(await ask(client, 'activation.activate')).toEqual({ ok: true, localData: 'adopted' });
}
