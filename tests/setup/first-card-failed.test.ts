/*
 * Takes one client from signing up without a card to an open drive, although it applies for a
 * replacement before any card was ever activated. Each call relies on the one before: delivery has
 * to be verified before the stage turns to "ready", and only then are the PIN set and the card
 * activated.
 */
import { expect, it, onTestFinished } from 'vitest';
import { ask, PHONE, PIN, proposeSpace, signUp, spaceStatusIs, verifyPin } from '../client/in-service';
import { startClient } from '../client/start-client';

const OK = { ok: true };

it('brings the card into service that was sent for a first one which never belonged to the account', async () => {
  const client = await startClient({ server: true, diskBytes: 100 * 1024 ** 3, card: 'none' });
  onTestFinished(client.kill);
  await signUp(client);
  // Read anew at each use, since the application and the delivery check each follow a sending of
  // their own.
  const smsCode = () => client.server.smsCode(PHONE);
  await ask(client, 'activation.confirmRecoveryDisclosure');
  await ask(client, 'recovery.sendSms');
  const application = { clientRequestId: 'application-1', smsCode: smsCode(), problemType: 'damaged' };
  expect(await ask(client, 'recovery.submit', application)).toMatchObject({ state: 'created' });

  // Swapped before the approval, which is given the serial of the card then in the reader.
  client.card.swap();
  client.server.approveRecovery(PHONE, client.card.identity().serial);
  await spaceStatusIs(client, { kind: 'needs-setup', reason: 'activation' });
  expect(await ask(client, 'activation.detect')).toMatchObject({ replacementStage: 'delivery-verification' });
  await ask(client, 'activation.recoverySendSms');
  expect(await ask(client, 'activation.recoveryVerifyDelivery', { smsCode: smsCode() })).toEqual(OK);
  expect(await ask(client, 'activation.detect')).toMatchObject({ replacementStage: 'ready' });
  expect(await ask(client, 'activation.setPin', { pin: PIN })).toEqual(OK);
  expect(await ask(client, 'activation.activate')).toEqual(OK);

  await verifyPin(client);
  expect(await ask(client, 'recovery.verify')).toMatchObject({ state: 'completed' });
  expect(await ask(client, 'activation.buildSpace', await proposeSpace(client))).toMatchObject(OK);
  await spaceStatusIs(client, { kind: 'open', drive: 'M:' });
});
