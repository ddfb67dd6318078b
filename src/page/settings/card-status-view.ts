/*
 * Turns a drive status into what the settings pages say about the card: title, description, tone,
 * a possible recheck and the state of its PIN. The hook feeds the current status into a pure
 * function, which can also be called with a status read elsewhere. Many drive states fall together
 * here, because they differ for the drive but not for the card.
 */
import type { TextKey } from '@corvel/i18n';
import type { SpaceStatus } from '#shared/space';
import {
  SPACE_STATE_PRESENTATION,
  SPACE_STATE_TEXTS,
  type StatusTone,
  spaceStatusToView,
} from '../kit/status-card';
import { isNewPinDue, useCardStatus } from '../space/use-card-status';

export type CardRecheck = 'recheck-connection' | 'recheck-status';

export interface CardStatusView {
  title: TextKey;
  desc: TextKey | null;
  tone: StatusTone;
  busy: boolean;
  recheck: CardRecheck | null;
  /** "reset": the card has the factory PIN, and waits for a new one. */
  pin: 'unavailable' | 'required' | 'reset' | 'verified' | 'locked' | 'unknown';
  verified: boolean;
}

/**
 * Spread first in each result, so a case names only what differs. `verified` is false unless a
 * case sets it.
 */
const PLAIN = { desc: null, busy: false, recheck: null, verified: false } as const;
const NEW_PIN_DUE = {
  title: 'settings.rpin.forced.title',
  desc: 'settings.rpin.forced.body',
  tone: 'warning',
  pin: 'reset',
} as const;

export function useCardStatusView(): CardStatusView {
  return cardStatusView(useCardStatus());
}

/** Of the card's own status, which isn't always its drive's. */
export function cardStatusView(status: SpaceStatus): CardStatusView {
  const { state } = spaceStatusToView(status);
  const { title, desc } = SPACE_STATE_TEXTS[state];
  switch (state) {
    case 'not-open':
    case 'opening':
    case 'open':
    case 'open-failed':
    case 'open-failed-disk-full':
    case 'open-unknown':
    case 'closing':
    case 'close-failed-disk-full':
    case 'old-file':
      // Even a drive that failed to open or close belongs to a card whose PIN was accepted:
      // 'open-failed' gives a success tone and `verified: true`.
      return { ...PLAIN, title: 'settings.hw.ready', tone: 'success', pin: 'verified', verified: true };
    case 'checking':
      return { ...PLAIN, title: 'settings.hw.checking', tone: 'primary', busy: true, pin: 'unavailable' };
    case 'no-card':
      return {
        ...PLAIN,
        title: 'settings.hw.no-card',
        tone: 'neutral',
        recheck: 'recheck-connection',
        pin: 'unavailable',
      };
    case 'pin-required':
    case 'pin-required-after-sleep':
      // Has to come before the plain PIN case, since a card waiting for a new PIN reports the same
      // two states.
      if (isNewPinDue(status)) return { ...PLAIN, ...NEW_PIN_DUE };
      return { ...PLAIN, title: 'settings.hw.pin-required', desc, tone: 'warning', pin: 'required' };
    case 'pin-locked':
      return { ...PLAIN, title: 'settings.hw.pin-locked', desc, tone: 'error', pin: 'locked' };
    case 'unknown':
    case 'loss-unverifiable':
      return {
        ...PLAIN,
        title: 'settings.hw.unknown',
        tone: 'warning',
        recheck: 'recheck-status',
        pin: 'unknown',
      };
    default: {
      // The remaining states keep the shared texts and presentation. The action 'open' concerns
      // the drive and isn't a recheck, so it becomes null; any other action is passed on.
      const { tone, busy, action } = SPACE_STATE_PRESENTATION[state];
      return {
        ...PLAIN,
        title,
        desc,
        tone,
        busy,
        recheck: action === 'open' ? null : action,
        pin: 'unknown',
      };
    }
  }
}
