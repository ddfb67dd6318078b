/*
 * Decides whether the user has to choose a PIN or enter the existing one, and then does it on the
 * card. `prepare` gives the mode, and `set` or `verify` follows; a PIN that the card has accepted
 * is held by the run for `activate`. `knownNonFactory` links the steps, sparing a card the factory
 * PIN once it is known to have another. A PIN left due by a reset goes its own way, through
 * `completeResetPin`.
 */
import type { PinEntryResult, PreparePinResult } from '#shared/activation';
import { CARD_PIN_RE } from '#shared/card-pin';
import type { CardSettings } from './activation-host';
import type { CardSteps, FactoryPinSetOutcome } from './card-steps';
import { fewTriesLeft, isAcceptableNewPin } from './pin-rules';
import type { SetupRun } from './setup-run';

export type PinSteps = Pick<CardSteps, 'isInserted' | 'probeFactoryPin' | 'setPinFromFactory' | 'verifyPin'>;

/** Also a card in use may have the factory PIN: since a reset. */
export interface ResetPins extends Pick<CardSettings, 'completeResetPin'> {
  newPinDue(cardSn: string): boolean;
}

const INVALID = { ok: false, reason: 'invalid' } as const;
const CARD_CHANGED = { ok: false, reason: 'card-changed' } as const;

/** The PIN step of setup: finds out whether the card needs a PIN or has one, and gives the run the right one. */
export class SetupPin {
  /** Cards that are not asked for the factory PIN again, since asking costs them a try. Outlives every run. */
  private readonly knownNonFactory = new Set<string>();

  constructor(
    private readonly card: PinSteps,
    private readonly resets: ResetPins,
  ) {}

  async prepare(run: SetupRun | null): Promise<PreparePinResult> {
    if (run === null) return CARD_CHANGED;
    // Has to come first: after a reset even a card in use needs a new PIN, and the next line would
    // ask for an old one.
    if (this.resets.newPinDue(run.cardSn)) return { ok: true, mode: 'set' };
    if (run.partial || this.knownNonFactory.has(run.cardSn)) return { ok: true, mode: 'verify' };
    const probe = await this.card.probeFactoryPin(run.cardSn);
    if (probe === 'factory') return { ok: true, mode: 'set' };
    // `error` says nothing about the PIN, so the card isn't noted and a later call may probe
    // again. Other outcomes are passed on by name.
    if (probe !== 'not-factory') return { ok: false, reason: probe === 'error' ? 'unknown' : probe };
    this.knownNonFactory.add(run.cardSn);
    return { ok: true, mode: 'verify', attemptUsed: true };
  }

  async set(run: SetupRun | null, pin: string): Promise<PinEntryResult> {
    if (!isAcceptableNewPin(pin)) return INVALID;
    if (run === null) return CARD_CHANGED;
    const isDue = this.resets.newPinDue(run.cardSn);
    if (!isDue && this.knownNonFactory.has(run.cardSn)) {
      // The card isn't offered the factory PIN again. Its presence is still checked, so that a
      // swapped card isn't told as one with a PIN of its own.
      return (await this.card.isInserted(run.cardSn)) ? { ok: false, reason: 'not-factory' } : CARD_CHANGED;
    }
    const outcome = await (isDue
      ? this.setAfterReset(run.cardSn, pin)
      : this.card.setPinFromFactory(run.cardSn, pin));
    // Success counts as well: the card now has the new PIN, and the factory PIN would be a wrong
    // try.
    if (outcome === 'ok' || outcome === 'not-factory') this.knownNonFactory.add(run.cardSn);
    if (outcome !== 'ok') return { ok: false, reason: outcome === 'error' ? 'failed' : outcome };
    run.holdPin(pin);
    return { ok: true };
  }

  private async setAfterReset(cardSn: string, pin: string): Promise<FactoryPinSetOutcome> {
    if (!(await this.card.isInserted(cardSn))) return 'card-changed';
    const result = await this.resets.completeResetPin(pin);
    if (result.ok) return 'ok';
    // Asked again after the failure: if no PIN is due any more, the card got one some other way,
    // and the user has to enter that.
    if (!this.resets.newPinDue(cardSn)) return 'not-factory';
    // Reasons that setup has no word for, such as `unreachable`, become `error`, which `set`
    // reports as `failed`.
    return result.reason === 'locked' || result.reason === 'unknown' ? result.reason : 'error';
  }

  async verify(run: SetupRun | null, pin: string): Promise<PinEntryResult> {
    // A malformed entry is stopped here, before it can cost the card a try.
    if (!CARD_PIN_RE.test(pin)) return INVALID;
    if (run === null) return CARD_CHANGED;
    const check = await this.card.verifyPin(run.cardSn, pin);
    switch (check.kind) {
      case 'ok':
        run.holdPin(pin);
        return { ok: true };
      case 'wrong': {
        const left = check.leftRetryCnt;
        // With 3 tries left the number is told, with 4 it is not.
        return { ok: false, reason: 'wrong', ...(fewTriesLeft(left) && { remainingAttempts: left }) };
      }
      default:
        return { ok: false, reason: check.kind === 'error' ? 'failed' : check.kind };
    }
  }
}
