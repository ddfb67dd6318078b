/*
 * Turns what is known of a card into a fixed list of labelled slots, each with a text key and a
 * tone. Every slot that depends on the card has its own pure function, which tests the strongest
 * fact first and returns at the first match. Texts stay keys here, so translation is left to the
 * caller. A serial leaves this code only as a short fingerprint.
 */
import type { TextKey, TextParams } from '@corvel/i18n';
import type { CardPresenceView, CardStatusFlags } from '@corvel/shell-contract/card-presence';

export interface SlotText {
  textKey: TextKey;
  params?: TextParams;
  tone: 'ok' | 'warn' | 'danger' | 'neutral';
}

export interface StateSlot extends SlotText {
  slot: string;
  /** The feature that the slot belongs to. */
  owner: string;
}

/** How the card's facts read, slot by slot. */
export function buildStateSlots(presence: CardPresenceView): StateSlot[] {
  const { status } = presence;
  // The list has the same eight slots in the same order for any card. Presence, network and
  // posture are constants that don't look at the card at all.
  return [
    makeStateSlot('presence', 'F31-placeholder', { textKey: 'state.presence.none', tone: 'neutral' }),
    makeStateSlot('device', 'F01', deviceSlot(presence)),
    makeStateSlot('activation', 'F01-temp', activationSlot(status)),
    makeStateSlot('pcBinding', 'F01-temp', pcBindingSlot(status)),
    makeStateSlot('pin', 'F01-temp', pinSlot(status)),
    makeStateSlot('network', 'net-placeholder', { textKey: 'state.network.reachable', tone: 'ok' }),
    makeStateSlot('workspace', 'F01/F04', workspaceSlot(presence)),
    makeStateSlot('posture', 'F30-placeholder', { textKey: 'state.posture.ok', tone: 'ok' }),
  ];
}

export function makeStateSlot(slot: string, owner: string, text: SlotText): StateSlot {
  return { slot, owner, ...text };
}

/**
 * The connection is tested before the fault flag, so a faulted card that is disconnected reads as
 * disconnected. The serial comes last: it only adds detail to a healthy connection.
 */
export function deviceSlot({ connection, faulted, serial }: CardPresenceView): SlotText {
  if (connection === 'multi-card') return { textKey: 'state.device.multi-card', tone: 'danger' };
  if (connection === 'disconnected') return { textKey: 'state.device.disconnected', tone: 'neutral' };
  if (faulted) return { textKey: 'state.device.fault', tone: 'danger' };
  if (!serial) return { textKey: 'state.device.connected', tone: 'ok' };
  return {
    textKey: 'state.device.connected-serial',
    params: { serial: serialFingerprint(serial) },
    tone: 'ok',
  };
}

/**
 * An unknown status and a known inactive card share one text; only the tone differs, neutral for
 * the first and warn for the second.
 */
export function activationSlot(status: CardStatusFlags | null): SlotText {
  if (status?.activated) return { textKey: 'state.activation.active', tone: 'ok' };
  return { textKey: 'state.activation.inactive', tone: status === null ? 'neutral' : 'warn' };
}

/**
 * The ?? falls back on loggedIn only if decryptSessionActive is missing; an explicit false counts
 * even when loggedIn is true.
 */
export function pcBindingSlot(status: CardStatusFlags | null): SlotText {
  if (status === null) return { textKey: 'state.pc-binding.unbound', tone: 'neutral' };
  // Without a live session the card doesn't show its bindings.
  if (!(status.decryptSessionActive ?? status.loggedIn)) {
    return { textKey: 'state.pc-binding.login-required', tone: 'neutral' };
  }
  return status.boundToThisPC
    ? { textKey: 'state.pc-binding.bound', tone: 'ok' }
    : { textKey: 'state.pc-binding.unbound', tone: 'warn' };
}

/**
 * Locked is tested first, so a card that is both locked and logged in reads as locked.
 */
export function pinSlot(status: CardStatusFlags | null): SlotText {
  if (status?.locked) return { textKey: 'state.pin.locked', tone: 'danger' };
  if (status?.loggedIn) return { textKey: 'state.pin.verified', tone: 'ok' };
  return { textKey: 'state.pin.unverified', tone: 'neutral' };
}

/**
 * While connected, any state other than active or ready awaits unlocking, present-fault included.
 */
export function workspaceSlot({ connection, cardState }: CardPresenceView): SlotText {
  if (connection !== 'connected') return { textKey: 'state.workspace.no-card', tone: 'neutral' };
  if (cardState === 'present-active') return { textKey: 'state.workspace.running', tone: 'ok' };
  if (cardState === 'present-ready') return { textKey: 'state.workspace.unlocked', tone: 'ok' };
  return { textKey: 'state.workspace.await-unlock', tone: 'warn' };
}

/** Four characters that tell cards apart without showing a serial. */
export function serialFingerprint(serial: string | null | undefined): string {
  if (!serial) return '••••';
  // This is 32-bit FNV-1a over UTF-16 code units. Math.imul keeps the low 32 bits exact, where a
  // plain product could pass 2^53 and lose them.
  let hash = 2166136261;
  for (let i = 0; i < serial.length; i++) hash = Math.imul(hash ^ serial.charCodeAt(i), 16777619);
  // The shift makes the hash unsigned, as a negative number would print with a minus sign. 'abc'
  // hashes to 1a47e90b and shows e90b. Four hex digits allow 65536 values, so two serials can
  // share one.
  return (hash >>> 0).toString(16).padStart(8, '0').slice(-4);
}
