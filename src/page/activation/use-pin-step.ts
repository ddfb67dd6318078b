/*
 * Holds the state of the PIN step and talks to the card. Preparation runs on entry and decides
 * whether a PIN is to be set or verified; submitting checks the fields locally, sends the PIN, and
 * either finishes or turns the refusal into a new mode, a field error or a general failure. The
 * fields are emptied after each answer, so another try starts with typing.
 */
import { FACTORY_PIN } from '@corvel/card-defaults';
import { useState } from 'react';
import type { PinEntryResult } from '#shared/activation';
import { useEntry } from '../lib/use-entry';
import { type FieldErrors, useFieldErrors } from '../lib/use-field-errors';
import { useWhileShown } from '../onboard';
import { pinError } from '../settings/card/pin-rules';
import { type ActivationDeps, preparePinOnce, setPinOnce, verifyPinOnce } from './activation-requests';

/**
 * Shared by the inputs, the field errors and the focus call below, which all have to mean the same
 * elements.
 */
export const PIN_INPUT_IDS = {
  pin: 'activation-pin-input',
  confirm: 'activation-pin-confirm-input',
} as const;

export type PinField = keyof typeof PIN_INPUT_IDS;
export type PinStepMode = 'preparing' | 'set' | 'verify' | 'locked' | 'set-unknown' | 'prepare-unknown';

export interface PinStepDeps {
  intentDeps: ActivationDeps;
  onDone: () => void;
  onCardChanged: () => void;
}

const FIELDS = ['pin', 'confirm'] as const;
const EMPTY = { pin: '', confirm: '' };

/**
 * An empty confirmation is reported as missing and not as a mismatch, though it differs from the
 * PIN as well. The factory PIN is tested before the general rules, so its own message wins.
 */
function newPinErrors({ pin, confirm }: Record<PinField, string>): FieldErrors<PinField> {
  const differs = confirm === pin ? undefined : 'activation.pin.error.mismatch';
  return {
    pin:
      pin === FACTORY_PIN
        ? 'activation.pin.error.factory'
        : pinError(pin, 'activation.pin.error.set-required'),
    confirm: confirm === '' ? 'activation.pin.error.confirm-required' : differs,
  };
}

/** Sets a new card's PIN, or verifies the one it has. What is typed stays here only until the card has answered. */
export function usePinStep({ intentDeps, onDone, onCardChanged }: PinStepDeps) {
  const [mode, setMode] = useState<PinStepMode>('preparing');
  const [values, setValues] = useState(EMPTY);
  const [failed, setFailed] = useState(false);
  const [remaining, setRemaining] = useState<number>();
  const [attemptUsed, setAttemptUsed] = useState(false);
  const [busy, setBusy] = useState(false);
  const fields = useFieldErrors(PIN_INPUT_IDS);
  const whileShown = useWhileShown();

  // Runs on entry and again from the pages of unknown outcome. The card's answer replaces the
  // mode, so nothing is assumed from before.
  async function prepare() {
    setMode('preparing');
    setFailed(false);
    const answer = await whileShown(preparePinOnce(intentDeps));
    if (answer.ok) {
      setAttemptUsed(answer.mode === 'verify' && answer.attemptUsed === true);
      setMode(answer.mode);
    } else if (answer.reason === 'card-changed') onCardChanged();
    else setMode(answer.reason === 'locked' ? 'locked' : 'prepare-unknown');
  }
  useEntry(prepare);

  async function submit() {
    // The form can be submitted again by key while the card is at work; this stops a second PIN
    // from being sent.
    if (busy) return;
    setFailed(false);
    setRemaining(undefined);
    const setting = mode === 'set';
    // When verifying there is no confirmation field, hence no error for it.
    const errors = setting
      ? newPinErrors(values)
      : { pin: pinError(values.pin, 'activation.pin.error.required') };
    // With an error shown nothing reaches the card, so a slip in typing costs no attempt.
    if (fields.show(errors, FIELDS)) return;
    setBusy(true);
    const answer = await whileShown((setting ? setPinOnce : verifyPinOnce)(intentDeps, { pin: values.pin }));
    setBusy(false);
    setValues(EMPTY);
    if (answer.ok) onDone();
    else refuse(answer);
  }

  function refuse(answer: Exclude<PinEntryResult, { ok: true }>) {
    switch (answer.reason) {
      case 'card-changed':
        return onCardChanged();
      // The card already has a PIN of its own, so the step goes over to verifying it.
      case 'not-factory':
        return setMode('verify');
      case 'locked':
        return setMode('locked');
      case 'wrong':
        setRemaining(answer.remainingAttempts);
        return fields.show({ pin: 'activation.pin.wrong' }, FIELDS);
      case 'invalid':
        return fields.show({ pin: 'activation.pin.error.format' }, FIELDS);
      default:
        // While setting, an unknown outcome gets its own page, because the new PIN may be on the
        // card. While verifying it counts as a general failure, and the focus returns to the PIN.
        if (answer.reason === 'unknown' && mode === 'set') return setMode('set-unknown');
        document.getElementById(PIN_INPUT_IDS.pin)?.focus();
        return setFailed(true);
    }
  }

  // Clears the error of the edited field alone; the other keeps its message until it is edited or
  // submitted again.
  function edit(field: PinField, text: string) {
    setValues((current) => ({ ...current, [field]: text }));
    fields.clear(field);
  }

  return { mode, values, errors: fields.errors, failed, remaining, attemptUsed, busy, prepare, submit, edit };
}

/**
 * Derived from the hook, so the view's type follows whatever the hook returns.
 */
export type PinStepControl = ReturnType<typeof usePinStep>;
