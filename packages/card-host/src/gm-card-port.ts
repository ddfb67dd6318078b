import type { CardAdapter } from '@corvel/card-adapter';

/**
 * The card's cryptography as the rest of the client sees it. Every operation fails with
 * `GmCardUnavailableError` while there is no card host, else with the adapter's `CardAdapterError`.
 */
export interface GmCardPort {
  /**
   * Runs `work` as one card operation and passes on its result or failure. Presence is read after each card
   * operation, which costs three calls to the card: put calls that follow each other into one batch, about a
   * hundred at most. `work` may wait for other things too: a read that is due comes in between two of its calls.
   */
  batch<T>(work: () => Promise<T>): Promise<T>;

  /** 64 bytes: X, then Y. Read from the card each time. */
  encPublicKey(): Promise<Uint8Array>;

  /** Makes a session key in a slot of the card, and gives it encrypted to the 64-byte key `pke` as well. */
  generateSessionKey(pke: Uint8Array): Promise<{ slot: number; wrap: Uint8Array }>;
  /** Loads a session key that was encrypted to this card: 128 bytes. Another card's fails. */
  importSessionKey(wrap: Uint8Array): Promise<{ slot: number }>;
  destroySessionKey(slot: number): Promise<void>;

  /** SM4-XTS over whole 4096-byte units, at most 4 MiB; unit i of the data is number `firstUnit` + i. */
  xtsUnits(slot: number, firstUnit: number, data: Uint8Array, encrypt: boolean): Promise<Uint8Array>;

  /** A fresh digest context. A context is the whole state: one kept from earlier goes on where it stopped. */
  sm3Init(): Promise<Uint8Array>;
  /** At most 4 MiB, may be empty. */
  sm3Update(ctx: Uint8Array, data: Uint8Array): Promise<Uint8Array>;
  sm3Final(ctx: Uint8Array): Promise<Uint8Array>;
}

export class GmCardUnavailableError extends Error {
  override readonly name = 'GmCardUnavailableError';

  constructor() {
    super('card adapter unavailable');
  }
}

/** Runs one card operation, apart from the presence reads. */
export type RunCardOperation = <T>(operation: () => Promise<T>) => Promise<T>;

/** Its slots are the card's own, which pass to other keys once the card was out. */
export function makeAdapterGmPort(
  getAdapter: () => CardAdapter | null,
  run: RunCardOperation,
  batch = run,
): GmCardPort {
  const withCard = <T>(work: (card: CardAdapter) => Promise<T>): Promise<T> =>
    run(async () => {
      const card = getAdapter();
      if (card === null) throw new GmCardUnavailableError();
      return work(card);
    });
  return {
    batch,
    encPublicKey: () => withCard(async (card) => (await card.key.exportPubkeys()).enc),
    generateSessionKey: (pke) => withCard((card) => card.gm.generateSessionKey(pke)),
    importSessionKey: (wrap) => withCard((card) => card.gm.importSessionKey(wrap)),
    destroySessionKey: (slot) => withCard((card) => card.gm.destroySessionKey({ slot })),
    xtsUnits: (slot, firstUnit, data, encrypt) =>
      withCard((card) => card.gm.xtsUnits({ slot }, firstUnit, data, encrypt)),
    sm3Init: () => withCard((card) => card.gm.sm3Init()),
    sm3Update: (ctx, data) => withCard((card) => card.gm.sm3Update(ctx, data)),
    sm3Final: (ctx) => withCard((card) => card.gm.sm3Final(ctx)),
  };
}
