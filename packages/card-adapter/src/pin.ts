/*
 * Changes the card's PIN and carries out the challenge operations: unlocking, resetting the PIN
 * and factory reset. A PIN change needs a login; a challenge operation needs exactly one inserted
 * card and a handle from `beginChallenge`, with the answer to it given as `ra` and `sab`. The core
 * keeps the record of each handle and ties it to one card host and one insertion.
 */
import { checkBytes, checkPin } from './checks';
import { type AdapterCore, CHALLENGE_CAP, type ChallengeHandle, type ChallengeKind } from './core';
import { mapQcrdFailure } from './errors';

export function createPin(core: AdapterCore) {
  return {
    /** A wrong old PIN uses up a try; the tries left stand in the failure's details. */
    async changePin(oldPin: string, newPin: string): Promise<{ ok: true }> {
      checkPin(oldPin);
      checkPin(newPin);
      await core.runSensitiveGate('changePin');
      await core.ensureLoginFence();
      // `rawCall` would throw without the tries left, so this takes the plain result and builds
      // the failure itself.
      const result = await core.callForResult({ fn: 'QCRDSetPinCode', oldPin, newPin }, 'cardMutating');
      if (!result.ok) {
        const { qcrdCode, nativeMessage, out } = result;
        // A count of 0 stays in the details while a missing one is left out, so the two can be
        // told apart.
        throw mapQcrdFailure(qcrdCode, nativeMessage, 'cardMutating', out?.leftRetryCnt);
      }
      return { ok: true };
    },
  };
}

/** Operations that the service allows by signing a challenge of the card. A challenge is spent by one use. */
export function createUnlock(core: AdapterCore) {
  const PURPOSE = 'for challenge operation';
  const spend = async (handle: ChallengeHandle, kind: ChallengeKind) => {
    // Looks at the card afresh: after a swap the identity has a new number, and the handle is
    // refused.
    const identity = await core.ensurePresenceFence(PURPOSE);
    // The handle is marked as used before the driver is called, so a call that then fails has
    // still cost the challenge, and a new one must be begun.
    core.consumeChallenge(handle, kind, identity);
    return handle.rb;
  };
  // Called first in each operation, so an answer of the wrong size doesn't cost the challenge.
  const checkAnswer = (ra: Uint8Array, sab: Uint8Array) => {
    checkBytes('ra', ra, 16);
    checkBytes('sab', sab, 64);
  };
  return {
    /** With a serial, only that card gives one. */
    async beginChallenge(kind: ChallengeKind, cardSn?: string): Promise<ChallengeHandle> {
      const identity = await core.ensurePresenceFence(PURPOSE, cardSn);
      const { clgCode } = await core.rawCall({ fn: 'QCRDGetChallengeCode' }, 'read');
      const { sn, presenceEpoch } = identity;
      const handle: ChallengeHandle = { [CHALLENGE_CAP]: true, kind, rb: clgCode, sn, presenceEpoch };
      core.registerChallenge(handle, identity);
      return handle;
    },

    async unlockCard(handle: ChallengeHandle, ra: Uint8Array, sab: Uint8Array): Promise<void> {
      checkAnswer(ra, sab);
      // Asked before the handle is spent: a refusal leaves the challenge good for another try.
      await core.runSensitiveGate('unlockCard');
      const rb = await spend(handle, 'unlock');
      await core.rawCall({ fn: 'QCRDUnlockCard', rb, ra, sab }, 'cardMutating');
    },

    async resetPin(handle: ChallengeHandle, ra: Uint8Array, newPin: string, sab: Uint8Array): Promise<void> {
      checkAnswer(ra, sab);
      // Made before the handle is spent, so a PIN of the wrong length fails with the challenge
      // still unused.
      const pin17 = toPin17(newPin);
      await core.runSensitiveGate('resetPin');
      const rb = await spend(handle, 'resetPin');
      await core.rawCall({ fn: 'QCRDResetPin', rb, ra, pin17, sab }, 'cardMutating');
    },

    async factoryResetCard(handle: ChallengeHandle, ra: Uint8Array, sab: Uint8Array): Promise<void> {
      checkAnswer(ra, sab);
      await core.runSensitiveGate('factoryResetCard');
      // A handle begun for another kind is refused before it is marked, so it stays good for its
      // own operation.
      const rb = await spend(handle, 'factoryReset');
      await core.rawCall({ fn: 'QCRDZeroSetCard', rb, ra, sab }, 'cardMutating');
    },
  };
}

/** The PIN's bytes, then zero bytes up to 17. */
function toPin17(pin: string): Uint8Array {
  checkPin(pin);
  // `checkPin` allows at most 16 bytes, so at least one zero byte always ends the field; a PIN of
  // 8 bytes is followed by nine.
  const bytes = new Uint8Array(17);
  bytes.set(new TextEncoder().encode(pin));
  return bytes;
}
