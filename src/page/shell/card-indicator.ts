/*
 * Turns the space's detailed status into one record that the title bar and the card drawer can
 * show: a state, a role for its colour, text keys and perhaps an action. cardIndicatorOf picks
 * among records built when the module loads, and the hook feeds it the current status. The small
 * functions further down take such a record and derive the drawer's action and its confirmed rows.
 * Special cases are variants that spread a state's record and replace some texts, so they keep its
 * state and role.
 */
import type { TextKey } from '@corvel/i18n';
import type { SpaceStatus } from '#shared/space';
import { SPACE_NOTICE_TEXTS, type SpaceNotice, type StatusCardProps } from '../kit/status-card';
import { isNewPinDue, useCardStatus } from '../space/use-card-status';

/**
 * Coarser than the space's status: six kinds become READY and three become UNKNOWN.
 */
export type CardIndicatorState =
  | 'READY'
  | 'NOT-CONNECTED'
  | 'CONNECTED-CHECKING'
  | 'NOT-ACTIVATED'
  | 'USER-MISMATCH'
  | 'COMPUTER-ACTION-REQUIRED'
  | 'PIN-REQUIRED'
  | 'PIN-LOCKED'
  | 'MULTIPLE-CARDS-DETECTED'
  | 'INTERRUPTED'
  | 'LOST-OR-BLOCKED'
  | 'CONFIRMED-HARDWARE-FAULT'
  | 'UNKNOWN';

/**
 * How serious a state is, apart from its wording. ROLE_TONES turns it into a colour.
 */
export type CardIndicatorRole = 'ready' | 'neutral' | 'progress' | 'attention' | 'stop' | 'unknown';

export interface CardIndicator {
  /**
   * Variants share it with the plain record: a new PIN that is due also says PIN-REQUIRED. To tell
   * them apart, compare the records, not this field.
   */
  state: CardIndicatorState;
  role: CardIndicatorRole;
  /** Beside the glyph in the title bar; nothing for a card that is ready. */
  shortTextKey: TextKey | null;
  labelKey: TextKey;
  drawerMainKey: TextKey;
  /**
   * Null where the main line says enough, as for a card that is ready.
   */
  drawerDetailKey: TextKey | null;
  /** In place of the state's own. */
  action?: CardDrawerAction;
}

/** The card, and this computer's standing with it, in one word. */
export const CARD_INDICATOR_STATES: Readonly<Record<CardIndicatorState, CardIndicator>> = {
  READY: {
    state: 'READY',
    role: 'ready',
    shortTextKey: null,
    labelKey: 'state.card-indicator.ready',
    drawerMainKey: 'drawer.card-status.ready.main',
    drawerDetailKey: null,
  },
  'NOT-CONNECTED': {
    state: 'NOT-CONNECTED',
    role: 'neutral',
    shortTextKey: 'state.card-indicator.not-connected',
    labelKey: 'state.card-indicator.not-connected',
    drawerMainKey: 'drawer.card-status.not-connected.main',
    drawerDetailKey: 'drawer.card-status.not-connected.detail',
  },
  'CONNECTED-CHECKING': {
    state: 'CONNECTED-CHECKING',
    role: 'progress',
    shortTextKey: 'state.card-indicator.checking',
    labelKey: 'state.card-indicator.checking',
    drawerMainKey: 'drawer.card-status.checking.main',
    drawerDetailKey: 'drawer.card-status.checking.detail',
  },
  'NOT-ACTIVATED': {
    state: 'NOT-ACTIVATED',
    role: 'attention',
    shortTextKey: 'state.card-indicator.not-activated',
    labelKey: 'state.card-indicator.not-activated',
    drawerMainKey: 'drawer.card-status.not-activated.main',
    drawerDetailKey: 'drawer.card-status.not-activated.detail',
  },
  'USER-MISMATCH': {
    state: 'USER-MISMATCH',
    role: 'stop',
    shortTextKey: 'state.card-indicator.action-required',
    labelKey: 'state.card-indicator.action-required',
    drawerMainKey: 'drawer.card-status.user-mismatch.main',
    drawerDetailKey: 'drawer.card-status.user-mismatch.detail',
  },
  'COMPUTER-ACTION-REQUIRED': {
    state: 'COMPUTER-ACTION-REQUIRED',
    role: 'attention',
    shortTextKey: 'state.card-indicator.action-required',
    labelKey: 'state.card-indicator.action-required',
    drawerMainKey: 'drawer.card-status.computer.main',
    drawerDetailKey: 'drawer.card-status.computer.detail',
  },
  'PIN-REQUIRED': {
    state: 'PIN-REQUIRED',
    role: 'attention',
    shortTextKey: 'state.card-indicator.pin-required',
    labelKey: 'state.card-indicator.pin-required',
    drawerMainKey: 'drawer.card-status.pin-required.main',
    drawerDetailKey: 'drawer.card-status.pin-required.detail',
  },
  'PIN-LOCKED': {
    state: 'PIN-LOCKED',
    role: 'stop',
    shortTextKey: 'state.card-indicator.pin-locked',
    labelKey: 'state.card-indicator.pin-locked',
    drawerMainKey: 'drawer.card-status.pin-locked.main',
    drawerDetailKey: 'drawer.card-status.pin-locked.detail',
  },
  'MULTIPLE-CARDS-DETECTED': {
    state: 'MULTIPLE-CARDS-DETECTED',
    role: 'attention',
    shortTextKey: 'state.card-indicator.action-required',
    labelKey: 'state.card-indicator.action-required',
    drawerMainKey: 'drawer.card-status.multiple.main',
    drawerDetailKey: 'drawer.card-status.multiple.detail',
  },
  /** No space status leads here. */
  INTERRUPTED: {
    state: 'INTERRUPTED',
    role: 'attention',
    shortTextKey: 'state.card-indicator.action-required',
    labelKey: 'state.card-indicator.action-required',
    drawerMainKey: 'drawer.card-status.interrupted.main',
    drawerDetailKey: 'drawer.card-status.interrupted.detail',
  },
  'LOST-OR-BLOCKED': {
    state: 'LOST-OR-BLOCKED',
    role: 'stop',
    shortTextKey: 'state.card-indicator.unavailable',
    labelKey: 'state.card-indicator.unavailable',
    drawerMainKey: 'drawer.card-status.unavailable.main',
    drawerDetailKey: 'drawer.card-status.unavailable.detail',
  },
  'CONFIRMED-HARDWARE-FAULT': {
    state: 'CONFIRMED-HARDWARE-FAULT',
    role: 'stop',
    shortTextKey: 'state.card-indicator.unavailable',
    labelKey: 'state.card-indicator.unavailable',
    drawerMainKey: 'drawer.card-status.unavailable.main',
    drawerDetailKey: 'drawer.card-status.unavailable.detail',
  },
  UNKNOWN: {
    state: 'UNKNOWN',
    role: 'unknown',
    shortTextKey: 'state.card-indicator.unknown',
    labelKey: 'state.card-indicator.unknown',
    drawerMainKey: 'drawer.card-status.unknown.main',
    drawerDetailKey: 'drawer.card-status.unknown.detail',
  },
};

/**
 * The two kinds left out need a second look, at the reason or at whether the card is retired, and
 * are settled in cardIndicatorOf. For the rest the type demands a row, so a new kind of status
 * won't compile until it has one. 'open-failed' counts as READY because the indicator speaks of
 * the card, not of whether its drive opened.
 */
const STATE_OF: Readonly<
  Record<Exclude<SpaceStatus['kind'], 'needs-setup' | 'card-lost'>, CardIndicatorState>
> = {
  'not-open': 'READY',
  opening: 'READY',
  open: 'READY',
  'open-failed': 'READY',
  'open-unknown': 'READY',
  'old-file': 'READY',
  'no-card': 'NOT-CONNECTED',
  checking: 'CONNECTED-CHECKING',
  'account-mismatch': 'USER-MISMATCH',
  'pin-required': 'PIN-REQUIRED',
  'pin-locked': 'PIN-LOCKED',
  'multi-card': 'MULTIPLE-CARDS-DETECTED',
  unbinding: 'LOST-OR-BLOCKED',
  'card-fault': 'CONFIRMED-HARDWARE-FAULT',
  unrecognized: 'UNKNOWN',
  'loss-unverifiable': 'UNKNOWN',
  unknown: 'UNKNOWN',
};

/** In place of the request for a PIN that the card no longer has. */
const NEW_PIN_DUE: CardIndicator = {
  ...CARD_INDICATOR_STATES['PIN-REQUIRED'],
  shortTextKey: 'settings.rpin.forced.title',
  labelKey: 'settings.rpin.forced.title',
  drawerMainKey: 'settings.rpin.forced.title',
  drawerDetailKey: 'settings.rpin.forced.body',
  action: { kind: 'set-pin', label: 'settings.rpin.forced.title' },
};

/** Once it is found again, its owner can take that back. */
const LOST: CardIndicator = {
  ...CARD_INDICATOR_STATES['LOST-OR-BLOCKED'],
  drawerDetailKey: 'activation.result.blocked.lost',
  action: { kind: 'recovery', label: 'settings.lost.recover.title' },
};
/**
 * Unlike a lost card it names no action, and LOST-OR-BLOCKED has no row in CARD_DRAWER_ACTIONS, so
 * the drawer offers nothing to do.
 */
const RETIRED: CardIndicator = {
  ...CARD_INDICATOR_STATES['LOST-OR-BLOCKED'],
  drawerDetailKey: 'activation.result.blocked.retired',
};

/** Where its drive may still be open, that comes before the request to connect it. */
const removedWith = (notice: SpaceNotice): CardIndicator => ({
  ...CARD_INDICATOR_STATES['NOT-CONNECTED'],
  drawerDetailKey: SPACE_NOTICE_TEXTS[notice],
});
/**
 * Built once, not on each call, so that the same notice gives the same record. 'closed' has
 * nothing to add and shares the plain one.
 */
const REMOVED: Readonly<Record<SpaceNotice, CardIndicator>> = {
  closed: CARD_INDICATOR_STATES['NOT-CONNECTED'],
  closing: removedWith('closing'),
  'disk-full': removedWith('disk-full'),
  unverified: removedWith('unverified'),
};

/**
 * A new status object that means the same yields the identical record, so whoever depends on the
 * result sees no change.
 */
export function useCardIndicator(): CardIndicator {
  return cardIndicatorOf(useCardStatus());
}

/** The same record for the same state, so that it can be compared by identity. */
export function cardIndicatorOf(status: SpaceStatus): CardIndicator {
  // Asked before the kind is looked at. Otherwise such a status would get the record of its kind,
  // and the drawer would offer that record's action in place of setting a PIN.
  if (isNewPinDue(status)) return NEW_PIN_DUE;
  // With the notice 'disk-full' the state stays NOT-CONNECTED and only the detail line changes.
  // Without a notice the status falls through to STATE_OF and ends at the plain NOT-CONNECTED
  // record.
  if (status.kind === 'no-card' && status.notice) return REMOVED[status.notice];
  if (status.kind === 'card-lost') return status.retired ? RETIRED : LOST;
  // A lost card has returned above and 'needs-setup' is ruled out here, which leaves just the
  // kinds that STATE_OF has rows for.
  if (status.kind !== 'needs-setup') return CARD_INDICATOR_STATES[STATE_OF[status.kind]];
  // Only 'needs-setup' gets this far. Any reason other than activation is taken as something to do
  // on this computer.
  return CARD_INDICATOR_STATES[status.reason === 'activation' ? 'NOT-ACTIVATED' : 'COMPUTER-ACTION-REQUIRED'];
}

/**
 * The kind says what happens, the label what the button reads. They vary separately: a missing
 * card and several cards both lead to 'recheck-connection', under different labels.
 */
export interface CardDrawerAction {
  kind:
    | 'recheck-connection'
    | 'recheck-status'
    | 'activate'
    | 'verify-pin'
    | 'set-pin'
    | 'recovery'
    | 'settings';
  label: TextKey;
}

/** The one thing to do about a state; a state without a row offers none. */
export const CARD_DRAWER_ACTIONS: Readonly<Partial<Record<CardIndicatorState, CardDrawerAction>>> = {
  READY: { kind: 'settings', label: 'drawer.card-status.action.settings' },
  'NOT-CONNECTED': {
    kind: 'recheck-connection',
    label: 'drawer.card-status.action.recheck-connection',
  },
  'NOT-ACTIVATED': { kind: 'activate', label: 'drawer.card-status.action.activate' },
  'COMPUTER-ACTION-REQUIRED': {
    kind: 'activate',
    label: 'drawer.card-status.action.setup-computer',
  },
  'PIN-REQUIRED': { kind: 'verify-pin', label: 'drawer.card-status.action.verify-pin' },
  'PIN-LOCKED': { kind: 'recovery', label: 'drawer.card-status.action.recovery' },
  'MULTIPLE-CARDS-DETECTED': {
    kind: 'recheck-connection',
    label: 'drawer.card-status.action.recheck',
  },
  UNKNOWN: { kind: 'recheck-status', label: 'drawer.card-status.action.recheck-status' },
};

/**
 * The record's own action wins. A new PIN that is due has the state PIN-REQUIRED, whose row says
 * 'verify-pin', but its own action makes it 'set-pin'. While the card is being checked there is
 * neither, and the result is undefined.
 */
export const drawerActionOf = ({ action, state }: CardIndicator): CardDrawerAction | undefined =>
  action ?? CARD_DRAWER_ACTIONS[state];

/**
 * 'attention' and 'unknown' look alike here but stay separate roles, so code that needs the
 * difference must go by the role, not the tone.
 */
export const ROLE_TONES: Readonly<Record<CardIndicatorRole, NonNullable<StatusCardProps['tone']>>> = {
  ready: 'success',
  neutral: 'neutral',
  progress: 'primary',
  attention: 'warning',
  stop: 'error',
  unknown: 'warning',
};

const READY_ROWS: readonly TextKey[] = [
  'drawer.card-status.ready.account-ok',
  'drawer.card-status.ready.computer-ok',
  'drawer.card-status.ready.pin-not-needed',
];

/** What is known to be in order. */
export function confirmedRowsOf({ state }: CardIndicator): readonly TextKey[] {
  // An empty list doesn't mean that something is wrong, only that nothing is claimed. Every kind
  // that STATE_OF counts as READY gets all three rows, even when the drive failed to open.
  return state === 'READY' ? READY_ROWS : [];
}
