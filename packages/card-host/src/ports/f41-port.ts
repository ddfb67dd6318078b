import { CardAdapterError, type ChallengeHandle } from '@corvel/card-adapter';
import { type CardAccessor, cardError, requireCard } from './card-access';

export interface CardPresence {
  /** Must stay the same from the start of a flow to every step that changes the card. */
  identity: { sSN: string; presenceEpoch: number };
  cardCount: number;
  cardSn: string;
}

/** The card as the workflow sees it that binds a card to an account. */
export class CardAdapterF41Port {
  /** The workflow passes a challenge around as bytes, the card wants the handle it gave out. */
  private pendingChallenge: ChallengeHandle | null = null;

  /** `cardSn`: the only card that may be given a PIN. */
  constructor(
    private readonly getCard: CardAccessor,
    private readonly cardSn?: string,
  ) {}

  /** Null unless exactly one card is inserted. */
  async queryPresence(): Promise<CardPresence | null> {
    const { session } = requireCard(this.getCard);
    const identity = await session.getPresenceIdentity();
    if (identity === null) return null;
    const { sn, presenceEpoch } = identity;
    return { identity: { sSN: sn, presenceEpoch }, cardCount: await session.getCardCount(), cardSn: sn };
  }

  async verifyPin(pin: string): Promise<{ ok: boolean; leftRetryCnt?: number }> {
    const { session } = requireCard(this.getCard);
    try {
      await session.verifyPin(pin, this.cardSn);
      return { ok: true };
    } catch (error) {
      const leftRetryCnt = error instanceof CardAdapterError ? error.details?.leftRetryCount : undefined;
      return leftRetryCnt === undefined ? { ok: false } : { ok: false, leftRetryCnt };
    }
  }

  async exportPubkeys(): Promise<{ sign: Uint8Array; enc: Uint8Array }> {
    return requireCard(this.getCard).key.exportPubkeys();
  }

  async sm2SignIn(data: Uint8Array): Promise<Uint8Array> {
    return requireCard(this.getCard).key.sm2SignIn(data);
  }

  async getChallengeCode(): Promise<Uint8Array> {
    this.pendingChallenge = await requireCard(this.getCard).unlock.beginChallenge('factoryReset');
    return this.pendingChallenge.rb;
  }

  /** Resets the card to its factory state. 0 means done, -1 that no challenge is pending. */
  async zeroSetCard(_rb: Uint8Array, ra: Uint8Array, sab: Uint8Array): Promise<{ adapterStatus: number }> {
    const challenge = this.pendingChallenge;
    this.pendingChallenge = null;
    if (challenge === null) return { adapterStatus: -1 };
    const { unlock } = requireCard(this.getCard);
    try {
      await unlock.factoryResetCard(challenge, ra, sab);
      return { adapterStatus: 0 };
    } catch (error) {
      return { adapterStatus: cardError(error).qcrdRaw ?? 1 };
    }
  }

  async queryActivated(): Promise<boolean> {
    return (await requireCard(this.getCard).session.queryCardInfo()).status.activated;
  }

  async detectUnrecoveredData(_cardId: string): Promise<'unknown'> {
    return 'unknown';
  }
}
