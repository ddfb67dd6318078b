import { describe, expect, it, vi } from 'vitest';
import { answer, NO_ANSWER, refusal, scriptedServer, signedFields } from '../frame/scripted-server';
import type { F41CardPort } from './binding-steps';
import { CardBindingClient, type CardBindingClientOptions } from './card-binding-client';

const PIN = { pin: '12345678' };
const LEASE = '/card-bindings/binding/unbind/lease';

const presence = (presenceEpoch = 1, cardCount = 1) => ({
  identity: { sSN: 'SN', presenceEpoch },
  cardCount,
  cardSn: 'SN',
});

function setUp(options: Partial<CardBindingClientOptions> = {}) {
  const server = scriptedServer({
    'GET /card-bindings': answer({ bindingStatus: 'bound-current-user', cardIdentity: { cardId: 'card' } }),
    'GET /card-bindings/me': answer({
      bindings: [{ cardId: 'card', cardBindingId: 'binding', bindingStatus: 'bound' }],
    }),
    'POST /card-bindings/challenge': answer({ bindChallenge: 'a|b', bindTs: 17 }),
    'POST /card-bindings/re-pop-challenge': answer(),
    'POST /keydir/card/rotate': answer({ keyEpoch: 1 }, 201),
    'POST /card-bindings/replacement-authorization': answer({ replacementBindingToken: 'leave' }, 201),
    'POST /card-bindings/binding/unbind': answer({
      unbindLeaseId: 'lease',
      cardZeroSetAuth: { Ra: 'Ag', Sab: 'Aw', sabRef: 'ref' },
    }),
    [`GET ${LEASE}`]: answer({ job: { phase: 'leased' } }),
    [`POST ${LEASE}/finalize`]: answer(),
  });
  const card = {
    queryPresence: vi.fn(async () => presence()),
    verifyPin: vi.fn(async () => ({ ok: true })),
    exportPubkeys: async () => ({ sign: new Uint8Array(64).fill(1), enc: new Uint8Array(64).fill(2) }),
    sm2SignIn: vi.fn(async (_data: Uint8Array) => new Uint8Array(64)),
    getChallengeCode: async () => Uint8Array.of(1),
    zeroSetCard: vi.fn(async () => ({ adapterStatus: 0 })),
    queryActivated: vi.fn(async () => false),
    detectUnrecoveredData: async () => 'unknown' as const,
  } satisfies F41CardPort;
  const client = new CardBindingClient({ ...server.options, card, sleep: async () => undefined, ...options });
  return { ...server, card, client };
}

it.each([
  ['two cards', [presence(1, 2)], 'F41_CARD_NOT_PRESENT', 0],
  ['a card that was out after the PIN', [presence(), presence(2)], 'F41_CARD_SESSION_FENCE_VIOLATION', 0],
  [
    'a card that was out during the challenge',
    [presence(), presence(), presence(2)],
    'F41_CARD_SESSION_FENCE_VIOLATION',
    1,
  ],
])('has nothing signed by %s', async (_case, readings, code, requests) => {
  const { client, card, sent } = setUp();
  for (const reading of readings) card.queryPresence.mockResolvedValueOnce(reading);
  await expect(client.bindToCurrentUser(PIN)).rejects.toMatchObject({ code, status: 0 });
  expect([sent.length, card.sm2SignIn.mock.calls]).toEqual([requests, []]);
});

describe('keys', () => {
  it('are rotated after a new proof of possession, in a request that the card signs as it is sent', async () => {
    const sign = vi.fn(async () => 'signature');
    const { client, card, sent, script } = setUp({ cardSig: { sign } });
    expect(await client.rotateCardKeys(PIN)).toEqual({ cardId: 'card', keyEpoch: 1 });
    const [proof, rotation] = sent.slice(-2);
    const { requestId } = proof!.body as { requestId: string };
    expect(signedFields(card.sm2SignIn.mock.calls[0]![0])).toEqual([
      ...['CVL:F41:REPOP:v1', 'SN', 'user', 'device', requestId],
      ...[expect.stringMatching(/^[0-9a-f]{64}$/), 'a|b', '17'],
    ]);
    expect(proof?.body).toMatchObject({ rePopChallenge: 'a|b', rePopTs: 17 });
    expect(rotation).toMatchObject({
      headers: { 'x-card-sig': 'signature' },
      body: { expectedCurrentKeyEpoch: null },
    });
    const bodyBytes = new TextEncoder().encode(JSON.stringify(rotation?.body));
    expect(sign.mock.calls).toEqual([[{ method: 'POST', path: '/v1/keydir/card/rotate', bodyBytes }]]);

    script['POST /keydir/card/rotate'] = answer({ keyEpoch: 1 });
    await expect(client.rotateCardKeys(PIN)).rejects.toMatchObject({
      code: 'F41_BIND_SERVER_UNREACHABLE',
      status: 200,
    });
    script['GET /card-bindings'] = answer({ bindingStatus: 'bound-other-user' });
    await expect(client.rotateCardKeys(PIN)).rejects.toMatchObject({
      code: 'F41_CARD_NOT_BOUND',
      message: 'status=bound-other-user',
    });
  });

  it('are not rotated without a signer', async () => {
    const { client, card } = setUp();
    await expect(client.rotateCardKeys(PIN)).rejects.toMatchObject({ code: 'F41_CARD_SIG_UNAVAILABLE' });
    expect(card.queryPresence).not.toHaveBeenCalled();
  });

  it.each([
    [201, undefined, false],
    [200, undefined, true],
    [200, false, false],
  ])(
    'of a lost card are replaced under one idempotency key (%i, replayed %s)',
    async (status, flag, replayed) => {
      const { client, sent, script } = setUp();
      script['POST /keydir/lost/lost-card-replace'] = answer({ keyEpoch: 4, replayed: flag }, status);
      const cards = { lostCardId: 'lost', newCardId: 'card', expectedCurrentKeyEpoch: 3 };
      const input = { ...PIN, ...cards, f50ReauthProof: 'password', f43SmsFactorProof: 'sms' };
      expect(await client.recoverLostCardReplacement(input)).toEqual({
        cardId: 'lost',
        keyEpoch: 4,
        replayed,
      });
      const { idempotencyKey } = sent[0]!.body as { idempotencyKey: string };
      expect(idempotencyKey).toHaveLength(36);
      expect(sent[1]).toMatchObject({
        headers: { 'x-endpoint-scope': 'lost-card-replacement' },
        body: { idempotencyKey, f41ReplacementBindingToken: 'leave', replacementReason: 'lost' },
      });
    },
  );
});

describe('unbinding', () => {
  const UNBOUND = { bindingStatus: 'unbound', cardId: 'card' };
  const input = { ...PIN, dataRecoverySkipped: true };

  it.each([
    ['bbfbbb', 'unbound'],
    ['fbfbfbfbfbfb', 'within 12 attempts (got 1/3; last read err: no reading); escrow retained'],
    ['ba', 'card still reports activated'],
  ])('ends only once the card is steadily blank: readings %s', async (readings, outcome) => {
    const { client, card, names } = setUp();
    for (const reading of readings) {
      if (reading === 'f') card.queryActivated.mockRejectedValueOnce(new Error('no reading'));
      else card.queryActivated.mockResolvedValueOnce(reading === 'a');
    }
    const result = await client.unbindCurrentUser(input).then(
      (done) => done.bindingStatus,
      (error: Error) => error.message,
    );
    expect(result).toContain(outcome);
    expect(card.queryActivated).toHaveBeenCalledTimes(readings.length);
    expect(names().includes(`POST ${LEASE}/finalize`)).toBe(outcome === 'unbound');
  });

  it('goes on from the step that failed, and resets the card once', async () => {
    const { client, card, script, sent } = setUp();
    card.zeroSetCard.mockResolvedValueOnce({ adapterStatus: -1 });
    await expect(client.unbindCurrentUser(input)).rejects.toMatchObject({
      code: 'F41_ZEROSET_FAILED',
      message: 'adapterStatus=-1',
    });
    script[`POST ${LEASE}/finalize`] = NO_ANSWER;
    await expect(client.resumePendingUnbind('card')).rejects.toBe(NO_ANSWER);
    script[`POST ${LEASE}/finalize`] = answer();
    expect(await client.resumePendingUnbind('card')).toEqual(UNBOUND);
    const leave = [Uint8Array.of(1), Uint8Array.of(2), Uint8Array.of(3)];
    expect(card.zeroSetCard.mock.calls).toEqual([leave, leave]);
    expect(sent.at(-1)?.body).toMatchObject({
      localZeroSetReceipt: { adapterStatus: 0, consumedSabRef: 'ref', fenceIdentity: presence().identity },
    });
    expect(await client.resumePendingUnbind('card')).toBeNull();
  });

  it('believes the server that it is over, without a card', async () => {
    const { client, card, script } = setUp();
    script[`POST ${LEASE}/finalize`] = NO_ANSWER;
    await expect(client.unbindCurrentUser(input)).rejects.toBe(NO_ANSWER);
    script[`GET ${LEASE}`] = answer({ job: { phase: 'finalized' } });
    card.queryPresence.mockRejectedValue(new Error('no card'));
    expect(await client.resumePendingUnbind('card')).toEqual(UNBOUND);
  });

  it('erases nothing without a lease, nor a card that was out meanwhile', async () => {
    const refused = setUp();
    refused.script['POST /card-bindings/binding/unbind'] = refusal(503);
    await expect(refused.client.unbindCurrentUser(input)).rejects.toMatchObject({ status: 503 });
    expect(await refused.client.resumePendingUnbind('card')).toBeNull();
    const swapped = setUp();
    swapped.card.queryPresence.mockResolvedValueOnce(presence(0));
    await expect(swapped.client.unbindCurrentUser(input)).rejects.toMatchObject({
      code: 'F41_CARD_SESSION_FENCE_VIOLATION',
    });
    expect([refused.card.zeroSetCard.mock.calls, swapped.card.zeroSetCard.mock.calls]).toEqual([[], []]);
  });
});
