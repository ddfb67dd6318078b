/*
 * Starts the activation of a card, takes its confirmation and tells its state. The start answers
 * with a transaction id, which the confirmation and the state query take in their path; the
 * confirmation must also repeat the request id given at the start. A client that never got the
 * transaction id can look the activation up by that request id. The lookups are made with the
 * caller's user id.
 */
import { z } from 'zod';
import { type Endpoint, endpoint } from '../frame/endpoint';
import { Refusal } from '../frame/refusal';
import type { World } from '../world';
import { devicePubkeys, hasKeys, id, ofCard } from './fields';

const ofTransaction = z.object({ txnId: id });
const transaction = z.object({ state: z.string() });

export function activationEndpoints({ cards, activations }: World): Endpoint[] {
  return [
    endpoint({
      method: 'POST',
      path: '/card-activations',
      needs: 'session',
      body: ofCard.extend({ devicePubkeys, requestId: id }),
      answer: z.object({ activationTxnId: z.string(), encryptedAtRestKey: z.string() }),
      handle: ({ body, caller }) => {
        const card = cards.usable(body.cardId, caller.userId, 'F42_CARD_NOT_BOUND');
        // Compared before `start`, so that keys which don't match begin no activation.
        if (!hasKeys(card, body.devicePubkeys)) {
          throw new Refusal(
            409,
            'F42_PUBKEY_MISMATCH',
            'these are not the keys that the card was bound with',
          );
        }
        return activations.start(card, caller.userId, body.requestId);
      },
    }),
    endpoint({
      method: 'POST',
      path: '/card-activations/:txnId/confirm',
      needs: 'session',
      params: ofTransaction,
      // No request id for the frame: a confirmation comes again with another receipt.
      body: z.object({
        requestId: id,
        localImportReceipt: z.object({
          adapterStatus: z.literal([0, 'unknown-after-crash']),
          cardStatusBit2AfterImport: z.literal(true),
          queriedAt: z.number(),
          devicePubkeysHash: z.string().optional(),
          recoveredFromIntent: z.literal(true).optional(),
        }),
      }),
      answer: transaction,
      handle: ({ params, body, caller }) => {
        const activation = activations.owned(params.txnId, caller.userId);
        // Knowing the transaction id is not enough: a confirmation has to carry the request id
        // that the activation was started with.
        if (activation.requestId !== body.requestId) {
          throw new Refusal(409, 'F42_REQUEST_ID_MISMATCH', 'the activation was begun by another request');
        }
        // The receipt is not passed on; what it has to say, such as bit 2 being true, is laid down
        // in the schema alone.
        activations.confirm(activation);
        return { state: 'server-confirmed' };
      },
    }),
    endpoint({
      method: 'GET',
      path: '/card-activations/:txnId',
      needs: 'session',
      params: ofTransaction,
      answer: z.object({ activationTxn: transaction }),
      handle: ({ params, caller }) => ({ activationTxn: activations.owned(params.txnId, caller.userId) }),
    }),
    endpoint({
      method: 'GET',
      path: '/card-activations/by-request/:requestId',
      needs: 'session',
      params: z.object({ requestId: id }),
      answer: z.object({ found: z.boolean(), activationTxn: transaction.optional() }),
      handle: ({ params, caller }) => {
        // Finding nothing is an answer here, not a refusal: `found` is false and `activationTxn`
        // undefined, a key that JSON leaves out.
        const activationTxn = activations.byRequest(params.requestId, caller.userId);
        return { found: activationTxn !== undefined, activationTxn };
      },
    }),
  ];
}
