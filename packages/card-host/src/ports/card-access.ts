import { type CardAdapter, CardAdapterError } from '@corvel/card-adapter';

/** The card adapter of this moment; null without a card host. */
export type CardAccessor = () => CardAdapter | null;

/** What a port reports as tries left when the card isn't asked for them: the full number. */
export const PIN_LOCK_THRESHOLD = 6;

export function requireCard(getCard: CardAccessor): CardAdapter {
  const card = getCard();
  if (card === null) throw new Error('native host card adapter unavailable (stub / not started)');
  return card;
}

/** The failure when it came from the card; any other is thrown on. */
export function cardError(error: unknown): CardAdapterError {
  if (error instanceof CardAdapterError) return error;
  throw error;
}

export interface PinCheck {
  ok: boolean;
  leftRetryCnt: number;
  locked: boolean;
}

export const PIN_ACCEPTED: PinCheck = { ok: true, leftRetryCnt: PIN_LOCK_THRESHOLD, locked: false };

export const pinRefused = (leftRetryCnt: number): PinCheck => ({
  ok: false,
  leftRetryCnt,
  locked: leftRetryCnt <= 0,
});
