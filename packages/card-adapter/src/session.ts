import { checkPin } from './checks';
import type { AdapterCore, PresenceIdentity } from './core';
import { mapQcrdFailure } from './errors';

/** The driver's notification comes at the latest when the wait is over; the answer may take a little longer. */
const WAIT_MARGIN_MS = 5000;

/** Two failure statuses of a PIN check that say that the card is logged in. */
const HAS_LOGIN = 14;
const HAS_LOGIN_BUT_NOT_BIND = 15;

export type CardSession = ReturnType<typeof createSession>;

/** Which card is there, in what state, and whether its PIN was verified. */
export function createSession(core: AdapterCore) {
  /** The card that was given a PIN without a clear answer: it may be logged in, and nothing here would know. */
  let undecidedFor: PresenceIdentity | null = null;

  return {
    async getCardCount(): Promise<number> {
      return (await core.rawCall({ fn: 'QCRDGetCardCnt' }, 'read')).cnt;
    },

    /** Quicker than a count, but some driver versions lack it. */
    async checkCardPresent(): Promise<boolean> {
      return (await core.rawCall({ fn: 'QCRDCheckCardPresent' }, 'read')).present;
    },

    queryCardInfo: () => core.queryCardInfo(),

    /** Null unless exactly one card is inserted. */
    getPresenceIdentity: () => core.refreshPresence(),

    /** The login known here, without a call to the card. */
    getActiveSession: async () => core.getActiveSessionSnapshot(),

    /**
     * A wrong PIN uses up a try and fails; the tries left stand in the failure's details. With a serial, no card but
     * that one is given the PIN: which card is there is read last, since cards can be changed while one hangs.
     */
    async verifyPin(pin: string, cardSn?: string): Promise<{ ok: true; boundToCurrentPc: boolean }> {
      checkPin(pin);
      await core.runSensitiveGate('verifyPin');
      const identity = await core.ensurePresenceFence('to verify pin', cardSn);
      undecidedFor = identity;
      const result = await core.callForResult({ fn: 'QCRDVerifyPinCode', pin }, 'cardMutating');
      if (!result.ok && result.qcrdCode !== HAS_LOGIN && result.qcrdCode !== HAS_LOGIN_BUT_NOT_BIND) {
        const { qcrdCode, nativeMessage, out } = result;
        const failure = mapQcrdFailure(qcrdCode, nativeMessage, 'cardMutating', out?.leftRetryCnt);
        if (!failure.details?.stateUnknown) undecidedFor = null;
        throw failure;
      }
      undecidedFor = null;
      core.establishLoginSession(identity);
      return { ok: true, boundToCurrentPc: result.ok || result.qcrdCode === HAS_LOGIN };
    },

    /** Ends the PIN login; a failure leaves it as it was. */
    async logout(): Promise<void> {
      await core.rawCall({ fn: 'QCRDCardLoginOut' }, 'cardMutating');
      undecidedFor = null;
      core.clearLoginSession();
    },

    /** A yes also settles a PIN check whose answer was lost: its login counts from then on. */
    async queryDecryptSessionState(): Promise<boolean> {
      const asked = undecidedFor;
      const { hasActiveDecryptSession } = await core.rawCall({ fn: 'QCRDQuerySessionState' }, 'read');
      if (hasActiveDecryptSession && asked !== null && asked === undecidedFor)
        core.establishLoginSession(asked);
      return hasActiveDecryptSession;
    },

    /** Waits for a card to come or go. With 0 it only registers for the driver's notification. */
    async waitCardChange(timeoutMs: number): Promise<{ changed: boolean; supported: boolean }> {
      const limit = timeoutMs + WAIT_MARGIN_MS;
      const result = await core.callForResult({ fn: 'QCRDWaitCardChange', timeoutMs }, 'read', limit);
      return result.ok ? result.value : { changed: false, supported: false };
    },

    getVersionInfo: () => core.rawCall({ fn: 'QCRDGetVersion' }, 'read'),
  };
}
