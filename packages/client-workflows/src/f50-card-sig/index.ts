export { type CardSigContext, CardSigSigner, DEFAULT_SIGNED_HEADERS } from './card-sig-signer';
export { buildXCardSigCanonical, buildXCardSigHeader, X_CARD_SIG_SUITE } from './x-card-sig';
