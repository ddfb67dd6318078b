import type { CardAdapterError, ChallengeHandle } from '@corvel/card-adapter';
import { FACTORY_PIN } from '@corvel/card-defaults';
import { log } from '@corvel/log';
import {
  type CardAccessor,
  cardError,
  PIN_ACCEPTED,
  PIN_LOCK_THRESHOLD,
  type PinCheck,
  pinRefused,
  requireCard,
} from './card-access';

export type PinChange =
  | { kind: 'ok'; leftRetryCnt: number }
  | { kind: 'locked' }
  | { kind: 'not-login' }
  | { kind: 'old-pin-incorrect'; leftRetryCnt: number }
  /** The card may or may not have the new PIN. */
  | { kind: 'io-unknown' };

export type PinReset =
  | { kind: 'success' }
  | { kind: 'failed'; reason: 'challenge-failed' | 'locked-reset-unsupported' }
  /** The card may or may not have been reset. */
  | { kind: 'unknown' };

/** The card as the workflow sees it that changes and resets PINs. */
export class CardAdapterF45Port {
  /** The workflow passes a challenge around as bytes, the card wants the handle it gave out. */
  private pendingChallenge: ChallengeHandle | null = null;

  constructor(private readonly getCard: CardAccessor) {}

  /** Null: no card that answers. */
  async queryCardInfo(): Promise<{ activated: boolean; locked: boolean; leftRetryCnt: number } | null> {
    const { session } = requireCard(this.getCard);
    try {
      const { activated, locked } = (await session.queryCardInfo()).status;
      return { activated, locked, leftRetryCnt: locked ? 0 : PIN_LOCK_THRESHOLD };
    } catch (error) {
      cardError(error);
      return null;
    }
  }

  /** No card but that one is given the PIN. */
  async verifyPin(pin: string, cardSn: string): Promise<PinCheck> {
    const { session } = requireCard(this.getCard);
    try {
      await session.verifyPin(pin, cardSn);
      return PIN_ACCEPTED;
    } catch (error) {
      const { code, details } = cardError(error);
      if (code === 'CARD_LOCKED') return pinRefused(0);
      const left = details?.leftRetryCount;
      if (code !== 'VERIFY_PIN_FAIL' && left === undefined) throw error;
      return pinRefused(left ?? 0);
    }
  }

  async changePin(oldPin: string, newPin: string): Promise<PinChange> {
    const { pin } = requireCard(this.getCard);
    try {
      await pin.changePin(oldPin, newPin);
      return { kind: 'ok', leftRetryCnt: PIN_LOCK_THRESHOLD };
    } catch (error) {
      const failure = cardError(error);
      logFailedChange(failure);
      switch (failure.code) {
        case 'CARD_LOCKED':
          return { kind: 'locked' };
        case 'CARD_NOT_LOGIN':
          return { kind: 'not-login' };
        case 'VERIFY_PIN_FAIL':
          return { kind: 'old-pin-incorrect', leftRetryCnt: failure.details?.leftRetryCount ?? 0 };
        default:
          return { kind: 'io-unknown' };
      }
    }
  }

  /** Only that card gives one, and can be reset by it. */
  async getChallengeCode(cardSn: string): Promise<Uint8Array> {
    this.pendingChallenge = await requireCard(this.getCard).unlock.beginChallenge('resetPin', cardSn);
    return this.pendingChallenge.rb;
  }

  /** Gives the card the PIN that a new one carries. */
  async resetPin(_rb: Uint8Array, ra: Uint8Array, sab: Uint8Array): Promise<PinReset> {
    const challenge = this.pendingChallenge;
    this.pendingChallenge = null;
    if (challenge === null) return { kind: 'failed', reason: 'challenge-failed' };
    const { unlock } = requireCard(this.getCard);
    try {
      await unlock.resetPin(challenge, ra, FACTORY_PIN, sab);
      return { kind: 'success' };
    } catch (error) {
      const { code, details } = cardError(error);
      if (code === 'CARD_LOCKED') return { kind: 'failed', reason: 'locked-reset-unsupported' };
      // Without that mark it failed at a read before the reset.
      return details?.stateUnknown ? { kind: 'unknown' } : { kind: 'failed', reason: 'challenge-failed' };
    }
  }
}

/** Never the PINs, nor anything made from them. */
function logFailedChange({ code, qcrdRaw, message, details }: CardAdapterError): void {
  const unknown = details?.stateUnknown ?? false;
  log.error(`[f45-card-port] changePin: ${code} status=${qcrdRaw ?? 'none'} unknown=${unknown} ${message}`);
}
