/*
 * Checks how a forgotten PIN is reset, with real requests between the clients, a card host and a
 * server. The setup hook puts a card into service under the old PIN, hands it to the account on
 * the server and looks up its id. A test then asks for a text-message code, resets the card with
 * it and sets a new PIN. The server keeps a pending flag from the reset until it hears of the new
 * PIN.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import { PHONE, startWorkflows, type Workflows } from './start-workflows';

const FORGOTTEN = '11112222';
const NEW_PIN = '33334444';

let flows: Workflows;
let cardId: string;
beforeEach(async () => {
  flows = await startWorkflows();
  flows.card.putIntoService(FORGOTTEN);
  flows.server.giveCard(PHONE, flows.card.identity());
  ({ cardId } = await flows.binding.resolveCurrentBinding(flows.card.identity().serial));
});
afterEach(() => flows.stop());

/** Gives the reset, to be made with that code or another. */
async function askForCode() {
  const { smsChallengeId } = await flows.pins.requestResetSmsCode(cardId);
  const sent = flows.server.smsCode(PHONE)!;
  // The code is fetched once and kept, while the default proof is issued anew at each call.
  // Passing undefined as the code therefore keeps the good one and lets a test spoil the proof
  // alone.
  return (code = sent, proof = flows.passwordProof('pin-reset')) =>
    flows.pins.resetPin(cardId, smsChallengeId, code, proof, flows.card.identity().serial);
}

async function setPin(pin: string) {
  await flows.adapter.session.logout();
  return flows.pins.completeForcedModify(cardId, pin);
}

async function cardTakes(pin: string) {
  await flows.adapter.session.logout();
  return (await flows.activation.verifyPin(cardId, pin)).ok;
}

const isPending = () => flows.server.world.pinResets.stateOf(cardId).forcedModifyPending;

it('resets with both factors alone, and a code serves until the card has changed', async () => {
  const reset = await askForCode();
  await expect(reset('wrong')).rejects.toMatchObject({ code: 'F45_RESET_SMS_INVALID' });
  await expect(reset(undefined, flows.passwordProof('card-loss-recover'))).rejects.toThrow(/PASSWORD_REAUTH/);
  // Neither refusal reached the card, so the fault set next for call 1 hits the third attempt.
  expect(flows.calls('QCRDResetPin')).toBe(0);
  flows.card.fault({ fn: 'QCRDResetPin', call: 1, how: 26 });
  await expect(reset()).rejects.toMatchObject({ code: 'F45_RESET_CHALLENGE_FAILED' });
  expect(isPending()).toBe(false);

  expect(await reset()).toEqual({ cardId, resetOperationState: 'native-success', forcedModifyPending: true });
  // The wrong code, the wrong proof and the failed card call left the code usable; the reset that
  // succeeded has used it up.
  await expect(reset()).rejects.toMatchObject({ code: 'F45_RESET_SMS_REQUIRED' });
  expect(await setPin(NEW_PIN)).toEqual({ cardId, ok: true, forcedModifyCompleted: true });
  expect([await cardTakes(NEW_PIN), isPending()]).toEqual([true, false]);
});

it('tells a locked card from a refused reset', async () => {
  const reset = await askForCode();
  // Locked after the code was sent, so the refusal can only come from the reset itself.
  flows.card.lock();
  await expect(reset()).rejects.toMatchObject({ code: 'F45_CARD_LOCKED_RESET_UNSUPPORTED' });
});

it.each(['cut-before', 'cut-after'] as const)(
  'goes on to the new PIN when the report of the reset is %s',
  async (how) => {
    const reset = await askForCode();
    flows.server.fault({ path: '/pin-reset/reset-outcome', how });
    expect(await reset()).toMatchObject({ forcedModifyPending: true });
    await setPin(NEW_PIN);
    // Whichever way the report was cut, the log has to end with an accepted outcome followed by
    // the completion.
    expect(flows.server.log().slice(-2)).toMatchObject([
      { path: '/v1/pin-reset/reset-outcome', status: 200 },
      { path: '/v1/pin-reset/forced-modify/complete', status: 200 },
    ]);
    expect([await cardTakes(NEW_PIN), isPending()]).toEqual([true, false]);
  },
);

it('gives the card its new PIN also while the server is away', async () => {
  // The inner await gives the reset function and the outer one runs it, while the server is still
  // up.
  await (await askForCode())();
  await flows.server.stop();
  // The card has changed its PIN, but the server could not be told, hence ok with
  // forcedModifyCompleted false.
  expect(await setPin(NEW_PIN)).toEqual({ cardId, ok: true, forcedModifyCompleted: false });
  expect(await cardTakes(NEW_PIN)).toBe(true);
  await flows.server.start();
});
