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
