/*
 * Declares the page's atoms twice over: as types merged into the runtime's registry, and as the
 * values they hold at the start. The merged types tie each key to its value, so code that asks for
 * `vault.status` by name gets a VaultStatus. Most of the starting values come from the shared
 * module that also defines the type, and the rest are written out here.
 */
import type { AtomValues } from '@corvel/page-runtime';
import {
  CARD_PREFLIGHT_OK,
  type CardPreflightView,
  type CardPresenceView,
  INITIAL_CARD_PRESENCE_VIEW,
} from '@corvel/shell-contract/card-presence';
import { type AccountStateView, INITIAL_ACCOUNT_STATE_VIEW } from '#shared/account';
import { type ConversationStatus, INITIAL_CONVERSATION_STATUS } from '#shared/conversation';
import { DEFAULT_MODULE_ID, type ModuleId } from '#shared/modules';
import type { VerdictProjection } from '#shared/navigation';
import type { ContinuationProjection, OverlayControlPayload, OverlayDiagnostics } from '#shared/overlay';
import { INITIAL_SPACE_STATUS, type SpaceStatus } from '#shared/space';
import { INITIAL_TASKS_SNAPSHOT, type TaskSnapshot } from '#shared/tasks';
import { INITIAL_UPDATE_STATE, type UpdateState } from '#shared/update';
import { INITIAL_VAULT_STATUS, type VaultStatus } from '#shared/vault';
import { INITIAL_WINDOW_STATE, type WindowState } from '#shared/window-state';
import { INITIAL_PROJECTION_STATS, type ProjectionStats } from './projection-stats';

/**
 * `ui.drawer` holds one of these ids or null, so opening one drawer takes the place of the other.
 */
export type DrawerId = 'card-status' | 'notifications';

/**
 * The page's state. Each atom has one writer: a projector for what the main process publishes, one function for what
 * the page itself decides (nav.section, projection.stats, ui.drawer, ui.authHold).
 */
declare module '@corvel/page-runtime/atom-registry' {
  // It has to be an interface, since a type alias can't merge with the registry's declaration. A
  // key added here also needs a starting value below, or that object no longer compiles.
  interface AtomValues {
    'nav.section': ModuleId;
    'card.presence': CardPresenceView;
    'card.preflight': CardPreflightView;
    'notifications.unread': number;
    'projection.stats': ProjectionStats;
    'policy.verdicts': VerdictProjection;
    'overlay.coordination': OverlayControlPayload;
    'overlay.diagnostics': OverlayDiagnostics;
    'interrupt.continuation': ContinuationProjection;
    'window.state': WindowState;
    'account.state': AccountStateView;
    /** At most one drawer is open. */
    'ui.drawer': DrawerId | null;
    /** Keeps the signed-out screens in front after a registration, until the user goes on. */
    'ui.authHold': boolean;
    'space.status': SpaceStatus;
    'vault.status': VaultStatus;
    'update.state': UpdateState;
    'tasks.state': TaskSnapshot;
    'conversation.status': ConversationStatus;
  }
}

/**
 * Stands until the first values are published. The revisions and sequence numbers written out here
 * begin at 0 and the lists empty, so no verdict, overlay or exit is on offer yet, and `(init)`
 * marks text that no projector has written. The continuation starts as `unknown` and not
 * recoverable, so nothing is resumed on the strength of a default.
 */
export const INITIAL_ATOM_VALUES: Readonly<AtomValues> = {
  'nav.section': DEFAULT_MODULE_ID,
  'card.presence': INITIAL_CARD_PRESENCE_VIEW,
  'card.preflight': CARD_PREFLIGHT_OK,
  'notifications.unread': 0,
  'projection.stats': INITIAL_PROJECTION_STATS,
  'policy.verdicts': { snapshotRevision: 0, verdicts: [], facts: {}, evalMs: 0 },
  'overlay.coordination': {
    projection: {
      channelGeneration: 0,
      authorityEpoch: 0,
      acceptedSeq: 0,
      projectionSeq: 0,
      controlRevision: 0,
      stack: [],
    },
    normalized: [],
    safeExit: [],
    shield: { displayableCapabilities: [], localKillAllowed: false, message: '(init)' },
    osModal: null,
  },
  'overlay.diagnostics': {
    controlRevision: 0,
    rankTrace: [],
    dispositions: [],
    focusOwnerIncidentId: null,
    focusConsistent: true,
  },
  'interrupt.continuation': {
    continuation: { kind: 'unknown' },
    runtimeRecoverable: false,
    rawKind: '(init)',
  },
  'window.state': INITIAL_WINDOW_STATE,
  'account.state': INITIAL_ACCOUNT_STATE_VIEW,
  'ui.drawer': null,
  'ui.authHold': false,
  'space.status': INITIAL_SPACE_STATUS,
  'vault.status': INITIAL_VAULT_STATUS,
  'update.state': INITIAL_UPDATE_STATE,
  'tasks.state': INITIAL_TASKS_SNAPSHOT,
  'conversation.status': INITIAL_CONVERSATION_STATUS,
};
