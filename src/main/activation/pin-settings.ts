import type { CardPinResetClient } from '@corvel/client-workflows';
import { CARD_PIN_RE } from '#shared/card-pin';
import type { PinChangeResult, PinResetResult, PinResetSmsResult } from '#shared/settings';
import { serialChain } from '../order/serial-chain';
import type { CardSettings } from './activation-host';
import type { PersistentPinResetStore } from './card-record-stores';
import type { CardSteps } from './card-steps';
import { errorCodeOf } from './error-code';
import { fewTriesLeft, isAcceptableNewPin } from './pin-rules';
import { resetFailure } from './settings-failures';

export interface PinSettingsDeps {
  card: CardSteps;
  reset: Pick<CardPinResetClient, 'requestResetSmsCode' | 'resetPin' | 'completeForcedModify'>;
  pinResets: Pick<PersistentPinResetStore, 'put' | 'clear' | 'holds'>;
  /** The service's id of a card. */
  cardIdOf(cardSn: string): Promise<string | null>;
  passwordProof(password: string): Promise<string>;
}

const NOT_READY = { ok: false, reason: 'not-ready' } as const;

/** Changing a PIN that the user knows, and resetting one that is forgotten: SMS code and password, then a new PIN. */
export function pinSettings({ card, reset, pinResets, cardIdOf, passwordProof }: PinSettingsDeps): Pick<
  CardSettings,
  'changePin' | 'resetPinSms' | 'resetPin' | 'completeResetPin'
> & {
  /** It has the factory PIN since a reset. */
  awaitsNewPin(cardSn: string): boolean;
} {
  let resetChallenge: { cardId: string; smsChallengeId: string } | null = null;
  /** The card whose new PIN was begun and isn't known to be done. */
  let forcedPending: string | null = null;
  /** Beside the first, a second press would offer the card a PIN that it no longer has. */
  const inTurn = serialChain();

  const awaitsNewPin = (cardSn: string) => cardSn === forcedPending || pinResets.holds(cardSn);

  /** The inserted card, if it is the account's. */
  async function presentCard(): Promise<{ cardSn: string; cardId: string } | null> {
    const cardSn = await card.presentSerial();
    if (cardSn === null) return null;
    const cardId = await cardIdOf(cardSn);
    return cardId === null ? null : { cardSn, cardId };
  }

  async function change(currentPin: string, newPin: string): Promise<PinChangeResult> {
    const changed = await card.pins.changePin(currentPin, newPin);
    switch (changed.kind) {
      case 'ok':
        await card.leave();
        return { ok: true };
      case 'old-pin-incorrect': {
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
    resetChallenge = { cardId, smsChallengeId };
    return { ok: true, cooldownSec };
  }

  async function resetToFactory(smsCode: string, password: string): Promise<PinResetResult> {
    if (resetChallenge === null) return { ok: false, reason: 'sms-required' };
    const { cardId, smsChallengeId } = resetChallenge;
    const present = await presentCard();
    if (present?.cardId !== cardId) return NOT_READY;
    const proof = await passwordProof(password);
    // The service signs whichever card's challenge it is sent, and cards can be changed while it is asked.
    if (!(await card.isInserted(present.cardSn))) return NOT_READY;
    await reset.resetPin(cardId, smsChallengeId, smsCode, proof);
    resetChallenge = null;
    pinResets.put(present);
    return { ok: true };
  }

  async function setNewPin(newPin: string): Promise<PinResetResult> {
    if (!isAcceptableNewPin(newPin)) return { ok: false, reason: 'pin-invalid' };
    const present = await presentCard();
    if (present === null || !awaitsNewPin(present.cardSn) || !(await card.isInserted(present.cardSn)))
      return NOT_READY;
    const { cardSn, cardId } = present;
    await card.logout();
    forcedPending = cardSn;
    // The card may have the new PIN from now on, and after a restart its owner must be able to enter it.
    pinResets.clear(cardId);
    try {
      await reset.completeForcedModify(cardId, newPin, card.pinsOf(cardSn));
    } catch (error) {
      // It has been given a PIN elsewhere.
      if (errorCodeOf(error) === 'F45_RESET_CHALLENGE_FAILED') forcedPending = null;
      throw error;
    }
    forcedPending = null;
    return { ok: true };
  }

  return {
    awaitsNewPin,
    async changePin(cardSn, currentPin, newPin) {
      if (!CARD_PIN_RE.test(currentPin) || !isAcceptableNewPin(newPin) || newPin === currentPin) {
        return { ok: false, reason: 'failed' };
      }
      const result = await inTurn(() => card.onCard(cardSn, () => change(currentPin, newPin)));
      if (result === 'card-changed') return NOT_READY;
      return result === 'error' ? { ok: false, reason: 'unknown' } : result;
    },
    resetPinSms: () => sendSms().catch(resetFailure),
    resetPin: (smsCode, password) =>
      inTurn(() => card.gate.run(() => resetToFactory(smsCode, password))).catch(resetFailure),
    completeResetPin: (newPin) => inTurn(() => card.gate.run(() => setNewPin(newPin))).catch(resetFailure),
  };
}
