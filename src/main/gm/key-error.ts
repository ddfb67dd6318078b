import { CardAdapterError, type CardAdapterErrorCode } from '@corvel/card-adapter';
import type { ServerApiReason } from '@corvel/contract';

/** "card" stands for any failure on the card's side. */
export type GmKeyFailure = ServerApiReason | 'card';

/** A key could not be made, or not be brought onto the card. */
export class GmKeyError extends Error {
  override readonly name = 'GmKeyError';

  constructor(
    readonly reason: GmKeyFailure,
    options?: ErrorOptions,
  ) {
    super(`gm key: ${reason}`, options);
  }
}

const CARD_GONE: readonly CardAdapterErrorCode[] = ['CARD_NOT_EXIST', 'COMM_FAIL', 'ADAPTER_CARD_CHANGED'];

/** The call that meets a pulled card fails before presence has told anybody of it. */
export function isCardGone(error: unknown): boolean {
  const cause = error instanceof GmKeyError ? error.cause : error;
  return cause instanceof CardAdapterError && CARD_GONE.includes(cause.code);
}
