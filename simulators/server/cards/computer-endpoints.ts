/*
 * Lists the computers bound to a card and binds new ones in two steps, prepare and commit. Each
 * handler first settles which card is meant, then leaves the rules to `computers` and shapes the
 * stored entry into a row for the answer.
 */
import { z } from 'zod';
import { type Endpoint, endpoint } from '../frame/endpoint';
import { Refusal } from '../frame/refusal';
import type { World } from '../world';
import type { Computer } from './computers';
import { id, ofCard } from './fields';

const NOT_OWNED = 'F50_CARD_NOT_OWNED';

const prepared = z.object({ cardPcBindingId: id, bindingNonce: id });
/**
 * The masked form shows two bytes in lower case, such as `3c:**:**:9f`.
 */
const address = {
  encryptedPcMacForMain: z.string().regex(/^[\w-]{1,1000}$/),
  pcMacMasked: z.string().regex(/^[0-9a-f]{2}:\*\*:\*\*:[0-9a-f]{2}$/),
};
const computerRow = z.object({
  cardPcBindingId: id,
  bindingStatus: z.string(),
  bindingEpoch: z.number(),
  ...address,
  deviceLabel: z.string(),
  accountDeviceId: id,
  boundAt: z.string(),
});

export function computerEndpoints({ cards, computers, sessions }: World): Endpoint[] {
  // Status and epoch aren't stored and are the same for every row; the label is looked up anew for
  // each answer.
  const rowOf = (computer: Readonly<Computer>) => ({
    ...computer,
    bindingStatus: 'active',
    bindingEpoch: 1,
    deviceLabel: sessions.labelOf(computer.accountDeviceId),
  });

  return [
    endpoint({
      method: 'GET',
      path: '/pc-bindings',
      needs: 'session',
      query: ofCard,
      answer: z.object({ bindings: z.array(computerRow) }),
      // `owned`, not `usable`: the list of a lost card can still be read, while preparing a
      // computer for it is refused.
      handle: ({ query, caller }) => ({
        bindings: computers.of(cards.owned(query.cardId, caller.userId, NOT_OWNED)).map(rowOf),
      }),
    }),
    endpoint({
      method: 'POST',
      path: '/pc-bindings/prepare',
      needs: 'session',
      body: ofCard,
      answer: prepared,
      handle: ({ body, caller }) =>
        computers.prepare(cards.usable(body.cardId, caller.userId, NOT_OWNED), caller.accountDeviceId),
    }),
    endpoint({
      method: 'POST',
      path: '/pc-bindings/commit',
      needs: 'card',
      body: prepared.extend({ ...address, deviceLabel: z.literal('this-pc') }),
      answer: z.object({ cardPcBinding: computerRow }),
      handle: ({ body, caller, card, headers }) => {
        // Compared before anything is committed, so the prepared binding is still there after this
        // refusal.
        if (headers['x-card-pc-binding-id'] !== body.cardPcBindingId) {
          throw new Refusal(400, 'F50_PC_BINDING_ID_MISMATCH', 'header and body name different bindings');
        }
        return { cardPcBinding: rowOf(computers.commit(card, caller.accountDeviceId, body)) };
      },
    }),
  ];
}
