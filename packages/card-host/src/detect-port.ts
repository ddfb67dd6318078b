import { CardAdapterError, type CardInfo, type CardSession } from '@corvel/card-adapter';
import type { CardDetectPort } from '@corvel/client-workflows/presence/card-presence-service';
import { type PresenceDebug, serialHint, statusHint, traced } from './presence-debug';

/** What presence uses of the card adapter; null while there is no card host. */
export type SessionAccessor = () => Pick<
  CardSession,
  'getCardCount' | 'checkCardPresent' | 'queryCardInfo' | 'queryDecryptSessionState' | 'waitCardChange'
> | null;

export const PRESENCE_QUERY_TIMEOUT_MS = 4000;

/** The card took longer than presence waits. This says nothing against the card. */
export class PresenceQueryTimeoutError extends Error {
  override readonly name = 'PresenceQueryTimeoutError';
  readonly code = 'ADAPTER_TIMEOUT';

  constructor(timeoutMs: number) {
    super(
      `QCRDQueryCardInfo gave no answer within ${timeoutMs}ms: driver channel or card firmware not ready, the next tick asks again`,
    );
  }
}

interface DetectPortOptions {
  queryTimeoutMs?: number;
  /** Told with each card query whether a decrypt session is live; undefined when the driver doesn't say. */
  onDecryptSession: (active: boolean | undefined) => void;
  debug?: PresenceDebug;
}

/** Without a card host there is no card. */
export function sessionAsDetectPort(getSession: SessionAccessor, options: DetectPortOptions): CardDetectPort {
  const { queryTimeoutMs = PRESENCE_QUERY_TIMEOUT_MS, onDecryptSession, debug } = options;
  let lightCheckMissing = false;

  const getCardCount = async () => {
    const session = getSession();
    return session === null ? 0 : traced(debug, 'card count', () => session.getCardCount());
  };
  return {
    getCardCount,

    async checkCardPresent() {
      const session = getSession();
      if (session === null) return false;
      if (lightCheckMissing) return (await getCardCount()) > 0;
      try {
        return await traced(debug, 'light check', () => session.checkCardPresent());
      } catch (error) {
        if (!isMissingFunction(error)) throw error;
        lightCheckMissing = true;
        console.warn('[card-presence] driver without QCRDCheckCardPresent: cards are counted instead');
        return (await getCardCount()) > 0;
      }
    },

    async queryCardInfo() {
      const session = getSession();
      if (session === null) throw new Error('native host session unavailable');
      const show = ({ sn, rawCardStatusByte }: CardInfo) =>
        `${serialHint(sn)} ${statusHint(rawCardStatusByte)}`;
      const query = () => withLimit(session.queryCardInfo(), queryTimeoutMs);
      const info = await traced(debug, 'card query', query, show);
      onDecryptSession(await session.queryDecryptSessionState().catch(() => undefined));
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

/** The query itself goes on; its late answer is dropped. */
function withLimit<T>(query: Promise<T>, timeoutMs: number): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new PresenceQueryTimeoutError(timeoutMs)), timeoutMs);
    query.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

/** "no-answer": without a card host, or when the call to it failed. */
export type WaitChangeOutcome = 'signaled' | 'timeout' | 'no-answer' | 'unsupported';
export type WaitChange = (timeoutMs: number) => Promise<WaitChangeOutcome>;

/** Waits for the driver's word that a card came or went. */
export function sessionAsWaitChange(getSession: SessionAccessor, debug?: PresenceDebug): WaitChange {
  return async (timeoutMs) => {
    const session = getSession();
    if (session === null) return 'no-answer';
    try {
      const { changed, supported } = await session.waitCardChange(timeoutMs);
      if (!supported) return 'unsupported';
      return changed ? 'signaled' : 'timeout';
    } catch (error) {
      debug?.(`wait for a card change failed: ${error}`);
      return 'no-answer';
    }
  };
}
