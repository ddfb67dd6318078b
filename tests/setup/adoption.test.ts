/*
 * Checks that a replacement card still gets the old card's vault and drive when their adoption was
 * put off or broken off. Two cases activate the new card, leave the offer aside and take it up
 * later by request; the offer has to be gone once it was taken. Between them, two ends at chosen
 * steps are tried through endAdoptionAt. The cases share no client.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import {
  ask,
  giveCardInService,
  openDrive,
  PHONE,
  PIN,
  signUp,
  spaceStatusIs,
  verifyPin,
} from '../client/in-service';
import { startClient } from '../client/start-client';
import { exportedBytes, importBytes, vaultIsReady } from '../vault/client-vault';
import { endAdoptionAt, startAfterEndedAdoption } from './ended-adoption';

it("offers the old card's vault again after it was put off, though the new card has begun an empty one", async () => {
  const client = await startClient({ server: true });
  onTestFinished(client.kill);
  await signUp(client);
  await giveCardInService(client);
  await verifyPin(client);
  await vaultIsReady(client);
  const asset = await importBytes(client, 'will.txt', 'all to the cat');

  // The replacement card was put into service on another computer.
  const { cards, recoveries, accounts } = client.server.world;
  const { userId } = accounts.byPhone(PHONE)!;
  client.card.pull();
  await spaceStatusIs(client, { kind: 'no-card' });
  client.card.swap();
  await spaceStatusIs(client, { kind: 'account-mismatch' });
  // Read after the swap, as it has to be the new card's identity that is approved and bound below.
  const { serial, sign, enc } = client.card.identity();
  // These steps go straight to the server's records and build on each other: the case is opened,
  // approved for the new serial, marked as delivered, tied to the activated card, and rewrapped
  // last.
  recoveries.create(userId, { clientRequestId: 'application-1', problemType: 'lost', ackVersion: 'any' });
  client.server.approveRecovery(PHONE, serial);
  recoveries.deliveryVerified(recoveries.openCase(userId)!);
  const keys = { signKey: Buffer.from(sign).toString('hex'), encKey: Buffer.from(enc).toString('hex') };
  recoveries.cardActivated(cards.update(cards.bind({ serial, userId, ...keys }).cardId, { activated: true }));
  await recoveries.rewrap(recoveries.openCase(userId)!);
  // The same PIN as on the old card, so verifyPin works for both.
  client.card.putIntoService(PIN);

  await ask(client, 'activation.detect');
  await ask(client, 'activation.verifyPin', { pin: PIN });
  expect(await ask(client, 'activation.activate')).toEqual({ ok: true, localData: 'adoptable' });
  // Leaves the setup with the offer not taken, which is what putting it off means here.
  await ask(client, 'activation.reset');
  await verifyPin(client);
  await vaultIsReady(client);
  // The new card now has a vault of its own. That it is empty keeps the offer alive.
  expect(await ask(client, 'vault.status')).toMatchObject({ empty: true });

  expect(await ask(client, 'activation.adoptStatus')).toEqual({ available: true });
  expect(await ask(client, 'activation.adoptLocalData')).toEqual({ ok: true });
  await vaultIsReady(client);
  // Fetched by the id from the import under the old card, so it is the old vault that came back
  // and not a copy under a new id.
  expect(String(await exportedBytes(client, asset.id))).toBe('all to the cat');
  expect(await ask(client, 'activation.adoptStatus')).toEqual({ available: false });
});

it.each([
  ['before the folder of the drive has moved', 4, /^[0-9a-f]{32}$/],
  ['between its records', 6, /^registry\.full/],
])('brings the old drive back after an end %s', async (_case, at, step) =>
  expect(await endAdoptionAt(at)).toMatch(step),
);

it("offers the old card's drive again after it was put off, for as long as the new one is empty", async () => {
  // Ends at step 4, the same point as in the first case above.
  const { client } = await startAfterEndedAdoption(4);
  onTestFinished(client.kill);
  await ask(client, 'activation.detect');
  await ask(client, 'activation.verifyPin', { pin: PIN });
  expect(await ask(client, 'activation.activate')).toEqual({ ok: true, localData: 'adoptable' });
  const proposal = await ask(client, 'activation.precheckSpace');
  expect(await ask(client, 'activation.buildSpace', proposal)).toMatchObject({ ok: true });
  const file = join(client.drives.folder('M')!, '$ Haushalt.xlsx');
  // A file of zero bytes is enough for the new drive to count as used, and the offer is withdrawn.
  writeFileSync(file, '');
  expect(await ask(client, 'activation.adoptStatus')).toEqual({ available: false });
  rmSync(file);

  expect(await ask(client, 'activation.adoptStatus')).toEqual({ available: true });
  expect(await ask(client, 'activation.adoptLocalData')).toEqual({ ok: true });
  // This case has not written that letter, so it comes with the old drive.
  expect(readFileSync(join(await openDrive(client), 'letter.txt'), 'utf8')).toBe('dear all');
  expect(await ask(client, 'activation.adoptStatus')).toEqual({ available: false });
});
