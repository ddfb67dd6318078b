/*
 * Talks to the service's data recovery endpoints and turns each untyped JSON answer into a typed
 * value. The public methods pick a path and a body and hand a parser to one private helper, which
 * sends the request through the inherited call. The parsers at the bottom throw when a required
 * field is absent or of the wrong kind, whereas a malformed optional field is just left out. The
 * class adds no state of its own: what one call returns, such as a case id or a revision, the
 * caller passes to the next.
 */
import { isLine, recordOf } from '@corvel/contract';
import type { RecoveryApplication } from '#shared/recovery';
import { ServerApiClient, type ServerApiResult } from '../server-api/server-api-client';

/** The wording of the disclosure that a consent confirms. */
export const RECOVERY_DISCLOSURE_VERSION = 'rc-2026-11';
/** The wording that an application acknowledges. */
export const RECOVERY_REQUEST_ACK_VERSION = 'rcq-2026-11';

/**
 * This one list gives both the type of a status and the words accepted at run time. A status
 * outside it makes the whole answer fail to parse.
 */
export const REPLACEMENT_STATUSES = [
  'none',
  'not-yet',
  'other-card',
  'needs-delivery-verification',
  'ready',
  'activated',
  'retired-original',
] as const;

const SUBMIT_OUTCOMES = ['created', 'replayed', 'open-exists'] as const;

/** An application for data recovery, as the service reports it. */
export interface RecoveryCase {
  caseId: string;
  /** The service knows more states than the client tells apart. */
  state: string;
  createdAt: string;
  /**
   * Left out when the answer holds no string here. The verifier takes it as the completion time of
   * a completed case.
   */
  updatedAt?: string;
  /**
   * Goes back to the service as the expected revision when a verification is reported; the
   * verifier sends no report without it.
   */
  stateRev?: number;
  /** Keys that are made ready for the replacement card. */
  rewrap?: { total: number; done: number; failed: number };
}

/** What a card is to the account's data recovery. */
export interface ReplacementInfo {
  status: (typeof REPLACEMENT_STATUSES)[number];
  case: RecoveryCase | null;
  oldCardSn?: string;
}

export interface RecoveryReadiness {
  state: 'ready' | 'not-ready';
  disclosureVersion: string;
  consentAt: string | null;
  missing: string[];
}

type Answer<T> = Promise<ServerApiResult<T>>;

export class DataRecoveryClient extends ServerApiClient {
  consent(): Answer<{ disclosureVersion: string; confirmedAt: string }> {
    return this.ask('/consent', { disclosureVersion: RECOVERY_DISCLOSURE_VERSION }, (answer) => ({
      disclosureVersion: text(answer.disclosureVersion),
      confirmedAt: text(answer.confirmedAt),
    }));
  }

  readiness(): Answer<RecoveryReadiness> {
    return this.ask('/readiness', null, (answer) => ({
      state: oneOf(['ready', 'not-ready'], answer.state),
      disclosureVersion: text(answer.disclosureVersion),
      consentAt: typeof answer.consentAt === 'string' ? answer.consentAt : null,
      missing: texts(answer.missing),
    }));
  }

  /** One code serves the application, and later the arrival of the replacement card. */
  sendSms(): Answer<void> {
    // The empty object matters: a null body would turn this into a GET.
    return this.ask('/sms', {}, () => undefined);
  }

  submitCase({ clientRequestId, smsCode, problemType }: RecoveryApplication) {
    const body = { clientRequestId, smsCode, problemType, ackVersion: RECOVERY_REQUEST_ACK_VERSION };
    return this.ask('/cases', body, (answer) => ({
      outcome: oneOf(SUBMIT_OUTCOMES, answer.outcome),
      case: caseOf(answer.case),
    }));
  }

  /** The newest, a completed one too. */
  currentCase(): Answer<RecoveryCase | null> {
    return this.ask('/cases/current', null, (answer) => caseOrNone(answer.case));
  }

  replacement(cardSn: string): Answer<ReplacementInfo> {
    // Encoding keeps the serial a single parameter: `A&B` is sent as `A%26B`.
    return this.ask(`/replacement?cardSn=${encodeURIComponent(cardSn)}`, null, (answer) => ({
      status: oneOf(REPLACEMENT_STATUSES, answer.status),
      case: caseOrNone(answer.case),
      ...(typeof answer.oldCardSn === 'string' && { oldCardSn: answer.oldCardSn }),
    }));
  }

  /** The serials of the cards that this one replaced, newest first. */
  predecessors(cardSn: string): Answer<string[]> {
    return this.ask(`/predecessors?cardSn=${encodeURIComponent(cardSn)}`, null, ({ cardSns }) =>
      texts(cardSns),
    );
  }

  verifyDelivery(caseId: string, smsCode: string): Answer<RecoveryCase> {
    // The parser is passed as it is, because here the answer itself is the case; `submitCase` and
    // `currentCase` find it under a `case` field.
    return this.ask(`/cases/${encodeURIComponent(caseId)}/delivery-verification`, { smsCode }, caseOf);
  }

  continueRewrap(caseId: string): Answer<RecoveryCase> {
    return this.ask(`/cases/${encodeURIComponent(caseId)}/rewrap`, {}, caseOf);
  }

  reportVerification(caseId: string, expectedRev: number, ok: boolean): Answer<RecoveryCase> {
    return this.ask(`/cases/${encodeURIComponent(caseId)}/verification`, { expectedRev, ok }, caseOf);
  }

  /** Without a body it only reads. */
  private ask<T>(
    path: string,
    body: object | null,
    parse: (answer: Record<string, unknown>) => T,
  ): Answer<T> {
    const method = body === null ? 'GET' : 'POST';
    return this.call(method, `/v1/data-recovery${path}`, body, false, (json) => parse(recordOf(json)));
  }
}

function caseOf(value: unknown): RecoveryCase {
  const { caseId, state, createdAt, updatedAt, stateRev, rewrap } = recordOf(value);
  const { total, done, failed } = recordOf(rewrap);
  // The three counts stand or fall together. An answer of `{ total: 2, done: 1 }` without `failed`
  // leaves `rewrap` out, and the verifier then takes the keys as pending unless the case is
  // already verified.
  const counted = typeof total === 'number' && typeof done === 'number' && typeof failed === 'number';
  return {
    caseId: text(caseId),
    state: text(state),
    createdAt: text(createdAt),
    ...(typeof updatedAt === 'string' && { updatedAt }),
    ...(typeof stateRev === 'number' && { stateRev }),
    ...(counted && { rewrap: { total, done, failed } }),
  };
}

function caseOrNone(value: unknown): RecoveryCase | null {
  // Having no case is a valid answer, so null and undefined pass; other values go through the full
  // parser.
  return value === null || value === undefined ? null : caseOf(value);
}

function text(value: unknown): string {
  if (!isLine(value)) throw new Error('a text is missing');
  return value;
}

function texts(value: unknown): string[] {
  if (!Array.isArray(value)) throw new Error('a list is missing');
  // An empty list passes, but one bad element fails the whole list.
  return value.map(text);
}

function oneOf<const Word extends string>(words: readonly Word[], value: unknown): Word {
  // The match is exact, so `Ready` is not `ready`. Returning the element of the list, not the
  // input, gives the narrow type without a cast.
  const word = words.find((known) => known === value);
  if (word === undefined) throw new Error('an unknown word');
  return word;
}
