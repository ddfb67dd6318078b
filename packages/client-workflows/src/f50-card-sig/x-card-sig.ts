import type { CardSigRequest } from '@corvel/contract';
import { asciiHexLowercase, fieldsToSign, sha256B64url } from '../frame/encodings';

/** SM2 over an SM3 digest, r then s, with the default user identity. */
export const X_CARD_SIG_SUITE = 'SM2-SM3-sm2p256v1-raw64-za-default-v1';

export interface XCardSigInput extends CardSigRequest {
  nonce: string;
  /** Whole seconds, in decimal. */
  timestamp: string;
  /** Names joined by ";". */
  signedHeaders: string;
  signedHeaderValues: Readonly<Record<string, string | undefined>>;
}

export interface XCardSigCanonical {
  bodyHash: string;
  signedHeadersString: string;
  signedHeadersHash: string;
  canonicalUtf8: string;
  canonicalHex: string;
  dataToSign: Uint8Array;
  dataLen: number;
  missingSignedHeaders: string[];
}

export function buildXCardSigCanonical(input: XCardSigInput): XCardSigCanonical {
  const { method, path, nonce, timestamp, signedHeaders } = input;
  const values = new Map(Object.entries(input.signedHeaderValues));
  const names = signedHeaders === '' ? [] : signedHeaders.split(';');
  const signedHeadersString = names
    .filter((name) => values.get(name) !== undefined)
    .map((name) => `${name}:${values.get(name)}\n`)
    .join('');
  const bodyHash = sha256B64url(input.bodyBytes);
  const signedHeadersHash = sha256B64url(signedHeadersString);
  const canonicalUtf8 = [method, path, bodyHash, nonce, timestamp, signedHeaders, signedHeadersHash].join(
    '\n',
  );
  const dataToSign = fieldsToSign([canonicalUtf8]);
  return {
    bodyHash,
    signedHeadersString,
    signedHeadersHash,
    canonicalUtf8,
    canonicalHex: asciiHexLowercase(canonicalUtf8),
    dataToSign,
    dataLen: dataToSign.length,
    missingSignedHeaders: names.filter((name) => values.get(name) === undefined),
  };
}

export interface XCardSigFields {
  suite: string;
  cardId: string;
  keyEpoch: number;
  nonce: string;
  ts: string;
  signedHeaders: string;
  sigB64u: string;
}

export function buildXCardSigHeader(fields: XCardSigFields): string {
  const { suite, cardId, keyEpoch, nonce, ts, signedHeaders, sigB64u } = fields;
  return `suite=${suite};cardId=${cardId};keyEpoch=${keyEpoch};nonce=${nonce};ts=${ts};signedHeaders=${signedHeaders};sig=${sigB64u}`;
}
