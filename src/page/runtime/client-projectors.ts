/*
 * Builds the rows that `installProjections` works through one by one. `following` makes what every
 * row has, a topic tied to an atom and a pull of the current state, and `replacing` adds a rule
 * that takes the payload whole. Rows that need more spread one of these and add or override
 * fields, where the later key wins: a version check for tasks, a reducer for card presence, a
 * refetch for notifications. No request is sent while the table is built; that happens once a row
 * is installed.
 */
import type { AtomValues } from '@corvel/page-runtime';
import {
  CARD_PREFLIGHT_OK,
  CARD_PREFLIGHT_TOPIC,
  CARD_PRESENCE_TOPIC,
  NOTIFICATIONS_CHANGED_TOPIC,
  reduceCardPresence,
  viewFromSnapshot,
} from '@corvel/shell-contract/card-presence';
import { ACCOUNT_STATE_TOPIC } from '#shared/account';
import { CONVERSATION_STATUS_TOPIC } from '#shared/conversation';
import type { CvlClient } from '#shared/cvl-client';
import type { Events, EventTopic } from '#shared/events';
import { REACHABILITY_VERDICTS_TOPIC } from '#shared/navigation';
import {
  OVERLAY_CONTINUATION_TOPIC,
  OVERLAY_CONTROL_TOPIC,
  OVERLAY_DIAGNOSTICS_TOPIC,
} from '#shared/overlay';
import { SPACE_STATUS_TOPIC } from '#shared/space';
import { TASKS_STATE_TOPIC } from '#shared/tasks';
import { UPDATE_STATE_TOPIC } from '#shared/update';
import { VAULT_STATUS_TOPIC } from '#shared/vault';
import { WINDOW_STATE_TOPIC } from '#shared/window-state';
import type { Projector } from './install-projections';

/** Every topic that the page follows, the atom it feeds, and the request that gives its current state. */
export function clientProjectors(bridge: Omit<CvlClient, 'events'>): readonly Projector[] {
  // An atom may appear in one row only, and a row needs exactly one of `reduce` and
  // `refetchOnSignal`, or the whole table is refused. Bridge methods such as
  // `bridge.update.getState` are passed without their object, so they must not depend on `this`.
  return [
    replacing('update-state', UPDATE_STATE_TOPIC, 'update.state', bridge.update.getState),
    {
      ...replacing('tasks-state', TASKS_STATE_TOPIC, 'tasks.state', bridge.tasks.snapshot),
      reduce: typed<'tasks.state', typeof TASKS_STATE_TOPIC>((current, next) =>
        next.version >= current.version ? next : current,
      ),
    },
    {
      ...following('card-presence', CARD_PRESENCE_TOPIC, 'card.presence', async () =>
        viewFromSnapshot((await bridge.card.presenceSnapshot()) ?? null),
      ),
      reduce: typed<'card.presence', typeof CARD_PRESENCE_TOPIC>(reduceCardPresence),
      coalesce: true,
    },
    replacing(
      'card-preflight',
      CARD_PREFLIGHT_TOPIC,
      'card.preflight',
      async () => (await bridge.card.preflightSnapshot()) ?? CARD_PREFLIGHT_OK,
    ),
    {
      ...following(
        'notifications-unread',
        NOTIFICATIONS_CHANGED_TOPIC,
        'notifications.unread',
        bridge.notifications.unreadCount,
      ),
      // This row is built on `following` and not on `replacing`, because a `reduce` beside
      // `refetchOnSignal` would get the table refused.
      refetchOnSignal: () => bridge.notifications.unreadCount(),
    },
    {
      ...replacing(
        'reachability-verdicts',
        REACHABILITY_VERDICTS_TOPIC,
        'policy.verdicts',
        bridge.reachability.snapshot,
      ),
      coalesce: true,
    },
    replacing('overlay-coordination', OVERLAY_CONTROL_TOPIC, 'overlay.coordination', bridge.overlay.snapshot),
    {
      ...replacing(
        'overlay-diagnostics',
        OVERLAY_DIAGNOSTICS_TOPIC,
        'overlay.diagnostics',
        bridge.overlay.diagnosticsSnapshot,
      ),
      coalesce: true,
    },
    replacing(
      'interrupt-continuation',
      OVERLAY_CONTINUATION_TOPIC,
      'interrupt.continuation',
      bridge.overlay.continuationSnapshot,
    ),
    replacing('window-state', WINDOW_STATE_TOPIC, 'window.state', bridge.window.state),
    replacing('account-state', ACCOUNT_STATE_TOPIC, 'account.state', bridge.account.state),
    replacing('space-status', SPACE_STATUS_TOPIC, 'space.status', bridge.space.status),
    replacing('vault-status', VAULT_STATUS_TOPIC, 'vault.status', bridge.vault.status),
    replacing(
      'conversation-status',
      CONVERSATION_STATUS_TOPIC,
      'conversation.status',
      bridge.conversation.status,
    ),
  ];
}

/** The topic's payload is the atom's value. */
function replacing<Topic extends EventTopic, Atom extends AtomsHolding<Events[Topic]>>(
  id: string,
  topic: Topic,
  atom: Atom,
  fetch: () => Promise<AtomValues[Atom]>,
): Projector {
  // The current value is ignored, so this rule can't tell old from new; it relies on the sequence
  // check that runs before it.
  return { ...following(id, topic, atom, fetch), reduce: (_current, payload) => payload };
}

/**
 * Maps each atom id to itself if the payload type fits the atom and to `never` if not; indexing by
 * all keys then leaves the union of the ids that fit. Pairing a topic with an atom outside that
 * union doesn't compile.
 */
type AtomsHolding<Value> = {
  [Atom in keyof AtomValues]: Value extends AtomValues[Atom] ? Atom : never;
}[keyof AtomValues];

/**
 * The result can't be installed as it is: the caller has to add `reduce` or `refetchOnSignal`.
 */
function following<Atom extends keyof AtomValues>(
  id: string,
  topic: EventTopic,
  atom: Atom,
  fetch: () => Promise<AtomValues[Atom]>,
): Projector {
  // The presence of `fetch` makes the projection store the answer in the atom; `kind` only shows
  // up in the statistics and the bus report.
  return { id, topic, atom, snapshot: { kind: 'pull', fetch: () => fetch() } };
}

/** Checks a rule against the types of its atom and its topic, which the table itself doesn't know. */
function typed<Atom extends keyof AtomValues, Topic extends EventTopic>(
  reduce: (current: AtomValues[Atom], payload: Events[Topic]) => AtomValues[Atom],
): NonNullable<Projector['reduce']> {
  // The cast has no effect at run time. The checking happens where `typed` is called with both
  // type arguments written out.
  return reduce as NonNullable<Projector['reduce']>;
}
