/*
 * Turns the conversation status into what the gate shows: ready, or a tone, texts and at most one
 * action. States of the card take their look and wording from the shared space tables, while the
 * others are spelled out here. A separate test tells whether the status calls for a PIN.
 */
import type { TextKey } from '@corvel/i18n';
import type { ConversationStatus } from '#shared/conversation';
import {
  SPACE_STATE_PRESENTATION,
  SPACE_STATE_TEXTS,
  type SpaceStateAction,
  type StatusTone,
  spaceStatusToView,
} from '../kit';

export type GateAction = 'recheck-connection' | 'recheck-card' | 'verify-pin' | 'recheck-contacts';

export interface GateStatus {
  state: string;
  tone: StatusTone;
  busy: boolean;
  title: TextKey;
  desc?: TextKey;
  action?: GateAction;
}

export type ConversationGateView = { kind: 'ready' } | { kind: 'status'; status: GateStatus };

export const GATE_ACTION_KEYS: Readonly<Record<GateAction, TextKey>> = {
  'recheck-connection': 'space.action.recheck-connection',
  'recheck-card': 'space.action.recheck-status',
  'verify-pin': 'assets.action.verify-pin',
  'recheck-contacts': 'space.action.recheck-status',
};

/**
 * The literal types kept by `as const` let these presets be spread into a `GateStatus`; as a plain
 * string, the tone wouldn't fit `StatusTone`.
 */
const WAITING = { tone: 'primary', busy: true } as const;
const WARNING = { tone: 'warning', busy: false } as const;

export const CONTACTS_LOADING_VIEW: GateStatus = {
  ...WAITING,
  state: 'loading',
  title: 'conv.contacts.loading',
};

/** Conversations need no drive, and so never offer to open it. */
const CARD_ACTIONS: Record<SpaceStateAction, GateAction | undefined> = {
  'recheck-connection': 'recheck-connection',
  'recheck-status': 'recheck-card',
  open: undefined,
};

/**
 * Narrows the status here, so that the function below never has to deal with `ready`.
 */
export function contactsGateView(status: ConversationStatus): ConversationGateView {
  return status.kind === 'ready' ? { kind: 'ready' } : { kind: 'status', status: gateStatusOf(status) };
}

function gateStatusOf(status: Exclude<ConversationStatus, { kind: 'ready' }>): GateStatus {
  // There is no default on purpose of the types: with `ready` excluded each kind returns, and
  // under strict checks a kind added to the union fails to compile until it has a case.
  switch (status.kind) {
    case 'unavailable':
      return { ...WAITING, state: 'unavailable', title: 'conv.contacts.checking' };
    case 'loading':
      return CONTACTS_LOADING_VIEW;
    case 'read-failed':
      return {
        ...WARNING,
        state: 'read-failed',
        title: 'conv.contacts.read-failed',
        action: 'recheck-contacts',
      };
    case 'pin-required':
      return {
        ...WARNING,
        state: 'pin-required',
        title: 'conv.contacts.pin.title',
        desc: 'conv.contacts.pin.desc',
        action: 'verify-pin',
      };
    case 'card': {
      const { state } = spaceStatusToView(status.card);
      // Checking gets the conversations' own wording and must be handled before the table lookups,
      // which serve the remaining states.
      if (state === 'checking') {
        return { ...WAITING, state, title: 'conv.contacts.checking', desc: 'conv.contacts.checking.desc' };
      }
      // The table's action is translated through `CARD_ACTIONS`. A state whose action is `open`
      // therefore keeps its tone and texts but shows no action.
      const { tone, busy, action } = SPACE_STATE_PRESENTATION[state];
      return {
        state,
        tone,
        busy,
        ...SPACE_STATE_TEXTS[state],
        action: action ? CARD_ACTIONS[action] : undefined,
      };
    }
  }
}

/** A PIN dialog that is open stays so: it has the card's answer to tell. */
export function needsConversationPin(status: ConversationStatus): boolean {
  // For a card, both a locked PIN and an unknown state count; other card states don't ask for one.
  if (status.kind === 'card') return status.card.kind === 'pin-locked' || status.card.kind === 'unknown';
  return status.kind === 'pin-required';
}
