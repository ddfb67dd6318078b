/*
 * Leads a client through a PIN reset: ask for an SMS code, trade code and password proof for a
 * signed challenge, report how the card took it, and finally say that a new PIN is set. The
 * handlers check the card and the password's proof; codes, operations and the pending flag are
 * kept by `pinResets`.
 */
import { z } from 'zod';
import type { Caller } from '../account/sessions';
import { type Endpoint, endpoint } from '../frame/endpoint';
import { Refusal } from '../frame/refusal';
import type { World } from '../world';
import { id, ofCard } from './fields';
import { PIN_RESET, RESET_OUTCOMES } from './pin-resets';

const operation = z.object({ resetOperationId: id, resetOperationProof: id });
const pending = z.object({ forcedModifyPending: z.boolean() });

export function pinResetEndpoints({ cards, accounts, tickets, pinResets, store }: World): Endpoint[] {
  /** Gives the owner's phone number. */
  const admit = (cardId: string, { userId }: Caller) => {
    // Each step passes through here, so a card reported lost halfway can't go on with its reset.
    cards.usable(cardId, userId, 'F45_CARD_NOT_BOUND');
    return accounts.get(userId).phone;
  };

  return [
    endpoint({
      method: 'POST',
      path: '/pin-reset/sms-code',
      needs: 'session',
      body: ofCard,
      answer: z.object({ smsChallengeId: id, cooldownSec: z.number() }),
      // `admit` runs as an argument, hence before any code is sent.
      handle: ({ body, caller }) => pinResets.sendCode(body.cardId, admit(body.cardId, caller)),
    }),
    endpoint({
      method: 'POST',
      path: '/pin-reset/challenge',
      needs: 'session',
      body: ofCard.extend({
        rbHex: z.string().regex(/^[0-9a-f]{32}$/),
        smsChallengeId: id,
        smsCode: z.string(),
        passwordReauthProof: z.string(),
      }),
      answer: operation.extend({ raHex: z.string(), sabHex: z.string() }),
      handle: ({ body, caller }) => {
        const phone = admit(body.cardId, caller);
        if (!tickets.holds(body.passwordReauthProof, PIN_RESET, caller.userId)) {
          throw new Refusal(403, 'F45_PASSWORD_REAUTH_INVALID', 'the password has to be entered again');
        }
        // Throws on a wrong code while the password's proof is still unspent.
        pinResets.checkCode(body.cardId, phone, body);
        return store.atomically(() => {
          // Only the proof is spent here. The SMS code stays until a success is reported, so after
          // a failed reset the same code can serve again, with a new proof.
          tickets.spend(body.passwordReauthProof);
          return pinResets.allow(body.cardId, body.smsChallengeId, Buffer.from(body.rbHex, 'hex'));
        });
      },
    }),
    endpoint({
      method: 'POST',
      path: '/pin-reset/reset-outcome',
      needs: 'session',
      body: ofCard.extend({ ...operation.shape, outcome: z.enum(RESET_OUTCOMES) }),
      answer: pending.extend({ resetOperationState: z.string() }),
      handle: ({ body, caller }) => pinResets.report(admit(body.cardId, caller), body),
    }),
    endpoint({
      method: 'POST',
      path: '/pin-reset/forced-modify/complete',
      needs: 'session',
      body: ofCard,
      answer: pending,
      handle: ({ body, caller }) => {
        // Called for its refusals; the phone number isn't needed.
        admit(body.cardId, caller);
        pinResets.newPinSet(body.cardId);
        return pinResets.stateOf(body.cardId);
      },
    }),
  ];
}
