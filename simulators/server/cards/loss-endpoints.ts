/*
 * Reports a card lost and takes the report back. Reporting needs only the session; recovering also
 * needs an SMS code to the account's phone and a fresh proof of the password, both issued for this
 * purpose. The state is a flag on the card, which `notLost` consults elsewhere, so the change
 * takes effect with the card's next use.
 */
import { z } from 'zod';
import { type Endpoint, endpoint } from '../frame/endpoint';
import { Refusal } from '../frame/refusal';
import type { World } from '../world';
import type { CardOnFile } from './cards';
import { ofCard } from './fields';

/** Of the SMS code and of the password's proof. */
const PURPOSE = 'card-loss-recover';
const NOT_BOUND = 'F43_CARD_NOT_BOUND';

const lossAnswer = z.object({
  lossState: z.object({ lossStatus: z.string(), serverCheckedAt: z.string(), cardPushSyncState: z.string() }),
});

export function lossEndpoints({ cards, accounts, sms, tickets, store, now }: World): Endpoint[] {
  const stateOf = ({ lost }: Readonly<CardOnFile>) => ({
    lossState: {
      lossStatus: lost ? 'lost' : 'active',
      serverCheckedAt: new Date(now()).toISOString(),
      cardPushSyncState: 'none',
    },
  });

  const recoverable = (cardId: string, userId: string) => {
    const card = cards.owned(cardId, userId, NOT_BOUND);
    // A retired card is marked lost as well, so without this check recovering would clear that
    // flag on a card that was replaced.
    if (card.retired) throw new Refusal(409, 'F43_CARD_RETIRED', 'the card has been replaced');
    return card;
  };

  return [
    endpoint({
      method: 'GET',
      path: '/card-loss',
      needs: 'session',
      query: ofCard,
      answer: lossAnswer,
      // Ownership is enough to read, so a retired card gets an answer too: it shows as lost.
      handle: ({ query, caller }) => stateOf(cards.owned(query.cardId, caller.userId, NOT_BOUND)),
    }),
    endpoint({
      method: 'POST',
      path: '/card-loss/report',
      needs: 'session',
      body: ofCard,
      answer: lossAnswer,
      handle: ({ body, caller }) => {
        const { cardId, lost } = cards.owned(body.cardId, caller.userId, NOT_BOUND);
        // This also meets retired cards, as they count as lost.
        if (lost) throw new Refusal(409, 'F43_ALREADY_LOST', 'the card was reported lost before');
        return stateOf(cards.update(cardId, { lost: true }));
      },
    }),
    endpoint({
      method: 'POST',
      path: '/card-loss/recover/sms-code',
      needs: 'session',
      body: ofCard,
      answer: z.object({ cooldownSec: z.number() }),
      handle: ({ body, caller: { userId } }) => {
        recoverable(body.cardId, userId);
        // The number comes from the account; the request has no say in where the code goes.
        return { cooldownSec: sms.send(accounts.get(userId).phone, PURPOSE).cooldownSeconds };
      },
    }),
    endpoint({
      method: 'POST',
      path: '/card-loss/recover',
      needs: 'session',
      body: ofCard.extend({ smsCode: z.string(), passwordReauthProof: z.string() }),
      answer: lossAnswer,
      handle: ({ body, caller: { userId } }) => {
        const card = recoverable(body.cardId, userId);
        // The answer before got lost, and the code is used up.
        if (!card.lost) return stateOf(card);
        const { phone } = accounts.get(userId);
        // Proof and code are both checked before either is spent, so a wrong code doesn't cost the
        // client its password proof.
        if (!tickets.holds(body.passwordReauthProof, PURPOSE, userId)) {
          throw new Refusal(403, 'F43_PASSWORD_REAUTH_INVALID', 'the password has to be entered again');
        }
        sms.check(phone, PURPOSE, body.smsCode, 'F43_RECOVER_SMS_INVALID');
        return store.atomically(() => {
          tickets.spend(body.passwordReauthProof);
          sms.spend(phone, PURPOSE);
          // Only the loss is undone. The activation was never cleared, so a card that was
          // activated before can be in service again at once.
          return stateOf(cards.update(card.cardId, { lost: false }));
        });
      },
    }),
  ];
}
