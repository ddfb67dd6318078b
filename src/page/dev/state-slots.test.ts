/*
 * Checks which text key each slot gets for four typical cards, and that the fingerprint of a
 * serial is stable. The cases build on one another through spreads, so each states only what sets
 * it apart.
 */
import { type CardPresenceView, INITIAL_CARD_PRESENCE_VIEW } from '@corvel/shell-contract/card-presence';
import { expect, it } from 'vitest';
import { buildStateSlots, serialFingerprint } from './state-slots';

/**
 * Leaves out decryptSessionActive, so the binding slot falls back on loggedIn. The third case sets
 * it to false while loggedIn stays true, and so proves that the explicit value wins.
 */
const flags = { fault: false, loggedIn: true, activated: true, locked: false, boundToThisPC: true };
/**
 * The initial view is spread first, so the fields after it win and the others, faulted among them,
 * keep their initial values.
 */
const connected: CardPresenceView = {
  ...INITIAL_CARD_PRESENCE_VIEW,
  connection: 'connected',
  cardState: 'present-active',
  serial: 'abc',
  status: flags,
};

it.each<[string, CardPresenceView, Record<string, string>]>([
  [
    'no card',
    INITIAL_CARD_PRESENCE_VIEW,
    {
      device: 'state.device.disconnected',
      activation: 'state.activation.inactive',
      pcBinding: 'state.pc-binding.unbound',
      pin: 'state.pin.unverified',
      workspace: 'state.workspace.no-card',
    },
  ],
  [
    'a card in use',
    connected,
    {
      device: 'state.device.connected-serial',
      activation: 'state.activation.active',
      pcBinding: 'state.pc-binding.bound',
      pin: 'state.pin.verified',
      workspace: 'state.workspace.running',
    },
  ],
  [
    'a login without a live session',
    { ...connected, serial: '', status: { ...flags, decryptSessionActive: false } },
    { device: 'state.device.connected', pcBinding: 'state.pc-binding.login-required' },
  ],
  [
    'a locked, faulty card',
    { ...connected, faulted: true, cardState: 'present-fault', status: { ...flags, locked: true } },
    {
      device: 'state.device.fault',
      pin: 'state.pin.locked',
      workspace: 'state.workspace.await-unlock',
    },
  ],
])('reads %s', (_case, presence, expected) => {
  // Slots are keyed by name, and toMatchObject ignores the slots that a case doesn't list. Tones
  // and params aren't compared.
  const texts = Object.fromEntries(buildStateSlots(presence).map(({ slot, textKey }) => [slot, textKey]));
  expect(texts).toMatchObject(expected);
});

it('tells cards apart by four characters', () => {
  expect([serialFingerprint('abc'), serialFingerprint(''), serialFingerprint(null)]).toEqual([
    'e90b',
    '••••',
    '••••',
  ]);
});
