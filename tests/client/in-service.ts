/**
 * From nothing to the open drive, by requests alone:
 *
 *   const client = await startInService();                       // signed in, card in service, PIN verified, M: open
 *   writeFileSync(join(client.drives.folder('M')!, 'a.txt'), '');
 *   await ask(client, 'space.status');                           // a request's result, typed
 *   await client.restart();                                      // still signed in
 *   await openDrive(client);                                     // or verifyPin(client) alone
 */
import { expect } from 'vitest';
import type { RequestMethod, RequestResult } from '#shared/requests';
import type { SpaceStatus } from '#shared/space';
import { GIB } from '#shared/storage-sizes';
import { eventually } from './eventually';
import { type Client, type ClientOptions, startClient } from './start-client';

export const PHONE = '13800000001';
export const PASSWORD = 'abcd1234';
export const PIN = '24681357';

/** What requests need of a client. */
export type Asked = Pick<Client, 'invoke'>;

/** Fails unless a handler has answered. */
export async function ask<M extends RequestMethod>(
  client: Asked,
  method: M,
  params?: unknown,
): Promise<RequestResult<M>> {
  const response = await client.invoke(method, params);
  if (!response.ok) throw new Error(`${method}: ${JSON.stringify(response.error)}`);
  return response.result as RequestResult<M>;
}

/** Waits until the status has these fields. */
export async function spaceStatusIs(client: Asked, status: Partial<SpaceStatus>): Promise<void> {
  await eventually(async () => expect(await ask(client, 'space.status')).toMatchObject(status));
}

/** A new account, signed in so that it stays so over a restart. */
export async function signUp(client: Client, phone = PHONE): Promise<void> {
  await ask(client, 'account.sendRegisterSms', { phone });
  await ask(client, 'account.verifyRegisterSms', { phone, smsCode: client.server.smsCode(phone) });
  expect(await ask(client, 'account.register', { phone, password: PASSWORD })).toMatchObject({ ok: true });
  await ask(client, 'settings.logout');
  await signIn(client, phone);
}

export async function signIn(client: Asked, phone = PHONE): Promise<void> {
  const credentials = { phone, password: PASSWORD, remember: true };
  expect(await ask(client, 'account.login', credentials)).toMatchObject({ ok: true });
}

/** The inserted card becomes that account's, with `PIN`; it has no space yet. */
export async function giveCardInService(client: Client, phone = PHONE): Promise<void> {
  client.card.putIntoService(PIN);
  client.server.giveCard(phone, client.card.identity());
  const needsSpace = { kind: 'needs-setup', reason: 'space' };
  await eventually(async () => expect(await ask(client, 'space.recheckStatus')).toEqual(needsSpace));
}

/** The wizard opens by itself once after a sign-in, when the card or this computer isn't set up. */
export async function leaveWizard({ page }: Client): Promise<void> {
  await page.getByTestId('activation-later').click();
  await page.getByTestId('app-shell').waitFor();
}

/** Takes setup up to the point where it proposes a space, for a card that is in service. */
export async function proposeSpace(client: Client): Promise<{ capacityGb: number; drive: string }> {
  expect(await ask(client, 'activation.detect')).toMatchObject({ outcome: 'already-current-account' });
  expect(await ask(client, 'activation.verifyPin', { pin: PIN })).toEqual({ ok: true });
  await ask(client, 'activation.recoveryDisclosure');
  await ask(client, 'activation.confirmRecoveryDisclosure');
  expect(await ask(client, 'activation.activate')).toEqual({ ok: true });
  const proposal = await ask(client, 'activation.precheckSpace');
  if (proposal.kind !== 'ok') throw new Error(`no space is proposed: ${proposal.kind}`);
  return { capacityGb: proposal.capacityGb, drive: proposal.drive };
}

/** A new card's whole setup, with the key that `giveCardInService` leaves out: a replacement card can read its drive. */
export async function setUpDrive(client: Client): Promise<void> {
  await leaveWizard(client);
  await spaceStatusIs(client, { kind: 'needs-setup', reason: 'activation' });
  await ask(client, 'activation.detect');
  expect(await ask(client, 'activation.setPin', { pin: PIN })).toEqual({ ok: true });
  await ask(client, 'activation.confirmRecoveryDisclosure');
  expect(await ask(client, 'activation.activate')).toEqual({ ok: true });
  const target = await ask(client, 'activation.precheckSpace');
  expect(await ask(client, 'activation.buildSpace', target)).toMatchObject({ ok: true });
}

/** Waits until the PIN is due, as it is after a start, an insertion or a sleep. */
export async function verifyPin(client: Asked, pin = PIN): Promise<void> {
  const answer = await eventually(async () => {
    const result = await ask(client, 'space.verifyPin', { pin });
    expect(result).not.toMatchObject({ reason: 'not-needed' });
    return result;
  });
  expect(answer).toEqual({ ok: true });
}

/** The PIN, then the drive. Gives the native folder behind it. */
export async function openDrive(client: Client): Promise<string> {
  await verifyPin(client);
  const { status } = await ask(client, 'space.open', { explorer: false });
  if (status.kind !== 'open') throw new Error(`the drive did not open: ${status.kind}`);
  return client.drives.folder(status.drive.charAt(0))!;
}

/** The space has 50 GiB, on a disk of 100 unless the options name another. End the client with `kill` or `stop`. */
export async function startInService({
  phone = PHONE,
  ...options
}: ClientOptions & { phone?: string } = {}): Promise<Client> {
  const client = await startClient({ server: true, diskBytes: 100 * GIB, ...options });
  try {
    await signUp(client, phone);
    await giveCardInService(client, phone);
    await leaveWizard(client);
    expect(await ask(client, 'activation.buildSpace', await proposeSpace(client))).toMatchObject({
      ok: true,
    });
    await spaceStatusIs(client, { kind: 'open' });
    return client;
  } catch (error) {
    await client.kill();
    throw new Error(`the card did not come into service:\n${client.log.join('\n')}`, { cause: error });
  }
}
