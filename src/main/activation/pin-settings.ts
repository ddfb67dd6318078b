/*
 * Lets the user change a known PIN, or replace a forgotten one in three calls that build on each
 * other. `resetPinSms` asks for a code and keeps its challenge, `resetPin` spends that challenge
 * together with the password, and `completeResetPin` gives the card its new PIN. The first two
 * share `resetChallenge`, while the last finds its card through `pinResets` instead. A change and
 * the last two calls of a reset wait for each other in one serial chain. What the reset calls
 * throw comes back as a refusal with a reason.
 */
import type { CardPinResetClient } from '@corvel/client-workflows';
import { CARD_PIN_RE } from '#shared/card-pin';
import type { PinChangeResult, PinResetResult, PinResetSmsResult } from '#shared/settings';
import { serialChain } from '../order/serial-chain';
import type { CardSettings } from './activation-host';
import type { PersistentPinResetStore } from './card-record-stores';
import type { CardSteps } from './card-steps';
import { fewTriesLeft, isAcceptableNewPin } from './pin-rules';
import { resetFailure } from './settings-failures';

export interface PinSettingsDeps {
  card: CardSteps;
  reset: Pick<CardPinResetClient, 'requestResetSmsCode' | 'resetPin' | 'completeForcedModify'>;
  /** `reset` keeps its journals there. */
  pinResets: Pick<PersistentPinResetStore, 'cardIdOf'>;
  /** The inserted card, if it is the account's. */
  presentCard(): Promise<{ cardSn: string; cardId: string } | null>;
  passwordProof(password: string): Promise<string>;
}

const NOT_READY = { ok: false, reason: 'not-ready' } as const;

/** Changing a PIN that the user knows, and resetting one that is forgotten: SMS code and password, then a new PIN. */
export function pinSettings({
  card,
  reset,
  pinResets,
  presentCard,
  passwordProof,
}: PinSettingsDeps): Pick<CardSettings, 'changePin' | 'resetPinSms' | 'resetPin' | 'completeResetPin'> {
  // Held in memory only. It names the card that the code was asked for, so that the code can't be
  // spent on another one.
  let resetChallenge: { cardId: string; smsChallengeId: string } | null = null;
  /** Beside the first, a second press would offer the card a PIN that it no longer has. */
  const inTurn = serialChain();

  async function change(currentPin: string, newPin: string): Promise<PinChangeResult> {
    const changed = await card.pins.changePin(currentPin, newPin);
    switch (changed.kind) {
      case 'ok':
        await card.leave();
        return { ok: true };
      case 'old-pin-incorrect': {
        // A wrong PIN with no tries left is told as a locked card. Otherwise the count is added
        // only if `fewTriesLeft` says so, since spreading `false` adds no field.
        const remaining = changed.leftRetryCnt;
        if (remaining <= 0) return { ok: false, reason: 'locked' };
        return { ok: false, reason: 'wrong-pin', ...(fewTriesLeft(remaining) && { remaining }) };
      }
      case 'locked':
        return { ok: false, reason: 'locked' };
      case 'not-login':
        return NOT_READY;
      case 'io-unknown':
        return { ok: false, reason: 'unknown' };
    }
  }

  async function sendSms(): Promise<PinResetSmsResult> {
    const cardId = (await presentCard())?.cardId;
    if (cardId === undefined) return { ok: false, reason: 'not-bound' };
    const { smsChallengeId, cooldownSec } = await reset.requestResetSmsCode(cardId);
    // Set only once the service has answered, so a failed request leaves an earlier challenge
    // usable.
    resetChallenge = { cardId, smsChallengeId };
    return { ok: true, cooldownSec };
  }

  async function resetToFactory(smsCode: string, password: string): Promise<PinResetResult> {
    if (resetChallenge === null) return { ok: false, reason: 'sms-required' };
    const { cardId, smsChallengeId } = resetChallenge;
    const present = await presentCard();
    // A missing or different card refuses the step but keeps the challenge: with the first card
    // back, the same code can be entered.
    if (present?.cardId !== cardId) return NOT_READY;
    const proof = await passwordProof(password);
    // Cards can be changed while the service is asked.
    if (!(await card.isInserted(present.cardSn))) return NOT_READY;
    await reset.resetPin(cardId, smsChallengeId, smsCode, proof, present.cardSn);
    // Not reached when the service refuses, so after a mistyped code the user can try again
    // without a new SMS challenge.
    resetChallenge = null;
    return { ok: true };
  }

  async function setNewPin(newPin: string): Promise<PinResetResult> {
    if (!isAcceptableNewPin(newPin)) return { ok: false, reason: 'pin-invalid' };
    const cardSn = await card.presentSerial();
    const cardId = pinResets.cardIdOf(cardSn);
    // Without a card, or without a reset recorded for it, the step ends here, before the logout.
    if (cardSn === null || cardId === null) return NOT_READY;
    await card.logout();
    await reset.completeForcedModify(cardId, newPin);
    return { ok: true };
  }

  return {
    async changePin(cardSn, currentPin, newPin) {
      // Checked before the card is asked, so that a malformed entry, or a new PIN equal to the
      // current one, never reaches it.
      if (!CARD_PIN_RE.test(currentPin) || !isAcceptableNewPin(newPin) || newPin === currentPin) {
        return { ok: false, reason: 'failed' };
      }
      const result = await inTurn(() => card.onCard(cardSn, () => change(currentPin, newPin)));
      if (result === 'card-changed') return NOT_READY;
      return result === 'error' ? { ok: false, reason: 'unknown' } : result;
    },
    // Takes no turn and no gate, unlike the two calls below, so it doesn't wait for a card step
    // that is still running.
    resetPinSms: () => sendSms().catch(resetFailure),
    resetPin: (smsCode, password) =>
      inTurn(() => card.gate.run(() => resetToFactory(smsCode, password))).catch(resetFailure),
    completeResetPin: (newPin) => inTurn(() => card.gate.run(() => setNewPin(newPin))).catch(resetFailure),
  };
}
