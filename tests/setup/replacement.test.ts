/*
 * Follows one user's data through the loss of a card: the first test moves the local folders to
 * the replacement, the second gets their contents back by the recovery's verification. Both work
 * on the clients, the conversation and the asset that beforeAll prepares, so they can't run alone
 * or in another order. Two clients take part, so that messages can be checked at both ends.
 */
import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { deriveCardScopeId } from '../../src/main/card-scope';
import { eventually } from '../client/eventually';
import { ask, PIN, spaceStatusIs, verifyPin } from '../client/in-service';
import type { Client } from '../client/start-client';
import { conversationsAreReady, LI_PHONE, startContacts, timelineOf } from '../conversation/contacts';
import { exportedBytes, importBytes, vaultIsReady } from '../vault/client-vault';

const OK = { ok: true };

// Somebody who uses all four areas loses the card: each test goes on where the one before has ended.
let li: Client;
let wu: Client;
let conversationId: string;
let stop: () => Promise<void>;
let assetId: string;

beforeAll(async () => {
  ({ li, wu, conversationId, stop } = await startContacts());
  await vaultIsReady(li);
  assetId = (await importBytes(li, 'will.txt', 'all to the cat')).id;
  await ask(li, 'cloud.createFolder', { parentId: null, name: '合同' });
  await ask(li, 'conversation.sendText', { conversationId, text: '你好' });
  await ask(wu, 'conversation.sendText', { conversationId, text: 'hello' });
  // Waits until both messages are in li's timeline, so that the card isn't lost while one is still
  // on its way.
  await timelineOf(li, conversationId, 2);
  const { counterpartUserId } = (await summaries())[0]!;
  await ask(li, 'conversation.setRemark', { userId: counterpartUserId, remark: '老吴' });
});
// When the start itself fails, stop was never set, and calling it would hide the real error.
afterAll(() => stop?.());

async function summaries() {
  const list = await ask(li, 'conversation.list');
  return list.ok ? list.conversations : [];
}

const foldersIn = (area: string) => readdirSync(join(li.drives.folder('D')!, area));

/**
 * Leaves out the folder's name, which changes with the card, so that the states before and after
 * the adoption can be compared. The same name and modification time mean that nothing has written
 * to the file.
 */
const driveFile = () => {
  const [folder] = foldersIn('space');
  const name = foldersIn(`space/${folder}`).find((entry) => entry.endsWith('.vhdx'));
  return { name, mtimeMs: statSync(join(li.drives.folder('D')!, 'space', folder!, name!)).mtimeMs };
};

it("gives the lost card's folders to its replacement, also a drive that it can't read", async () => {
  const smsCode = () => li.server.smsCode(LI_PHONE);
  li.card.pull();
  await spaceStatusIs(li, { kind: 'no-card' });
  // Until then the driver may still write the file.
  const dismount = () => li.card.log().findLast(({ fn }) => fn === 'QCRDDismountVolume');
  await expect.poll(() => dismount()?.end).toBeDefined();
  const kept = driveFile();
  expect(await ask(li, 'settings.lossReport')).toEqual(OK);
  await ask(li, 'recovery.sendSms');
  await ask(li, 'recovery.submit', {
    clientRequestId: 'application-1',
    smsCode: smsCode(),
    problemType: 'lost',
  });
  li.card.swap();
  // Read after the swap: this is the new card's serial, and the folder names expected below derive
  // from it.
  const { serial } = li.card.identity();
  li.server.approveRecovery(LI_PHONE, serial);
  await spaceStatusIs(li, { kind: 'needs-setup', reason: 'activation' });
  await ask(li, 'activation.recoverySendSms');
  expect(await ask(li, 'activation.recoveryVerifyDelivery', { smsCode: smsCode() })).toEqual(OK);
  await ask(li, 'activation.detect');
  expect(await ask(li, 'activation.setPin', { pin: PIN })).toEqual(OK);
  expect(await ask(li, 'activation.activate')).toEqual({ ok: true, localData: 'adopted' });
  // Exactly one folder may be left in each area, so a copy under the lost card's name would fail
  // here too.
  for (const area of ['space', 'vault', 'conversation']) {
    expect(foldersIn(area)).toEqual([deriveCardScopeId(serial)]);
  }
  await verifyPin(li);
  // The new card can't open the old drive yet. The failed attempt must neither touch its file nor
  // leave anything at M:.
  expect(await ask(li, 'space.open')).toMatchObject({ status: { kind: 'open-failed' } });
  expect([driveFile(), li.drives.folder('M')]).toEqual([kept, null]);
});

it('reaches all data after the verification, though every area was looked at before its keys were ready', async () => {
  // These looks come before the verification on purpose: an area that held on to what it found
  // without keys would still show it afterwards. The cloud folder's name, for one, is null here
  // and has to be readable below.
  await eventually(async () => expect((await ask(li, 'vault.status')).kind).not.toBe('loading'));
  await conversationsAreReady(li);
  await ask(li, 'conversation.timeline', { conversationId });
  expect(await ask(li, 'cloud.list', { parentId: null })).toMatchObject({ items: [{ name: null }] });

  // The space stays incomplete because its drive didn't open, which must not keep the other three
  // areas from being recovered.
  expect(await ask(li, 'recovery.verify')).toMatchObject({
    areas: { space: 'incomplete', vault: 'ok', conversation: 'ok', cloud: 'ok' },
    materials: 'ready',
  });
  expect(await ask(li, 'cloud.list', { parentId: null })).toMatchObject({ items: [{ name: '合同' }] });
  expect(await timelineOf(li, conversationId, 2)).toMatchObject([{ text: '你好' }, { text: 'hello' }]);
  expect(await summaries()).toMatchObject([{ remark: '老吴', lastText: 'hello' }]);
  expect(String(await exportedBytes(li, assetId))).toBe('all to the cat');

  // Reading old messages isn't enough: the new card must also be able to send one that wu can
  // read, the third after the two from the beginning.
  await ask(li, 'conversation.sendText', { conversationId, text: 'new card' });
  expect((await timelineOf(wu, conversationId, 3)).at(-1)).toMatchObject({ text: 'new card' });
});
