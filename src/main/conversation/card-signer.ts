/*
 * Makes a signer that reads the session and the verified serial at each call and has CardSigSigner
 * sign with that card. The last card id found is remembered across calls, which saves asking
 * ownCardId again.
 */
import type { CardFlowSession } from '@corvel/account-host';
import { CardSigSigner } from '@corvel/client-workflows';
import type { CardRequestSigner } from '@corvel/contract';
import type { CardChecks } from '../activation/activation-host';

export interface RelationshipCardSignerDeps {
  session(): CardFlowSession | null;
  verifiedSerial(): string | null;
  card(): Pick<CardChecks, 'ownCardId' | 'signInCard'>;
}

/** Signs requests with the verified card, if that is the signed-in account's. */
export function makeRelationshipCardSigner(deps: RelationshipCardSignerDeps): CardRequestSigner {
  let known: { userId: string; cardSn: string; cardId: string } | null = null;

  async function cardIdOf(userId: string, cardSn: string): Promise<string> {
    // Both must match, since a card that is one account's own may not be another's. A refusal
    // isn't remembered, so the next call asks again.
    if (known?.userId === userId && known.cardSn === cardSn) return known.cardId;
    const cardId = await deps.card().ownCardId(cardSn);
    if (cardId === null) throw new Error('card-not-owned');
    known = { userId, cardSn, cardId };
    return cardId;
  }

  return {
    async sign(request) {
      // Read once for each call, so that the card id and the signature concern the same serial
      // even if the card changes during the waits.
      const session = deps.session();
      const cardSn = deps.verifiedSerial();
      if (session === null || cardSn === null) throw new Error('card-not-ready');
      const { userId, accountDeviceId } = session;
      return new CardSigSigner({
        signer: { signInCard: (data) => deps.card().signInCard(cardSn, data) },
        resolveContext: async () => ({
          cardId: await cardIdOf(userId, cardSn),
          keyEpoch: 0,
          accountDeviceId,
        }),
      }).sign(request);
    },
  };
}
