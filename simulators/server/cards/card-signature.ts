/*
 * Checks that a request was signed by a card of the calling account. The header is parsed into its
 * fields, the named card is looked up, and the signed bytes are rebuilt from the request and
 * verified with the card's stored key. Time and nonce come last; the nonces are kept in memory,
 * per instance.
 */
import { createHash } from 'node:crypto';
import { sm2Verify } from '@corvel/gm-crypto';
import { Refusal } from '../frame/refusal';
import { type CardOnFile, type Cards, notLost } from './cards';

const SUITE = 'SM2-SM3-sm2p256v1-raw64-za-default-v1';
const CLOCK_TOLERANCE_SECONDS = 300;

export interface SignedRequest {
  method: string;
  /** As received, without the query. */
  path: string;
  body: Uint8Array;
  headers: Readonly<Record<string, string | undefined>>;
}

/** Judges the header "x-card-sig": whether the caller's own card has signed this very request, just now. */
export class CardSignatures {
  /** Nonces of the requests whose time would still be accepted. */
  private readonly seen = new Map<string, number>();

  constructor(
    private readonly cards: Cards,
    private readonly now: () => number,
  ) {}

  /** Gives the card that signed. A lost one may only read. */
  check(request: SignedRequest, userId: string): Readonly<CardOnFile> {
    const fields = fieldsOf(request.headers['x-card-sig']);
    if (!fields) throw refusal('F50_CARD_SIGNATURE_MISSING', 'a card signature is needed');
    const card = this.cards.owned(fields.cardId, userId, 'F50_CARD_NOT_OWNED');
    if (Number(fields.keyEpoch) !== card.keyEpoch) {
      throw refusal('F50_CARD_KEY_EPOCH_STALE', 'the card signs with another key by now');
    }
    const signature = Buffer.from(fields.sig, 'base64url');
    // A signature that doesn't name the device header as signed is refused, even if it fits
    // otherwise.
    const covered = fields.signedHeaders.split(';').includes('x-account-device-id');
    const signed =
      covered && sm2Verify(Buffer.from(card.signKey, 'hex'), signedBytes(request, fields), signature);
    if (fields.suite !== SUITE || !signed) {
      throw refusal('F50_CARD_SIGNATURE_INVALID', 'the card signature does not fit the request');
    }
    // Comes after the verification, so a header with a wrong signature can't use up one of the
    // card's nonces.
    this.spendNonce(fields);
    return request.method === 'GET' ? card : notLost(card);
  }

  private spendNonce({ cardId, nonce, ts }: Fields): void {
    const now = Math.floor(this.now() / 1000);
    // Both ends are included: when it is 1000, times from 700 to 1300 pass.
    if (!(Math.abs(Number(ts) - now) <= CLOCK_TOLERANCE_SECONDS)) {
      throw refusal('F50_CARD_SIGNATURE_EXPIRED', 'the card signature is too old, or the clock is wrong');
    }
    // Entries may go once the time check alone would refuse them: one signed at 1000 is kept
    // through 1300, and from 1301 on it is too old anyway.
    for (const [key, until] of this.seen) if (until < now) this.seen.delete(key);
    const key = `${cardId} ${nonce}`;
    if (this.seen.has(key)) throw refusal('F50_CARD_SIGNATURE_REPLAYED', 'this signature was used before');
    this.seen.set(key, Number(ts) + CLOCK_TOLERANCE_SECONDS);
  }
}

/**
 * The order of the fields is fixed. The list of signed headers has semicolons of its own, so it
 * runs up to the last `;sig=`, whose 86 characters are 64 bytes in base64url.
 */
const FORM =
  /^suite=(.*?);cardId=(.*?);keyEpoch=(\d+);nonce=(.*?);ts=(\d+);signedHeaders=(.*);sig=([\w-]{86})$/;

type Fields = Record<'suite' | 'cardId' | 'keyEpoch' | 'nonce' | 'ts' | 'signedHeaders' | 'sig', string>;

function fieldsOf(header: string | undefined): Fields | null {
  const found = FORM.exec(header ?? '');
  if (!found) return null;
  const [, suite = '', cardId = '', keyEpoch = '', nonce = '', ts = '', signedHeaders = '', sig = ''] = found;
  return { suite, cardId, keyEpoch, nonce, ts, signedHeaders, sig };
}

/** What a card signs: the request in seven lines, as hex text with a zero byte behind it. */
function signedBytes({ method, path, body, headers }: SignedRequest, fields: Fields): Uint8Array {
  // Names without a header in the request add nothing to the hash, but the full list is still
  // signed as a line of its own.
  const names = fields.signedHeaders.split(';').filter((name) => headers[name] !== undefined);
  const signedHeaders = names.map((name) => `${name}:${headers[name]}\n`).join('');
  const { nonce, ts } = fields;
  const lines = [method, path, sha256(body), nonce, ts, fields.signedHeaders, sha256(signedHeaders)];
  return Buffer.from(`${Buffer.from(lines.join('\n')).toString('hex')}\0`, 'latin1');
}

function sha256(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('base64url');
}

function refusal(code: string, message: string): Refusal {
  return new Refusal(403, code, message);
}
