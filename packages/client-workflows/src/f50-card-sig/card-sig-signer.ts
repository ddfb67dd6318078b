import { randomUUID } from 'node:crypto';
import { type CardRequestSigner, type CardSigRequest, XCARDSIG_HEADERS } from '@corvel/contract';
import { base64url } from '../frame/encodings';
import { buildXCardSigCanonical, buildXCardSigHeader, X_CARD_SIG_SUITE } from './x-card-sig';

export const DEFAULT_SIGNED_HEADERS: readonly string[] = [XCARDSIG_HEADERS.accountDeviceId];

export interface CardSigContext {
  /** The server's id of the card. */
  cardId: string;
  /** 0 for the key that the first binding registered. */
  keyEpoch: number;
  accountDeviceId: string;
}

export interface CardSigSignerOptions {
  /** Gives the 64 bytes of the signature. */
  signer: { signInCard(data: Uint8Array): Promise<Uint8Array> };
  /** Asked for every request. */
  resolveContext(): CardSigContext | Promise<CardSigContext>;
  nonce?: () => string;
  /** Milliseconds since the epoch. */
  now?: () => number;
  signedHeaders?: readonly string[];
}

/** Makes the header "x-card-sig". A failure of the context or of the card reaches the caller unchanged. */
export class CardSigSigner implements CardRequestSigner {
  constructor(private readonly options: CardSigSignerOptions) {}

  /** `headers`: the values of signed headers other than the account device's. */
  async sign(request: CardSigRequest, headers: Readonly<Record<string, string>> = {}): Promise<string> {
    const { signer, now = Date.now, signedHeaders: names = DEFAULT_SIGNED_HEADERS } = this.options;
    const { cardId, keyEpoch, accountDeviceId } = await this.options.resolveContext();
    const nonce = this.options.nonce?.() ?? randomUUID();
    const ts = String(Math.floor(now() / 1000));
    const signedHeaders = names.join(';');
    const { dataToSign } = buildXCardSigCanonical({
      ...request,
      nonce,
      timestamp: ts,
      signedHeaders,
      signedHeaderValues: { ...headers, [XCARDSIG_HEADERS.accountDeviceId]: accountDeviceId },
    });
    const sigB64u = base64url(await signer.signInCard(dataToSign));
    return buildXCardSigHeader({
      suite: X_CARD_SIG_SUITE,
      cardId,
      keyEpoch,
      nonce,
      ts,
      signedHeaders,
      sigB64u,
    });
  }
}
