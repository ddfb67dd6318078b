/*
 * Runs the activation client against a scripted server and a fake card, and looks at the requests
 * sent, the error given and the intent left behind. `setUp` makes these anew for each case; a test
 * then changes an entry of `script` or a bit of `info` between two calls to play what happened in
 * the meantime. Several tests first let `activateCard` fail at a chosen step and then see what
 * `resumeActivation` makes of it.
 */
import { expect, it, vi } from 'vitest';
import { answer, NO_ANSWER, refusal, scriptedServer } from '../frame/scripted-server';
import { InMemoryActivationIntentStore } from './activation-intent';
import {
  CardActivationClient,
  type CardActivationClientOptions,
  type F42CardPort,
} from './card-activation-client';

const START = 'POST /card-activations';
const CONFIRM = 'POST /card-activations/txn/confirm';
/**
 * The client imports a key of 128 bytes and stops at any other length before the card gets it.
 */
const started = (length: number) =>
  answer({ activationTxnId: 'txn', encryptedAtRestKey: Buffer.alloc(length).toString('base64url') });

/**
 * The `*` entry serves the lookup by request id: on `found: false` the client takes the state to
 * be `started`.
 */
function setUp(options: Partial<CardActivationClientOptions> = {}) {
  const server = scriptedServer({
    [START]: started(128),
    [CONFIRM]: answer({ state: 'server-confirmed' }),
    'GET /card-activations/txn': answer({ activationTxn: { state: 'started' } }),
    'POST /card-unlock/challenge': answer({ raHex: '02', sabHex: '03' }),
    '*': answer({ found: false }),
  });
  // Given out as a copy by `queryCardInfo`, so a change made here shows only in the next reading.
  const info = { bit1: true, bit2: false, bit3: false, leftRetryCnt: 6 };
  const card = {
    queryCardInfo: async () => ({ ...info }),
    exportPubkeys: async () => ({ sign: new Uint8Array(64), enc: new Uint8Array(64) }),
    importKey: vi.fn(async () => {
      // A mocked result replaces this body as well, so `bit2` then stays false unless the test
      // sets it.
      info.bit2 = true;
      return { adapterStatus: 0 };
    }),
    verifyPinCode: vi.fn(),
    getChallengeCode: async () => Uint8Array.of(0xab),
    unlockCard: vi.fn(async () => ({ ok: true, adapterStatus: 0 })),
  } satisfies F42CardPort;
  const intentStore = new InMemoryActivationIntentStore();
  const client = new CardActivationClient({ ...server.options, card, intentStore, ...options });
  return { ...server, info, card, client, intent: () => intentStore.getByCardId('card') };
}

// Each row holds the expected message, a change to the set-up, and the phase with the local
// progress left in the intent. The first row stops ahead of `importKey` and so keeps
// `not-imported`; the last gets status 0 from the card but no `bit2`.
it.each<[string, (given: ReturnType<typeof setUp>) => unknown, string]>([
  [
    'key length 96 != 128',
    ({ script }) => Object.assign(script, { [START]: started(96) }),
    'server-txn-known not-imported',
  ],
  [
    'adapterStatus=9',
    ({ card }) => card.importKey.mockResolvedValue({ adapterStatus: 9 }),
    'import-attempted import-failed-local',
  ],
  [
    'bit2 not set after import',
    ({ card }) => card.importKey.mockResolvedValue({ adapterStatus: 0 }),
    'import-attempted import-succeeded-local',
  ],
])('confirms nothing after "%s"', async (message, arrange, progress) => {
  const given = setUp();
  arrange(given);
  await expect(given.client.activateCard('card')).rejects.toMatchObject({
    code: 'F42_ACTIVATION_KEY_IMPORT_FAILED',
    message,
  });
  expect([given.names(), `${given.intent()?.phase} ${given.intent()?.localProgress}`]).toEqual([
    [START],
    progress,
  ]);
});

it('starts again under the same request id', async () => {
  const { client, script, sent, intent } = setUp();
  script[START] = NO_ANSWER;
  await expect(client.activateCard('card')).rejects.toBe(NO_ANSWER);
  const { requestId } = intent()!;
  script[START] = started(128);
  await client.resumeActivation('card');
  // The lookup by request id has no body and drops out. What remains is the start that got no
  // answer, the second start and the confirmation.
  expect(sent.filter(({ body }) => body).map(({ body }) => body)).toMatchObject([
    { requestId },
    { requestId },
    { requestId },
  ]);
});

it('says in a late receipt what it knows of the import', async () => {
  const { client, card, info, script, sent } = setUp();
  card.importKey.mockRejectedValue(new Error('no answer'));
  await expect(client.activateCard('card')).rejects.toThrow('no answer');
  // The key has reached the card although the import ended in an error.
  info.bit2 = true;
  // Makes the client fall back from the transaction id to the request id.
  script['GET /card-activations/txn'] = refusal(404);
  await client.resumeActivation('card');
  expect(sent.at(-1)?.body).toMatchObject({
    localImportReceipt: { adapterStatus: 'unknown-after-crash', recoveredFromIntent: true },
  });
});

// In the first row the confirmation itself is refused. In the second the state is read first, and
// no further confirmation is sent.
it.each([
  [CONFIRM, refusal(409, 'F42_CARD_UNBINDING_IN_PROGRESS')],
  ['GET /card-activations/txn', answer({ activationTxn: { state: 'aborted-binding-lost' } })],
])('gives up the activation of a card that is being unbound, told by %s', async (request, told) => {
  const { client, script, intent } = setUp();
  script[CONFIRM] = NO_ANSWER;
  await expect(client.activateCard('card')).rejects.toBe(NO_ANSWER);
  script[request] = told;
  await expect(client.resumeActivation('card')).rejects.toMatchObject({
    code: 'F42_CARD_UNBINDING_IN_PROGRESS',
    status: 409,
  });
  expect(intent()).toBeNull();
});

// Null means the failure was taken as final, `failed` that the error came through because a later
// run may fare better. In the first row the start got no answer, so there is no transaction id and
// the client itself gives up with status 0 before confirming.
it.each([
  [START, NO_ANSWER, null],
  [CONFIRM, refusal(409, 'F42_TXN_CLOSED'), null],
  [CONFIRM, refusal(404), null],
  [CONFIRM, NO_ANSWER, 'failed'],
  [CONFIRM, refusal(503), 'failed'],
  [CONFIRM, refusal(429), 'failed'],
  [CONFIRM, refusal(401, 'F40_SESSION_EXPIRED'), 'failed'],
  [CONFIRM, refusal(403, 'F43_LOST_CARD_OP_FORBIDDEN'), 'failed'],
])(
  'is not held up by an activation that another computer has overtaken, nor forgets it: %s, %j: %s',
  async (at, told, outcome) => {
    const { client, card, script, info, intent } = setUp();
    card.importKey.mockRejectedValue(new Error('no answer'));
    script[at] = told;
    await expect(client.activateCard('card')).rejects.toThrow();
    // Plays the other computer: the card has a key although the import here failed.
    info.bit2 = true;
    const resumed = await client.resumeActivation('card').catch(() => 'failed');
    expect([resumed, intent()?.cardId]).toEqual([outcome, 'card']);
  },
);

it('begins nothing where the loss of the card cannot be ruled out', async () => {
  // The card isn't activated and passes the first check, so it is the loss gate that stops the
  // call, ahead of the intent and the first request.
  const { client, sent, intent } = setUp({ lossGate: () => 'fail-closed' });
  await expect(client.activateCard('card')).rejects.toMatchObject({ code: 'F42_CARD_LOST_OP_FORBIDDEN' });
  expect([sent, intent()]).toEqual([[], null]);
});

it('unlocks a locked card with the answer to its challenge', async () => {
  const { client, card, info, sent } = setUp();
  const unlock = () => client.unlockCard('card', '123456', 'proof');
  // Sends nothing, as the single entry in `sent` shows further down.
  await expect(unlock()).rejects.toMatchObject({ code: 'F42_CARD_NOT_LOCKED' });
  info.bit3 = true;
  expect(await unlock()).toEqual({ ok: true, cardId: 'card' });
  expect(sent).toMatchObject([{ body: { rbHex: 'ab', smsCode: '123456', passwordReauthProof: 'proof' } }]);
  expect(card.unlockCard).toHaveBeenCalledWith(Uint8Array.of(0xab), Uint8Array.of(2), Uint8Array.of(3));
  card.unlockCard.mockResolvedValue({ ok: false, adapterStatus: 26 });
  await expect(unlock()).rejects.toMatchObject({
    code: 'F42_UNLOCK_CHALLENGE_FAILED',
    message: 'adapterStatus=26',
  });
});
