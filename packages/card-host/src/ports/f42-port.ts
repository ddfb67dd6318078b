import { CardAdapterError } from '@corvel/card-adapter';
import {
  type CardAccessor,
  cardError,
  PIN_ACCEPTED,
  PIN_LOCK_THRESHOLD,
  type PinCheck,
  pinRefused,
  requireCard,
} from './card-access';

export const UNLOCK_NOT_WIRED = 'F42 unlock card-ops not wired（服务端 /card-unlock/* 未实装 · GAP-F42-S4）';

export interface ActivationCardInfo {
  /** Logged in. */
  bit1: boolean;
  /** Activated. */
  bit2: boolean;
  /** PIN locked. */
  bit3: boolean;
  leftRetryCnt: number;
}

/** The card as the workflow sees it that activates a card. */
export class CardAdapterF42Port {
  /** `cardSn`: the only card that may be given a PIN. */
  constructor(
    private readonly getCard: CardAccessor,
    private readonly cardSn?: string,
  ) {}

  /** Null: no card that answers. */
  async queryCardInfo(): Promise<ActivationCardInfo | null> {
    const { session } = requireCard(this.getCard);
    try {
      const { status } = await session.queryCardInfo();
      return {
        bit1: status.loggedIn,
        bit2: status.activated,
        bit3: status.locked,
        leftRetryCnt: status.locked ? 0 : PIN_LOCK_THRESHOLD,
      };
    } catch (error) {
      cardError(error);
      return null;
    }
  }

  async exportPubkeys(): Promise<{ sign: Uint8Array; enc: Uint8Array }> {
    return requireCard(this.getCard).key.exportPubkeys();
  }

  async importKey(key: Uint8Array): Promise<{ adapterStatus: 0 }> {
    await requireCard(this.getCard).key.importKey(key);
    return { adapterStatus: 0 };
  }

  /** Never fails: without an answer the PIN counts as not accepted, and the card as not locked. */
  async verifyPinCode(pin: string): Promise<PinCheck> {
    try {
      await requireCard(this.getCard).session.verifyPin(pin, this.cardSn);
      return PIN_ACCEPTED;
    } catch (error) {
      const left = error instanceof CardAdapterError ? error.details?.leftRetryCount : undefined;
      return left === undefined ? { ok: false, leftRetryCnt: 0, locked: false } : pinRefused(left);
    }
  }

  async getChallengeCode(): Promise<never> {
    throw new Error(UNLOCK_NOT_WIRED);
  }

  async unlockCard(): Promise<never> {
    throw new Error(UNLOCK_NOT_WIRED);
  }
}
