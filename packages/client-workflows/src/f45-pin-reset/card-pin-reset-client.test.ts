/*
 * Runs the PIN reset client against a scripted server and a fake card, mostly through a reset
 * followed by the change to a new PIN. The fake card keeps its PIN and a count of wrong tries in
 * `state`, and that count shows which PINs the client has offered. Tests change `script` to make
 * the server refuse or stay silent, override single card calls to lose an answer, and set
 * `state.pin` by hand to decide what the card really did. The journal store outlives a client, so
 * `start` can play a restart.
 */
import { expect, it, vi } from 'vitest';
import { answer, NO_ANSWER, refusal, scriptedServer } from '../frame/scripted-server';
import {
  CardPinResetClient,
  type F45CardPort,
  F45_FACTORY_DEFAULT_PIN as FACTORY,
} from './card-pin-reset-client';
import { InMemoryResetJournalStore } from './reset-journal';

const OUTCOME = 'POST /pin-reset/reset-outcome';
const COMPLETE = 'POST /pin-reset/forced-modify/complete';
const REPORTED = answer({ resetOperationState: 'done', forcedModifyPending: true });
const [FIRST, SECOND] = ['11112222', '33334444'];

function setUp() {
  const server = scriptedServer({
    'POST /pin-reset/challenge': answer({
      resetOperationId: 'id',
      resetOperationProof: 'proof',
      raHex: '',
      sabHex: '',
    }),
    [OUTCOME]: REPORTED,
    [COMPLETE]: answer({ forcedModifyPending: false }),
    '*': refusal(503),
  });
  const state = { pin: FACTORY, loggedIn: false, wrongTries: 0 };
  const fits = (pin: string) => {
    if (pin !== state.pin) state.wrongTries++;
    return pin === state.pin;
  };
  const card = {
    queryCardInfo: async () => ({ activated: true, locked: false, leftRetryCnt: 6 }),
    // A logged-in card accepts any PIN here without counting a try, while `changePin` below still
    // checks the old one.
    verifyPin: async (pin) => ({ ok: state.loggedIn || fits(pin), leftRetryCnt: 5, locked: false }),
    changePin: vi.fn<F45CardPort['changePin']>(async (oldPin, newPin) => {
      if (!fits(oldPin)) return { kind: 'old-pin-incorrect', leftRetryCnt: 5 };
      state.pin = newPin;
      return { kind: 'ok', leftRetryCnt: 6 };
    }),
    // The fake reset leaves `state.pin` alone, so a test that has changed the PIN must put the
    // factory one back itself.
    getChallengeCode: async () => new Uint8Array(16),
    resetPin: vi.fn<F45CardPort['resetPin']>(async () => ({ kind: 'success' })),
  } satisfies F45CardPort;
  const journalStore = new InMemoryResetJournalStore();
  const start = () => new CardPinResetClient({ ...server.options, card, journalStore });
  const client = start();
  return {
    ...server,
    state,
    card,
    client,
    /** Another run of the program, which knows what was recorded and no PIN. */
    start,
    // A serial number in the journal means that a new PIN is still owed: the client empties it
    // once the card has taken one.
    isDue: () => Boolean(journalStore.getByCardId('card')?.cardSn),
    reset: () => client.resetPin('card', 'challenge', '123456', 'proof', 'serial'),
  };
}

// After the lost answer the client tries FIRST, then the factory PIN. A card that took FIRST
// therefore costs no wrong try, and one that didn't costs one. In the last row the login lets
// FIRST pass `verifyPin`, and the wrong try comes from `changePin` instead.
it.each([
  ['took it', FIRST, false, FIRST, 0],
  ['took it', FIRST, false, SECOND, 0],
  ['did not take it', FACTORY, false, FIRST, 1],
  ['did not take it', FACTORY, false, SECOND, 1],
  ['did not take it', FACTORY, true, FIRST, 1],
])(
  'finds the PIN of a card that %s unanswered (%s, logged in %s, then %s)',
  async (_case, pin, loggedIn, wanted, wrongTries) => {
    const { client, card, state, reset, isDue } = setUp();
    await reset();
    card.changePin.mockResolvedValueOnce({ kind: 'io-unknown' });
    await expect(client.completeForcedModify('card', FIRST)).rejects.toMatchObject({
      code: 'F45_CARD_IO_UNKNOWN',
    });
    Object.assign(state, { pin, loggedIn });
    expect(isDue()).toBe(true);
    await client.completeForcedModify('card', wanted);
    expect([isDue(), state]).toMatchObject([false, { pin: wanted, wrongTries }]);
  },
);

// A new run remembers no PIN from the change, only that one was under way. It tries the factory
// PIN first and then the one entered now, so here the card that took FIRST costs the wrong try.
it.each([
  ['took it', FIRST, FIRST, 1],
  ['did not take it', FACTORY, FIRST, 0],
  ['did not take it', FACTORY, SECOND, 0],
])(
  'sets the new PIN after an end in the middle of a change, when the card %s (%s, then %s)',
  async (_case, pin, wanted, wrongTries) => {
    const { client, card, state, reset, start, isDue } = setUp();
    await reset();
    // This change never settles, which stands for a program that ended in the middle of it. It
    // can't be awaited, so the test waits for the call itself; by then the journal already says
    // that a new PIN is in flight.
    card.changePin.mockReturnValueOnce(new Promise(() => undefined));
    void client.completeForcedModify('card', FIRST);
    await vi.waitFor(() => expect(card.changePin).toHaveBeenCalled());
    state.pin = pin;
    await start().completeForcedModify('card', wanted);
    expect([isDue(), state]).toMatchObject([false, { pin: wanted, wrongTries }]);
  },
);

it('records a reset before the card is asked for it, and forgets only one that surely failed', async () => {
  const { card, script, reset, isDue } = setUp();
  script[OUTCOME] = NO_ANSWER;
  card.resetPin.mockImplementation(async () => {
    // Checked inside the card's call, since a definite failure removes the record again right
    // afterwards.
    expect(isDue()).toBe(true);
    return { kind: 'failed', reason: 'challenge-failed' };
  });
  await expect(reset()).rejects.toMatchObject({ code: 'F45_RESET_CHALLENGE_FAILED' });
  expect(isDue()).toBe(false);

  card.resetPin.mockResolvedValueOnce({ kind: 'unknown' });
  await expect(reset()).rejects.toMatchObject({ code: 'F45_RESET_OUTCOME_UNRESOLVED' });
  // What the first has left open, the second doesn't settle.
  await expect(reset()).rejects.toMatchObject({ code: 'F45_RESET_CHALLENGE_FAILED' });
  // The failed third reset put back the journal of the second, whose outcome is still unknown.
  expect(isDue()).toBe(true);
});

it('offers no PIN after a reset without an answer, and after the next reset the factory PIN alone', async () => {
  const { client, card, state, reset } = setUp();
  await reset();
  card.changePin.mockResolvedValueOnce({ kind: 'io-unknown' });
  await expect(client.completeForcedModify('card', FIRST)).rejects.toThrow();
  card.resetPin.mockResolvedValueOnce({ kind: 'unknown' });
  await expect(reset()).rejects.toThrow();
  // Neither FIRST nor the factory PIN fits now, so offering either would show in `wrongTries`. The
  // count of 0 at the end also proves that the next reset dropped FIRST from the candidates.
  state.pin = SECOND;
  await expect(client.completeForcedModify('card', FIRST)).rejects.toMatchObject({
    code: 'F45_RESET_CHALLENGE_FAILED',
  });
  await reset();
  state.pin = FACTORY;
  await client.completeForcedModify('card', SECOND);
  expect(state).toMatchObject({ pin: SECOND, wrongTries: 0 });
});

it('offers the factory PIN once to a card that has another, until the next reset', async () => {
  const { client, state, reset } = setUp();
  await reset();
  state.pin = SECOND;
  await expect(client.completeForcedModify('card', '1234567')).rejects.toMatchObject({
    code: 'F45_PIN_FORMAT_INVALID',
  });
  // Only the first press reaches the card. Its refusal clears the journal, so the other two fail
  // before any PIN is tried, and `wrongTries` ends at 1.
  for (let press = 0; press < 3; press++) {
    await expect(client.completeForcedModify('card', FIRST)).rejects.toMatchObject({
      code: 'F45_RESET_CHALLENGE_FAILED',
    });
  }
  await reset();
  state.pin = FACTORY;
  await client.completeForcedModify('card', FIRST);
  expect(state).toMatchObject({ pin: FIRST, wrongTries: 1 });
});

it('reports a reset of unknown outcome as that, and never repeats it', async () => {
  const { client, card, sent, script, reset } = setUp();
  card.resetPin.mockResolvedValue({ kind: 'unknown' });
  await expect(reset()).rejects.toMatchObject({ code: 'F45_RESET_OUTCOME_UNRESOLVED' });
  script[OUTCOME] = NO_ANSWER;
  // Silence is passed on to the caller, whereas the refusal with 409 below is swallowed and gives
  // the unresolved state.
  await expect(client.resumePendingResetOperation('card')).rejects.toBe(NO_ANSWER);
  script[OUTCOME] = refusal(409);
  expect(await client.resumePendingResetOperation('card')).toEqual({ state: 'reset-outcome-unresolved' });
  const report = { headers: { 'x-endpoint-scope': 'pin-reset-owner' }, body: { outcome: 'native-unknown' } };
  // The first request was the challenge. The three reports come from the reset itself and from the
  // two resumes.
  expect(sent.slice(1)).toMatchObject([report, report, report]);
  expect(card.resetPin).toHaveBeenCalledOnce();
});

it('reports a success later that could not be reported at once', async () => {
  const { client, script, reset } = setUp();
  // The reset still succeeds, and the journal keeps the success as not yet reported, which is what
  // the resume picks up.
  script[OUTCOME] = refusal(503);
  await reset();
  script[OUTCOME] = REPORTED;
  expect(await client.resumePendingResetOperation('card')).toEqual({
    cardId: 'card',
    resetOperationState: 'done',
    forcedModifyPending: true,
  });
});

it('ends the change although the server takes the late report no more', async () => {
  const { client, script, reset, names } = setUp();
  script[OUTCOME] = refusal(503);
  await reset();
  script[OUTCOME] = refusal(409);
  expect(await client.completeForcedModify('card', FIRST)).toMatchObject({ forcedModifyCompleted: true });
  // A status below 500 on the late report doesn't stop the completion from being sent. That
  // completion clears the journal, so nothing is left to resume.
  expect(names().slice(-2)).toEqual([OUTCOME, COMPLETE]);
  expect(await client.resumePendingResetOperation('card')).toBeNull();
});

it.each([{}, { cooldownSec: null }])('takes the usual wait between two codes from %j', async (sent) => {
  const { client, script } = setUp();
  script['POST /pin-reset/sms-code'] = answer({ smsChallengeId: 'challenge', ...sent });
  expect(await client.requestResetSmsCode('card')).toEqual({ smsChallengeId: 'challenge', cooldownSec: 60 });
});

it('changes a PIN without the server, and allows no work where the server does not say so', async () => {
  const { client, state, sent } = setUp();
  await expect(client.changePin('card', SECOND, FIRST)).rejects.toMatchObject({
    code: 'F45_MODIFY_OLD_PIN_INCORRECT',
    message: 'leftRetryCnt=5',
  });
  await client.changePin('card', FACTORY, FIRST);
  // Nothing was sent up to here. The state query that follows falls to the script's 503 for all
  // other requests.
  expect([state.pin, sent]).toEqual([FIRST, []]);
  expect(await client.getPinManagementState('card')).toMatchObject({
    normalCardWorkAllowed: false,
    capabilityBlockReason: 'server-unreachable',
  });
});
