import { CardAdapterError, type CardInfo, type CardSession, withTimeLimit } from '@corvel/card-adapter';
import type { CardDetectPort } from '@corvel/client-workflows/presence/card-presence-service';
import { log } from '@corvel/log';
import { type PresenceDebug, serialHint, statusHint, traced } from './presence-debug';

/** What presence uses of the card adapter. It also manages with the first two calls alone. */
export type PresenceSession = Pick<CardSession, 'getCardCount' | 'queryCardInfo'> &
  Partial<Pick<CardSession, 'checkCardPresent' | 'queryDecryptSessionState' | 'waitCardChange'>>;

/** Null while there is no card host. */
export type SessionAccessor = () => PresenceSession | null;

export const PRESENCE_QUERY_TIMEOUT_MS = 4000;

/** The card took longer than presence waits. This says nothing against the card. */
export class PresenceQueryTimeoutError extends Error {
  override readonly name = 'PresenceQueryTimeoutError';
  readonly code = 'ADAPTER_TIMEOUT';

  constructor(timeoutMs: number, fn = 'QCRDQueryCardInfo') {
    super(
      `${fn} gave no answer within ${timeoutMs}ms: driver channel or card firmware not ready, the next tick asks again`,
    );
  }
}

interface DetectPortOptions {
  queryTimeoutMs?: number;
  debug?: PresenceDebug;
}

/**
 * Without a card host there is no card. With each card query the listener is told whether a decrypt session is
 * live; undefined when the driver doesn't say in time. No call is waited for longer than the query.
 */
export function sessionAsDetectPort(
  getSession: SessionAccessor,
  onDecryptSession?: (active: boolean | undefined) => void,
  { queryTimeoutMs = PRESENCE_QUERY_TIMEOUT_MS, debug }: DetectPortOptions = {},
): Required<CardDetectPort> {
  let lightCheckMissing = false;
  const inTime = <T>(fn: string, answer: Promise<T>) =>
    withTimeLimit(answer, queryTimeoutMs, () => new PresenceQueryTimeoutError(queryTimeoutMs, fn));

  const getCardCount = async () => {
    const session = getSession();
    if (session === null) return 0;
    return traced(debug, 'card count', () => inTime('QCRDGetCardCnt', session.getCardCount()));
  };
  return {
    getCardCount,

    async checkCardPresent() {
      const session = getSession();
      if (session === null) return false;
      if (lightCheckMissing || !session.checkCardPresent) return (await getCardCount()) > 0;
      try {
        return await traced(debug, 'light check', () =>
          inTime('QCRDCheckCardPresent', session.checkCardPresent!()),
        );
      } catch (error) {
        if (!isMissingFunction(error)) throw error;
        lightCheckMissing = true;
        log.warn('[card-presence] driver without QCRDCheckCardPresent: cards are counted instead');
        return (await getCardCount()) > 0;
      }
    },

    async queryCardInfo() {
      const session = getSession();
      if (session === null) throw new Error('native host session unavailable');
      const show = ({ sn, rawCardStatusByte }: CardInfo) =>
        `${serialHint(sn)} ${statusHint(rawCardStatusByte)}`;
      const query = () => inTime('QCRDQueryCardInfo', session.queryCardInfo());
      const info = await traced(debug, 'card query', query, show);
      if (onDecryptSession) {
        const active = session.queryDecryptSessionState?.();
        onDecryptSession(active && (await inTime('QCRDQuerySessionState', active).catch(() => undefined)));
      }
      return info;
    },
  };
}

function isMissingFunction(error: unknown): boolean {
  return (
    error instanceof CardAdapterError &&
    error.code === 'ADAPTER_NATIVE_CRASH' &&
    /not declared|cannot find function/i.test(error.message)
  );
}

/** "timeout" also when the call failed, perhaps at once. */
export type WaitChangeOutcome = 'signaled' | 'timeout' | 'no-session' | 'unsupported';
export type WaitChange = (timeoutMs: number) => Promise<WaitChangeOutcome>;

/** Waits for the driver's word that a card came or went. */
export function sessionAsWaitChange(getSession: SessionAccessor, debug?: PresenceDebug): WaitChange {
  let unsupported = false;
  return async (timeoutMs) => {
    const session = getSession();
    if (unsupported) return 'unsupported';
    if (session === null) return 'no-session';
    try {
      const answer = await session.waitCardChange?.(timeoutMs);
      unsupported = !answer?.supported;
      if (unsupported) return 'unsupported';
      return answer?.changed ? 'signaled' : 'timeout';
    } catch (error) {
      debug?.(`wait for a card change failed: ${error}`);
      return 'timeout';
    }
  };
}
