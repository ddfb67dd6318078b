/** Every path of the server begins with it. */
export const API_VERSION_PREFIX = '/v1';

export const XCARDSIG_HEADERS = {
  cardSig: 'x-card-sig',
  /** On every request of a signed-in account; card signatures cover it. */
  accountDeviceId: 'x-account-device-id',
  bindingEpoch: 'x-binding-epoch',
  cardPcBindingId: 'x-card-pc-binding-id',
  /** Names a scope that is served without a card signature. */
  endpointScope: 'x-endpoint-scope',
} as const;

/** What a card signature covers. */
export interface CardSigRequest {
  method: string;
  /** As the server receives it, without the query. */
  path: string;
  /** As sent; empty without a body. */
  bodyBytes: Uint8Array;
}

/** Gives the value of the header "x-card-sig", or fails. */
export interface CardRequestSigner {
  sign(request: CardSigRequest): Promise<string>;
}
