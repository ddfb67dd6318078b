/*
 * Runs the binding client against a scripted server and a fake card that really keeps a set of
 * addresses, so that each case can compare what the card holds, what the journal says and what was
 * sent. The first group covers binding, its undoing and its later settlement; the second covers
 * unbinding this computer and revoking another one. `setUp` makes a new server, card, journal and
 * clock each time, and its arguments are the addresses already on the card.
 */
import { describe, expect, it, vi } from 'vitest';
import { answer, NO_ANSWER, refusal, scriptedServer, signedFields } from '../frame/scripted-server';
import { InMemoryBindJournalStore } from './bind-journal';
import { CardPcBindingClient } from './card-pc-binding-client';
import type { F44CardPort } from './pc-binding-steps';

const [MINE, OTHER] = ['0a0b0c0d0e0f', 'a1a2a3a4a5a6'];
const [LIST, PREPARE, COMMIT] = ['GET /pc-bindings', 'POST /pc-bindings/prepare', 'POST /pc-bindings/commit'];
const UNREACHABLE = 'F44_BIND_SERVER_UNREACHABLE';

const bytes = (mac: string) => new Uint8Array(Buffer.from(mac, 'hex'));
const row = (cardPcBindingId: string, mac: string) => ({
  cardPcBindingId,
  bindingStatus: 'active',
  bindingEpoch: 3,
  encryptedPcMacForMain: mac,
  pcMacMasked: 'masked',
});

/** With a card that can unseal. */
function setUp(...listed: string[]) {
  // The list puts the other computer before this one, and '*' answers requests that have no entry
  // of their own.
  const server = scriptedServer({
    [LIST]: answer({ bindings: [row('other', OTHER), row('mine', MINE)] }),
    [PREPARE]: answer({ cardPcBindingId: 'mine', bindingNonce: 'nonce' }),
    [COMMIT]: answer({ cardBinding: { boundAt: '1970-01-01T00:00:01Z' } }),
    '*': answer({ revokeOtherPermit: 'permit', cooldownSec: 60 }),
  });
  const macs = new Set(listed);
  const card = {
    bindCurrentMac: vi.fn<F44CardPort['bindCurrentMac']>(async () => {
      if (macs.has(MINE)) return { ok: false, code: 'MAC_HAS_BIND' };
      macs.add(MINE);
      return { ok: true };
    }),
    unbindMac: vi.fn<F44CardPort['unbindMac']>(async (mac) =>
      macs.delete(Buffer.from(mac).toString('hex')) ? { ok: true } : { ok: false, code: 'MAC_NOT_BIND' },
    ),
    // A set keeps its order of insertion: with OTHER and MINE listed the index is 2 and 3 places
    // remain. A missing address gives -1 + 1 = 0, which is no valid index.
    queryBindedMac: async () => ({
      currentMacIndexOneBased: [...macs].indexOf(MINE) + 1,
      boundCount: macs.size,
      remainingCount: 5 - macs.size,
      macs: [...macs].map(bytes),
    }),
    // Sealing gives a fixed text, while unsealing reads its input as hex; this is why the rows
    // above carry the plain address as their sealed one.
    sealPcMacForMain: async () => 'sealed',
    unsealPcMac: vi.fn(async (sealed: string) => ({ pcMac: bytes(sealed) })),
    signCardSig: vi.fn(async (data: Uint8Array) => data),
  } satisfies F44CardPort;
  const journalStore = new InMemoryBindJournalStore();
  const clock = { now: 0 };
  const client = new CardPcBindingClient({ ...server.options, card, journalStore, nowMs: () => clock.now });
  // The fake card returns the data it is asked to sign, so the header holds the signed fields
  // themselves. A negative place counts from the last request.
  const signed = (place: number) =>
    signedFields(Buffer.from(server.sent.at(place)!.headers['x-card-sig']!, 'base64url'));
  return {
    ...server,
    card,
    client,
    clock,
    signed,
    macs: () => [...macs],
    state: () => journalStore.get('card')?.state,
  };
}

describe('binding this computer', () => {
  it('commits its masked address under the card’s signature', async () => {
    const { client, sent, signed, state } = setUp(OTHER);
    // The scripted record arrives under `cardBinding`, and its time of one second past the epoch
    // is turned into 1000.
    expect(await client.bindCurrentPc('card')).toEqual({
      cardId: 'card',
      cardPcBinding: { boundAt: 1000 },
      reconcileState: 'consistent',
    });
    // Place 1 is the commit, after the prepare. Comparing text rather than objects also pins the
    // order of the keys.
    expect(JSON.stringify(sent[1]?.body)).toBe(
      '{"cardPcBindingId":"mine","bindingNonce":"nonce","encryptedPcMacForMain":"sealed","pcMacMasked":"0a:**:**:0f","deviceLabel":"this-pc"}',
    );
    // The masked address and the device label are in the body but not among these fields.
    expect(signed(1)).toEqual([
      'nsj:c63:znbbfxqde-xzssty-pnuz-jlk:m2',
      'device',
      'card',
      'mine',
      'nonce',
      'sealed',
    ]);
    expect(state()).toBeUndefined();
  });

  // The code F50_SOMETHING comes out with the F44 prefix, but F50_BUSY gives way to the default
  // because its status is 503. In the last row the call itself rejects, so the 409 is not kept and
  // the status is 0.
  it.each([
    [PREPARE, NO_ANSWER, UNREACHABLE, 0],
    [PREPARE, refusal(422, 'F50_SOMETHING'), 'F44_SOMETHING', 422],
    [PREPARE, answer(), UNREACHABLE, 200],
    [COMMIT, refusal(503, 'F50_BUSY'), UNREACHABLE, 503],
    [COMMIT, refusal(409, 'F50_PC_BINDING_REVOKED'), UNREACHABLE, 0],
  ])('is undone on the card when %s brings %j', async (request, scripted, code, status) => {
    const { client, script, macs, state } = setUp(OTHER);
    script[request] = scripted;
    await expect(client.bindCurrentPc('card')).rejects.toMatchObject({ code, status });
    // Only the address added by this run is gone; the one listed before stays.
    expect([macs(), state()]).toEqual([[OTHER], undefined]);
  });

  it('asks nothing of the server when the card is full', async () => {
    const { client, card, sent, state } = setUp();
    card.bindCurrentMac.mockResolvedValue({ ok: false, code: 'NO_MAC_SPACE' });
    await expect(client.bindCurrentPc('card')).rejects.toMatchObject({
      code: 'F44_PC_LIMIT_REACHED',
      message: 'bindCurrentMac NO_MAC_SPACE',
    });
    // The refusal comes before the first request, and it closes the journal too.
    expect([sent, state()]).toEqual([[], undefined]);
  });

  it('stays on the card when the server knows it already', async () => {
    const { client, card, script, macs } = setUp();
    script[PREPARE] = refusal(409, 'F50_PC_ALREADY_BOUND');
    expect(await client.bindCurrentPc('card')).toMatchObject({ cardPcBinding: { cardPcBindingId: 'mine' } });
    // The address is on the card since the first binding. Without unsealing, the two active rows
    // can't be told apart, so the record stays unresolved.
    card.unsealPcMac.mockRejectedValue(new Error('unavailable'));
    await expect(client.bindCurrentPc('card')).rejects.toMatchObject({
      code: 'F44_ALREADY_BOUND',
      status: 0,
    });
    expect(macs()).toEqual([MINE]);
  });

  // After its name and arrangement, each case gives the journal state left behind, the action of
  // the later settlement and the addresses then on the card.
  it.each<[string, (given: ReturnType<typeof setUp>) => void, string, string, string[]]>([
    [
      'a signature that failed, with nothing on the server',
      ({ card, script }) => {
        card.signCardSig.mockRejectedValue(new Error('no card'));
        // Without the row 'mine' the settlement finds no trace of the prepared binding and takes
        // the address off the card.
        script[LIST] = answer({ bindings: [row('other', OTHER)] });
      },
      'prepared',
      'rolled-back',
      [],
    ],
    [
      'a commit that arrived, and a card that would not undo it',
      ({ card, script }) => {
        // The answer is lost, yet the list still shows 'mine' as active, so the settlement lets
        // the binding stand.
        script[COMMIT] = NO_ANSWER;
        // Refuses just the first removal, which is the one tried during the rollback.
        card.unbindMac.mockResolvedValueOnce({ ok: false, code: 'CARD_NOT_LOGIN' });
      },
      'cleanup-required',
      'consistent',
      [MINE],
    ],
    [
      'a card that never answered',
      ({ card }) => card.bindCurrentMac.mockRejectedValue(new Error('silent')),
      'pre-bind',
      'none',
      [],
    ],
    [
      'a commit without its record',
      ({ script }) => Object.assign(script, { [COMMIT]: answer() }),
      'server-registered',
      'none',
      [MINE],
    ],
  ])('is settled later after %s', async (_case, arrange, left, action, macsAfter) => {
    const given = setUp();
    const { client, state, macs } = given;
    arrange(given);
    await expect(client.bindCurrentPc('card')).rejects.toThrow();
    // An unsettled journal makes the local check false even if the address is on the card, as
    // after the refused removal; 'server-registered' counts as settled.
    expect([state(), await client.isCurrentPcMacBoundLocally('card')]).toEqual([
      left,
      left === 'server-registered',
    ]);
    // Array elements are evaluated in order, so the addresses and the journal are read after the
    // settlement has finished.
    expect([await client.resumeBindReconcile('card'), macs(), state()]).toEqual([
      { action },
      macsAfter,
      undefined,
    ]);
  });
});

describe('unbinding', () => {
  const REVOKE = 'POST /pc-bindings/mine/revoke';

  it.each([
    ['unbindCurrentPc', answer(), { cardId: 'card', ok: true }],
    ['unbindCurrentPc', refusal(500), { cardId: 'card', ok: true, pendingServerRevoke: true }],
    ['unbindCurrentPc', refusal(409, 'F50_PC_BINDING_REVOKED'), 'F44_CARD_PC_BINDING_REVOKED'],
    ['unbindCurrentPcLocalFirst', answer(), { cardId: 'card', ok: true }],
    ['unbindCurrentPcLocalFirst', NO_ANSWER, { cardId: 'card', ok: true, pendingServerRevoke: true }],
  ] as const)('%s holds on the card whatever the server says: %j', async (operation, scripted, outcome) => {
    const { client, script, sent, macs } = setUp(OTHER, MINE);
    script[REVOKE] = scripted;
    // Yields the result or, on rejection, the error's code, so one table can hold both kinds of
    // outcome.
    expect(await client[operation]('card').catch((error) => error.code)).toEqual(outcome);
    expect(sent.at(-1)?.headers).toMatchObject({ 'x-card-pc-binding-id': 'mine', 'x-binding-epoch': '3' });
    expect(macs()).toEqual([OTHER]);
    // The address is off the card even where the server's refusal was passed on, so a second
    // attempt finds nothing to unbind.
    await expect(client[operation]('card')).rejects.toThrow('no current PC MAC bound');
  });

  it('revokes another computer by a handle, once', async () => {
    const { client, script, sent, signed, macs } = setUp(OTHER, MINE);
    const [other, mine] = await client.listPcBindings('card');
    expect(mine).toEqual({ cardPcBindingId: 'mine', pcMacMasked: 'masked', isCurrentPc: true });
    // All three calls use the same handle, which shows when it is used up.
    const revoke = () => client.unbindOtherPc('card', other!.targetBindingHandle!, '123456');
    script['POST /pc-bindings/other/revoke-other/authorize'] = refusal(422, 'F50_SMS_INVALID');
    await expect(revoke()).rejects.toMatchObject({ code: 'F44_SMS_INVALID' });
    // A refused code costs nothing: the card is unchanged and the handle still serves for the next
    // attempt.
    expect(macs()).toEqual([OTHER, MINE]);

    // Without its own entry the request falls to '*', which grants the permit.
    delete script['POST /pc-bindings/other/revoke-other/authorize'];
    // The commit fails, but the other address has left the card by then, so the result only marks
    // the server's part as pending.
    script['POST /pc-bindings/other/revoke-other/commit'] = refusal(500);
    expect([await revoke(), macs()]).toEqual([
      { cardId: 'card', ok: true, pendingServerRevoke: true },
      [MINE],
    ]);
    const fields = (phase: string) => ['blz:i51:uvdefw-klzwo-kzge-mna:n3', phase, 'device', 'card', 'other'];
    // Authorization and commit sign the same fields apart from the phase, so the two signatures
    // differ.
    expect([signed(-2), signed(-1)]).toEqual([fields('authorize'), fields('commit')]);
    expect(sent.at(-1)?.body).toEqual({ cardId: 'card', revokeOtherPermit: 'permit' });
    // The handle is spent although the server's part is still pending.
    await expect(revoke()).rejects.toMatchObject({ code: 'F44_NOT_BOUND' });
  });

  it('takes a handle for its own card alone, and for two minutes', async () => {
    const { client, clock } = setUp(OTHER, MINE);
    const handle = (await client.listPcBindings('card'))[0]!.targetBindingHandle!;
    // The handle was issued at 0 and still serves at exactly 120000 ms; one millisecond more,
    // below, ends it.
    clock.now = 120_000;
    expect(await client.requestRevokeOtherSmsCode('card', handle)).toEqual({ cooldownSec: 60 });
    // Refused because of the card alone, as the handle is still within its time.
    await expect(client.requestRevokeOtherSmsCode('another', handle)).rejects.toMatchObject({
      code: 'F44_NOT_BOUND',
    });
    clock.now++;
    await expect(client.requestRevokeOtherSmsCode('card', handle)).rejects.toMatchObject({
      code: 'F44_NOT_BOUND',
    });
  });
});
