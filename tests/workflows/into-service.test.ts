/*
 * Follows a card from its first binding through activation to the registration of the computer,
 * and breaks requests on the way. A cut-before fault loses the request, a cut-after fault loses
 * only the answer, so the client sees a failure although the server has done the work. After a
 * cut, the tests repeat or resume the step and then compare what the server holds, what the card
 * was asked to do and what the clients report. The tests share nothing but the helpers, as the
 * setup hook starts a new set of workflows for each.
 */
import { FACTORY_PIN } from '@corvel/card-defaults';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { PHONE, startWorkflows, type Workflows } from './start-workflows';

let flows: Workflows;
beforeEach(async () => {
  flows = await startWorkflows();
});
afterEach(() => flows.stop());

/**
 * Undefined as long as the signed-in user has no card in service. Binding alone does not change
 * that; a confirmed activation does.
 */
const inService = () => flows.server.world.cards.inService(flows.userId())?.serial;

it('binds a card for whoever knows its PIN, and for nobody else afterwards', async () => {
  const { binding, card, server } = flows;
  const { serial } = card.identity();
  await expect(binding.bindToCurrentUser({ pin: '00000000' })).rejects.toMatchObject({
    code: 'F41_PIN_VERIFY_FAILED',
    message: 'left=5',
  });
  // The wrong PIN was refused at the card, before any request went out.
  expect(server.log()).toEqual([]);

  server.fault({ method: 'POST', path: '/card-bindings', how: 'cut-after' });
  await expect(binding.bindToCurrentUser({ pin: FACTORY_PIN })).rejects.toThrow();
  // The bind call threw, yet the binding exists: the cut took away the answer, not the work.
  const { cardId } = await binding.resolveCurrentBinding(serial);
  expect(await binding.queryByCardSn(serial)).toEqual({
    bindingStatus: 'bound-current-user',
    cardIdentity: { cardId },
  });
  expect(inService()).toBeUndefined();

  // Replaces the session that the clients share, so the same client objects now act for another
  // user while the same card stays in the reader.
  flows.signIn('13800000002', 'DESK');
  expect(await binding.queryByCardSn(serial)).toEqual({ bindingStatus: 'bound-other-user' });
  await expect(binding.bindToCurrentUser({ pin: FACTORY_PIN })).rejects.toMatchObject({
    code: 'F41_BOUND_OTHER_USER',
  });
  await expect(flows.loss.reportLost(cardId)).rejects.toMatchObject({ code: 'F43_CARD_NOT_BOUND' });
  await expect(flows.activation.activateCard(cardId)).rejects.toMatchObject({ code: 'F42_CARD_NOT_BOUND' });
  await expect(flows.pins.requestResetSmsCode(cardId)).rejects.toMatchObject({ code: 'F45_CARD_NOT_BOUND' });
  await expect(flows.computers.fetchServerBindings(cardId)).rejects.toMatchObject({
    code: 'F44_CARD_NOT_OWNED',
  });
});

it('binds no card whose signature does not cover the challenge', async () => {
  const { serial: cardSn, sign, enc } = flows.card.identity();
  const text = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64url');
  const bootstrap = (stage: unknown) => ({ 'x-card-user-binding-bootstrap': String(stage) });
  const request = { cardSn, requestId: 'request' };
  const challenge = await flows.send('POST', '/card-bindings/challenge', request, bootstrap('pending'));
  // A real signature by the card, but over other bytes. Serial, challenge and public keys are
  // genuine, which leaves the signature as the reason for the refusal.
  const signedChallenge = text(await flows.macs.signCardSig(Buffer.from('something else')));
  const proof = {
    ...request,
    ...challenge,
    signedChallenge,
    devicePubkeys: { sign: text(sign), enc: text(enc) },
  };
  // send does not throw when the server refuses; the error code is read from the fields of the
  // answer.
  expect(await flows.send('POST', '/card-bindings', proof, bootstrap(challenge.bindChallenge))).toMatchObject(
    {
      code: 'F41_PROOF_INVALID',
    },
  );
  expect(await flows.binding.listMyBoundCards()).toEqual([]);
});

it.each([
  ['/card-activations', 'cut-before'],
  ['/card-activations', 'cut-after'],
  ['/card-activations/*/confirm', 'cut-before'],
  ['/card-activations/*/confirm', 'cut-after'],
] as const)('takes an activation up again after %s was %s, and imports the key once', async (path, how) => {
  const { activation, server, card } = flows;
  const cardId = await flows.bindCard();
  server.fault({ method: 'POST', path, how });
  await expect(activation.activateCard(cardId)).rejects.toThrow();
  expect(await activation.resumeActivation(cardId)).toEqual({
    cardId,
    isActivated: true,
    serverState: 'server-confirmed',
  });
  // One import, whichever of the two requests was cut and on whichever side. The second resume
  // gives null because nothing is left to do.
  expect([inService(), flows.calls('QCRDImportKey'), await activation.resumeActivation(cardId)]).toEqual([
    card.identity().serial,
    1,
    null,
  ]);
});

it('confirms an import of which the card host never told', async () => {
  const { activation, card } = flows;
  const cardId = await flows.bindCard();
  // The import takes place but its result never arrives. The first activation therefore reports a
  // failed import, while the second finds the card already activated. Only the resume tells the
  // server, which then counts the card as in service.
  card.fault({ fn: 'QCRDImportKey', call: 1, how: 'silent-after' });
  await expect(activation.activateCard(cardId)).rejects.toMatchObject({
    code: 'F42_ACTIVATION_KEY_IMPORT_FAILED',
  });
  await expect(activation.activateCard(cardId)).rejects.toMatchObject({ code: 'F42_ALREADY_ACTIVATED' });
  expect(inService()).toBeUndefined();
  await activation.resumeActivation(cardId);
  expect(inService()).toBe(card.identity().serial);
});

it.each([
  ['/pc-bindings/prepare', 'cut-before', false],
  ['/pc-bindings/prepare', 'cut-after', false],
  ['/pc-bindings/commit', 'cut-before', false],
  ['/pc-bindings/commit', 'cut-after', true],
] as const)('registers this computer once, also after %s was %s', async (path, how, registered) => {
  const { computers, server } = flows;
  const cardId = await flows.activateCard();
  // The last column of the table says whether the server knows the computer after the cut. Only a
  // commit that was carried out registers it: a prepare that arrived, or a commit that did not,
  // leaves it unregistered.
  server.fault({ path, how });
  await expect(computers.bindCurrentPc(cardId)).rejects.toMatchObject({
    code: 'F44_BIND_SERVER_UNREACHABLE',
    status: 0,
  });
  // The card knew the computer before, so it keeps it: only the server can tell that something is left to do.
  expect(await computers.isCurrentPcMacBoundLocally(cardId)).toBe(true);
  expect(await computers.isCurrentPcRegistered(cardId)).toBe(registered);

  // The repeated call has to finish what the cut left. The list must hold exactly one entry, so a
  // second registration would fail here, and the journal entry must be gone.
  await computers.bindCurrentPc(cardId);
  expect(await computers.fetchServerBindings(cardId)).toMatchObject([
    { bindingStatus: 'active', deviceLabel: 'DESK' },
  ]);
  expect(flows.journalStore.get(cardId)).toBeNull();
});

it('knows a client that was installed anew by its address, and takes no sixth computer', async () => {
  const { computers } = flows;
  const cardId = await flows.bindCard();
  await expect(computers.bindCurrentPc(cardId)).rejects.toMatchObject({
    code: 'F44_CARD_NOT_ACTIVATED',
    status: 409,
  });
  await flows.activation.activateCard(cardId);
  // Five sign-ins under different computer names, all on the same machine and with the same card,
  // fill the limit.
  for (const computer of ['A', 'B', 'C', 'D', 'E']) {
    flows.signIn(PHONE, computer);
    await computers.bindCurrentPc(cardId);
  }
  flows.signIn(PHONE, 'F');
  // F has never been bound under that name, yet it counts as registered, since the machine's
  // address is the same.
  expect(await computers.isCurrentPcRegistered(cardId)).toBe(true);

  expect(await computers.unbindCurrentPcLocalFirst(cardId)).toEqual({
    cardId,
    ok: true,
    pendingServerRevoke: true,
  });
  // The unbinding has so far taken effect on the card alone. With the revoke still pending, the
  // server goes on counting five computers and refuses F.
  await expect(computers.bindCurrentPc(cardId)).rejects.toMatchObject({
    code: 'F44_PC_LIMIT_REACHED',
    status: 409,
  });
  // The refused attempt must not leave the computer bound on the card.
  expect(await computers.getCardLocalBindingView(cardId)).toMatchObject({ boundCount: 0 });
});
