import { FACTORY_PIN } from '@corvel/card-defaults';
import { CARD_PIN_RE } from '#shared/card-pin';

export const SHOW_REMAINING_AT_OR_BELOW = 3;

/** Whether the user is told how many tries are left. */
export function fewTriesLeft(left: number | undefined): left is number {
  return left !== undefined && left >= 1 && left <= SHOW_REMAINING_AT_OR_BELOW;
}

/** Everybody knows the factory PIN. */
export function isAcceptableNewPin(pin: string): boolean {
  return CARD_PIN_RE.test(pin) && pin !== FACTORY_PIN;
}
