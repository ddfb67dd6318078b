/*
 * Canned answers for the requests of the setup, consistent enough to run it from detection to a
 * finished space. Activation reports no local data, so the adoption question is skipped; the
 * precheck proposes the workspace below, building echoes what it is given, and recovery is ready
 * at the first look.
 */
import { type CardPresenceView, INITIAL_CARD_PRESENCE_VIEW } from '@corvel/shell-contract/card-presence';
import type { Answers } from '../runtime/bridge-stand-in';

// For tests and the gallery.

export const PHONE_LABEL = '138****0001';
/**
 * Spread into the precheck's answer, so the proposal shown is 50 and `M:`.
 */
export const WORKSPACE = { capacityGb: 50, drive: 'M:' };

/**
 * Overrides just the connection and the serial; the rest stays as in the initial view.
 */
export const withCard = (serial: string): CardPresenceView => ({
  ...INITIAL_CARD_PRESENCE_VIEW,
  connection: 'connected',
  serial,
});

/** A new card, with which everything succeeds. */
export const SETUP_ANSWERS: Answers = {
  'activation.reset': () => undefined,
  'activation.detect': () => ({ outcome: 'not-activated', partial: false, cardTail: '4821' }),
  'activation.recoverySendSms': () => ({ ok: true }),
  'activation.recoveryVerifyDelivery': () => ({ ok: true }),
  'activation.preparePin': () => ({ ok: true, mode: 'set' }),
  'activation.setPin': () => ({ ok: true }),
  'activation.verifyPin': () => ({ ok: true }),
  'activation.summary': () => ({
    accountLabel: PHONE_LABEL,
    cardLabel: '•••• 4821',
    computerLabel: 'DESKTOP-7K2M9QF',
  }),
  'activation.recoveryDisclosure': () => ({ state: 'required' }),
  'activation.confirmRecoveryDisclosure': () => ({ ok: true }),
  'activation.activate': () => ({ ok: true }),
  'activation.progress': () => ({ step: 'activate' }),
  'activation.precheckSpace': () => ({ kind: 'ok', ...WORKSPACE }),
  'activation.buildSpace': (workspace) => ({ ok: true, workspace }),
  'activation.recoveryReadiness': () => ({ state: 'ready' }),
};
