import { FACTORY_PIN } from '@corvel/card-defaults';
import type { TextKey } from '@corvel/i18n';
import { CARD_PIN_RE } from '#shared/card-pin';
import type { FieldErrors } from '../../lib/use-field-errors';

/** What keeps a text from being sent to the card, where a wrong PIN costs a try. */
export function pinError(pin: string, whenEmpty: TextKey = 'pin.verify.error.required'): TextKey | undefined {
  if (pin === '') return whenEmpty;
  return CARD_PIN_RE.test(pin) ? undefined : 'activation.pin.error.format';
}

function newPinError(pin: string): TextKey | undefined {
  return pin === FACTORY_PIN
    ? 'activation.pin.error.factory'
    : pinError(pin, 'settings.pin.error.new-required');
}

function confirmError(next: string, confirm: string): TextKey | undefined {
  if (confirm === '') return 'settings.pin.error.confirm-required';
  return confirm === next ? undefined : 'activation.pin.error.mismatch';
}

export type PinChangeField = 'current' | 'next' | 'confirm';

/** A repetition is compared only with a new PIN that could be taken. */
export function validatePinChange({
  current,
  next,
  confirm,
}: Record<PinChangeField, string>): FieldErrors<PinChangeField> {
  const nextError = newPinError(next) ?? (next === current ? 'settings.pin.error.same' : undefined);
  return {
    current: pinError(current, 'settings.pin.error.current-required'),
    next: nextError,
    confirm: nextError && confirm !== '' ? undefined : confirmError(next, confirm),
  };
}

/** At most one error. */
export function validateForcedPin(next: string, confirm: string): FieldErrors<'next' | 'confirm'> {
  const nextError = newPinError(next);
  return nextError ? { next: nextError } : { confirm: confirmError(next, confirm) };
}
