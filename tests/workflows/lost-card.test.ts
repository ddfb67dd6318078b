/*
 * Covers two ways on from a card that can no longer be used: the owner finds it again and lifts
 * the loss, or a new card replaces it. Both tests begin with an activated card and register a key
 * on the server, then watch when its wrap can be fetched. In the first the wrap comes back with
 * the recovery. In the second a case goes through application, approval, delivery check,
 * activation, rewrap and verification, in that order, and the tests try some steps too early to
 * see them refused.
 */
import { recordOf } from '@corvel/contract';
import { sm2Encrypt } from '@corvel/gm-crypto';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { PHONE, startWorkflows, type Workflows } from './start-workflows';

let flows: Workflows;
let cardId: string;
beforeEach(async () => {
  flows = await startWorkflows();
  cardId = await flows.activateCard();
});
afterEach(() => flows.stop());

const KEY_ID = '0'.repeat(32);

/**
 * Puts a key straight into the server's store, in the name of the signed-in user. Its 32 bytes are
 * encrypted for the server's current recovery key, and the epoch is stored with them.
 */
function registerKey() {
  const { keys } = flows.server.world;
  const { epoch: rEpoch, publicKey } = keys.recoveryKey();
  const wrapR = Buffer.from(sm2Encrypt(Buffer.from(publicKey, 'hex'), Buffer.alloc(32, 7))).toString(
    'base64url',
  );
  keys.register(
    { keyId: KEY_ID, purpose: 'asset', objectRef: 'a', conversationId: null, rEpoch, wrapR },
    flows.userId(),
  );
}

const wrap = () => flows.send('GET', `/keys/${KEY_ID}/wrap`);
/**
 * The body decides the method: without one the request is a GET. A POST that has nothing to say
 * must therefore pass an empty object.
 */
const recovery = (path: string, body?: object) =>
  flows.send(body ? 'POST' : 'GET', `/data-recovery${path}`, body);

/**
 * Asks for a new message each time, then reads the code that the server sent to the phone.
 */
async function recoveryCode() {
  await recovery('/sms', {});
  return flows.server.smsCode(PHONE);
}

it('does nothing for a lost card until both factors have lifted the loss', async () => {
  const { loss, server } = flows;
  registerKey();
  await loss.reportLost(cardId);
  await expect(loss.reportLost(cardId)).rejects.toMatchObject({ code: 'F43_ALREADY_LOST', status: 409 });
  const forbidden = { code: 'F43_LOST_CARD_OP_FORBIDDEN', status: 403 };
  await expect(flows.computers.bindCurrentPc(cardId)).rejects.toMatchObject(forbidden);
  await expect(flows.pins.requestResetSmsCode(cardId)).rejects.toMatchObject(forbidden);
  // The loss withholds the key, though the card stays in the owner's list.
  expect(await wrap()).toMatchObject({ code: 'KEY_WRAP_UNAVAILABLE' });
  expect(await flows.binding.listMyBoundCards()).toMatchObject([{ cardId }]);

  await loss.requestRecoverSmsCode(cardId);
  const [code, proof] = [server.smsCode(PHONE)!, flows.passwordProof('card-loss-recover')];
  await expect(loss.recover(cardId, 'wrong', proof)).rejects.toMatchObject({
    code: 'F43_RECOVER_SMS_INVALID',
  });
  await expect(loss.recover(cardId, code, 'made up')).rejects.toThrow(/PASSWORD_REAUTH/);
  server.fault({ path: '/card-loss/recover', how: 'cut-after' });
  await expect(loss.recover(cardId, code, proof)).rejects.toThrow('fetch failed');
  // The server had lifted the loss before the answer was cut. Repeating the call with the same
  // code and proof must succeed, although both have been used.
  expect(await loss.recover(cardId, code, proof)).toMatchObject({ lossState: { lossStatus: 'active' } });
  expect(await wrap()).toHaveProperty('wrap');
});

it('moves an account and its keys to the card that was sent, and retires the old one', async () => {
  const { server, card } = flows;
  registerKey();
  // Read before the swap, because identity() tells of the card that is in the reader at the time.
  const oldCardSn = card.identity().serial;
  card.swap();
  const { serial } = card.identity();
  const statusOf = async (cardSn: string) => (await recovery(`/replacement?cardSn=${cardSn}`)).status;
  const apply = (clientRequestId: string, smsCode: unknown) =>
    recovery('/cases', { clientRequestId, smsCode, problemType: 'damaged', ackVersion: 'rcq-2026-11' });
  expect(await statusOf(serial)).toBe('none');

  expect(await apply('request-1', '000')).toMatchObject({ code: 'DATA_RECOVERY_SMS_INVALID' });
  const { outcome, case: created } = await apply('request-1', await recoveryCode());
  expect(outcome).toBe('created');
  // A known request id gives the same case again, even with a wrong code. A new id with a good
  // code opens no second case but gives the one that is open.
  expect(await apply('request-1', '000')).toEqual({ outcome: 'replayed', case: created });
  expect(await apply('request-2', await recoveryCode())).toEqual({ outcome: 'open-exists', case: created });
  expect(await statusOf(serial)).toBe('not-yet');

  server.approveRecovery(PHONE, serial);
  const step = (name: string, body: object) => recovery(`/cases/${recordOf(created).caseId}/${name}`, body);
  expect([await statusOf(serial), await statusOf('another')]).toEqual([
    'needs-delivery-verification',
    'other-card',
  ]);
  // The new card can be bound before its delivery is verified; activating it is what has to wait.
  const newCardId = await flows.bindCard();
  await expect(flows.activation.activateCard(newCardId)).rejects.toMatchObject({
    code: 'DATA_RECOVERY_DELIVERY_UNVERIFIED',
  });
  expect(await step('delivery-verification', { smsCode: '000' })).toMatchObject({
    code: 'DATA_RECOVERY_SMS_INVALID',
  });
  await step('delivery-verification', { smsCode: await recoveryCode() });
  expect(await recovery(`/replacement?cardSn=${serial}`)).toMatchObject({ status: 'ready', oldCardSn });

  await flows.activation.activateCard(newCardId);
  // The restart shows that the outcome of the activation was stored. The world is fetched from the
  // server again afterwards.
  await server.stop();
  await server.start();
  const { cards } = server.world;
  // The new card has taken over the old one's key. The length is checked too, as two missing keys
  // would also be equal.
  expect([cards.get(newCardId)?.atRestKey, cards.get(cardId)?.atRestKey?.length]).toEqual([
    cards.get(cardId)?.atRestKey,
    64,
  ]);
  // The first request may still take the connection of before.
  await expect.poll(() => statusOf(serial)).toBe('activated');
  expect(await statusOf(oldCardSn)).toBe('retired-original');
  expect(await flows.binding.listMyBoundCards()).toMatchObject([{ cardId: newCardId }]);
  expect(await flows.loss.isLost(cardId)).toBe(true);
  // Retired is more than lost: the old card counts as lost, but that loss can no longer be lifted.
  await expect(flows.loss.requestRecoverSmsCode(cardId)).rejects.toMatchObject({ code: 'F43_CARD_RETIRED' });
  expect(await recovery(`/predecessors?cardSn=${serial}`)).toEqual({ cardSns: [oldCardSn] });
  expect(await recovery('/cases/current')).toMatchObject({
    case: { state: 'device-activated', rewrap: { total: 1, done: 0 } },
  });
  // Activation does not bring the key back. It stays unavailable until the rewrap step has dealt
  // with the one key registered above.
  expect(await wrap()).toMatchObject({ code: 'KEY_WRAP_UNAVAILABLE' });

  const { stateRev, rewrap } = await step('rewrap', {});
  expect([rewrap, await wrap()]).toEqual([
    { total: 1, done: 1, failed: 0 },
    expect.objectContaining({ keyId: KEY_ID }),
  ]);
  // The case has moved on since revision 1, so this verification is refused. The revision from the
  // rewrap answer is accepted and completes the case.
  expect(await step('verification', { expectedRev: 1, ok: true })).toMatchObject({
    code: 'DATA_RECOVERY_STALE',
  });
  await step('verification', { expectedRev: stateRev, ok: true });
  expect(await recovery('/cases/current')).toMatchObject({ case: { state: 'completed' } });
  // With the case completed, the new card is no longer a replacement in progress, while the old
  // one stays retired.
  expect([await statusOf(serial), await statusOf(oldCardSn)]).toEqual(['none', 'retired-original']);
});
