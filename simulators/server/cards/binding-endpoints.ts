/*
 * Binds a card to an account by a challenge that the card signs. The client first asks for a
 * challenge, which is a ticket tied to device, serial, request id and time; it then sends all of
 * these back with the card's public keys and signature. Only when ticket and signature both hold
 * is the ticket spent and the card entered. Two further endpoints read whose a card is and which
 * cards the caller has.
 */
import { createHash } from 'node:crypto';
import { sm2Verify } from '@corvel/gm-crypto';
import { z } from 'zod';
import type { Caller } from '../account/sessions';
import { type Endpoint, endpoint } from '../frame/endpoint';
import { Refusal } from '../frame/refusal';
import type { World } from '../world';
import { type CardOnFile, notLost } from './cards';
import { devicePubkeys, hasKeys, id, keysOf, ofCard, ofSerial, raw64 } from './fields';

const BIND_PURPOSE = 'CVL:F41:BIND:v1';

const bindRequest = ofSerial.extend({
  devicePubkeys,
  signedChallenge: raw64,
  bindChallenge: id,
  bindTs: z.number(),
  requestId: id,
});
const bindingRow = ofCard.extend({ cardBindingId: id, bindingStatus: z.literal('bound') });

const rowOf = (card: Readonly<CardOnFile>) => ({ ...card, bindingStatus: 'bound' as const });

/** Whose a card is. */
export function bindingEndpoints({ cards, tickets, now }: World): Endpoint[] {
  /** The caller's own entry of that card; none for a free card. */
  const bindable = (cardSn: string, { userId }: Caller) => {
    const card = cards.bySerial(cardSn);
    // An unknown serial and a card without an owner look the same to the callers: undefined, so
    // there is nothing to compare keys with.
    if (!card?.userId) return undefined;
    if (card.userId !== userId) throw new Refusal(409, 'F41_BOUND_OTHER_USER', 'the card is somebody else’s');
    return notLost(card);
  };

  return [
    endpoint({
      method: 'GET',
      path: '/card-bindings',
      needs: 'session',
      query: ofSerial,
      answer: z.object({ bindingStatus: z.string(), cardIdentity: ofCard.optional() }),
      handle: ({ query, caller }) => {
        const card = cards.bySerial(query.cardSn);
        if (card?.userId === caller.userId)
          return { bindingStatus: 'bound-current-user', cardIdentity: card };
        return { bindingStatus: card?.userId ? 'bound-other-user' : 'unbound' };
      },
    }),
    endpoint({
      method: 'GET',
      path: '/card-bindings/me',
      needs: 'session',
      answer: z.object({ bindings: z.array(bindingRow) }),
      handle: ({ caller }) => ({ bindings: cards.boundTo(caller.userId).map(rowOf) }),
    }),
    endpoint({
      method: 'POST',
      path: '/card-bindings/challenge',
      needs: 'session',
      body: ofSerial.extend({ requestId: id }),
      requestId: ({ body }) => body.requestId,
      answer: z.object({ bindChallenge: z.string(), bindTs: z.number() }),
      handle: ({ body, caller, headers }) => {
        // No challenge exists yet, so the header carries a fixed word here; the binding request
        // has to repeat the challenge itself in it.
        requireBootstrap(headers, 'pending');
        bindable(body.cardSn, caller);
        const bindTs = now();
        // The time goes back to the client because it is part of the ticket's holder: the second
        // request must bring the very same number.
        return { bindChallenge: tickets.issue(BIND_PURPOSE, holderOf(caller, { ...body, bindTs })), bindTs };
      },
    }),
    endpoint({
      method: 'POST',
      path: '/card-bindings',
      needs: 'session',
      body: bindRequest,
      requestId: ({ body }) => body.requestId,
      answer: z.object({ cardBinding: bindingRow, cardIdentity: ofCard }),
      handle: ({ body, caller, headers }) => {
        requireBootstrap(headers, body.bindChallenge);
        const known = bindable(body.cardSn, caller);
        // The holder is built again from the request, so a changed serial, request id or time
        // finds no ticket.
        if (!tickets.holds(body.bindChallenge, BIND_PURPOSE, holderOf(caller, body))) {
          throw new Refusal(422, 'F41_CHALLENGE_INVALID', 'no such challenge is open for this card');
        }
        // The signature is checked with the keys that the request brings. For a card on file that
        // alone would accept any key pair, hence the comparison with the stored keys.
        if (!isSignedByCard(body, caller) || (known && !hasKeys(known, body.devicePubkeys))) {
          throw new Refusal(403, 'F41_PROOF_INVALID', 'the card has not signed this challenge');
        }
        // Spent only after the checks above, so a refused proof doesn't use up the challenge.
        tickets.spend(body.bindChallenge);
        const card =
          known ?? cards.bind({ serial: body.cardSn, userId: caller.userId, ...keysOf(body.devicePubkeys) });
        return { cardBinding: rowOf(card), cardIdentity: card };
      },
    }),
  ];
}

function requireBootstrap(headers: Readonly<Record<string, string | undefined>>, expected: string): void {
  if (headers['x-card-user-binding-bootstrap'] === expected) return;
  throw new Refusal(400, 'F41_BOOTSTRAP_HEADER_INVALID', 'the bootstrap header does not fit the request');
}

function holderOf(caller: Caller, request: { cardSn: string; requestId: string; bindTs: number }): string {
  // JSON keeps the parts distinct whatever characters they contain, which a plain joining of
  // strings would not.
  return JSON.stringify([caller.accountDeviceId, request.cardSn, request.requestId, request.bindTs]);
}

/** Account and device are the caller's, whatever the card was told. */
function isSignedByCard(request: z.output<typeof bindRequest>, { userId, accountDeviceId }: Caller): boolean {
  const { cardSn, requestId, bindChallenge, bindTs } = request;
  const { signKey, encKey } = keysOf(request.devicePubkeys);
  const keysHash = createHash('sha256')
    .update(signKey + encKey, 'hex')
    .digest('hex');
  const fields = [
    BIND_PURPOSE,
    cardSn,
    userId,
    accountDeviceId,
    requestId,
    keysHash,
    bindChallenge,
    `${bindTs}`,
  ];
  // Each field is turned into hex before joining, so no field can contain the separator: `A` and
  // `b` give `41|62`, then the zero byte. Card and server must build exactly the same bytes.
  const signed = Buffer.from(`${fields.map((field) => Buffer.from(field).toString('hex')).join('|')}\0`);
  return sm2Verify(Buffer.from(signKey, 'hex'), signed, Buffer.from(request.signedChallenge, 'base64url'));
}
