/*
 * Turns the state of conversations, tasks, card and software update into one ordered list of
 * notices. `buildNotices` asks one builder per source, and each returns an empty list when it has
 * nothing to tell, so the results can simply be joined. Nothing is remembered between calls: the
 * notices are new objects each time, and the store recognises what was seen by comparing
 * fingerprints. Changing what goes into a fingerprint therefore changes when a notice counts as
 * new.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { Contact, ContactBook, ConversationEntry, PendingSendSummary } from '#shared/conversation';
import type { TaskSnapshot } from '#shared/tasks';
import type { UpdateState } from '#shared/update';
import { formatHandle } from '../lib/format-handle';
import { updateHasNews } from '../settings/update-news';
import type { CardIndicatorState } from '../shell/card-indicator';
import { needsAttention } from '../tasks/task-list';

/** Something that wants the user's attention. */
export interface Notice {
  /**
   * Stays the same while the content changes. The prefix keeps two notices about one conversation
   * apart, such as `message:c` and `send-unknown:c`.
   */
  id: string;
  /** Names the item's content as it is now: when it changes, the notice is new again. */
  fingerprint: string;
  kind: 'message' | 'request' | 'send-unknown' | 'request-unknown' | 'tasks-attention' | 'card' | 'update';
  /** The other person. */
  name: string | null;
  /**
   * Follows `name` when there is one, and stands alone when it is null.
   */
  text: string;
  /** Whose picture to show. */
  relationshipId: string | null;
  /** ISO time. */
  at: string | null;
  /** Name of the area it belongs to. */
  module: string;
  /**
   * Set for messages and unknown sends only.
   */
  conversationId?: string;
  /**
   * Set for incoming requests only.
   */
  requestId?: string;
}

export interface ConversationData {
  list: readonly ConversationEntry[];
  book: ContactBook;
  /**
   * May name a conversation that `list` lacks; its notice then has no name.
   */
  pending: readonly PendingSendSummary[];
}

export interface NoticeSources {
  /** Null while conversations aren't available. */
  conv: ConversationData | null;
  card: CardIndicatorState;
  update: UpdateState;
  tasks: TaskSnapshot;
}

/**
 * The states that give a notice. Others, such as 'READY' or 'NOT-CONNECTED', give none.
 */
export const CARD_NOTICE_STATES: readonly CardIndicatorState[] = Object.freeze([
  'NOT-ACTIVATED',
  'USER-MISMATCH',
  'COMPUTER-ACTION-REQUIRED',
  'PIN-REQUIRED',
  'PIN-LOCKED',
  'MULTIPLE-CARDS-DETECTED',
  'INTERRUPTED',
  'LOST-OR-BLOCKED',
  'CONFIRMED-HARDWARE-FAULT',
  'UNKNOWN',
]);

/** Newest first, but the card before everything and a software update right after it. */
export function buildNotices({ conv, card, update, tasks }: NoticeSources): Notice[] {
  // Undated notices count as 0 and so come last. The sort is stable, so among equals the order of
  // building holds: messages, requests, unknown sends, unknown requests, then tasks.
  const dated = [...(conv ? conversationNotices(conv) : []), ...taskNotices(tasks)].sort(
    (a, b) => noticeTime(b.at) - noticeTime(a.at),
  );
  // The update has a time too, but stays out of the sort, so its place doesn't depend on when the
  // last check ran.
  return [...cardNotices(card), ...updateNotices(update), ...dated];
}

function conversationNotices({ list, book, pending }: ConversationData): Notice[] {
  // A fallback for entries without a relationship id of their own. Contacts without a conversation
  // share the key null, while the lookups below go by a conversation's id.
  const relationshipOf = new Map(
    book.contacts.map(({ conversationId, relationshipId }) => [conversationId, relationshipId]),
  );
  const module = lookup('nav.v12.messaging');
  // Spread first in each notice, so that fields set after it win.
  const base = { relationshipId: null, at: null, module };
  return [
    ...list
      .filter(({ unread }) => unread !== null && unread > 0)
      .map((entry): Notice => {
        // `lastSeq` goes into the fingerprint, so a message seen at 7 is unseen again at 8, while
        // a mere change of the unread count leaves the mark in place.
        const { conversationId, lastSeq, lastMessageAt } = entry;
        return {
          ...base,
          id: `message:${conversationId}`,
          fingerprint: `message:${conversationId}:${lastSeq}`,
          kind: 'message',
          ...named(noticeName(entry), 'notice.v12.message', 'notice.v12.message-generic'),
          relationshipId: entry.relationshipId ?? relationshipOf.get(conversationId) ?? null,
          at: lastMessageAt,
          conversationId,
        };
      }),
    ...book.incoming.flatMap((contact): Notice[] => {
      const { requestId, requestedAt } = contact;
      // The id identifies the notice and travels with it as `requestId`, so a contact without one
      // is skipped.
      if (!requestId) return [];
      return [
        {
          ...base,
          id: `request:${requestId}`,
          fingerprint: `request:${requestId}`,
          kind: 'request',
          ...named(noticeName(contact), 'notice.v12.request', 'notice.v12.request-generic'),
          at: requestedAt,
          requestId,
        },
      ];
    }),
    ...pending
      .filter(({ unknown }) => unknown > 0)
      .map(({ conversationId, unknown }): Notice => {
        // The count of unknown sends is part of the fingerprint: going from 1 to 2 makes the
        // notice new again.
        const entry = list.find((other) => other.conversationId === conversationId);
        return {
          ...base,
          id: `send-unknown:${conversationId}`,
          fingerprint: `send-unknown:${conversationId}:${unknown}`,
          kind: 'send-unknown',
          ...named(entry ? noticeName(entry) : null, 'notice.v12.send-unknown', 'notice.v12.unknown-generic'),
          relationshipId: relationshipOf.get(conversationId) ?? null,
          conversationId,
        };
      }),
    ...book.outgoing
      .filter(({ requestUnknown }) => requestUnknown)
      .map(
        (contact): Notice => ({
          ...base,
          id: `request-unknown:${contact.userId}`,
          fingerprint: `request-unknown:${contact.userId}`,
          kind: 'request-unknown',
          ...named(noticeName(contact), 'notice.v12.request-unknown', 'notice.v12.unknown-generic'),
          at: contact.requestedAt,
        }),
      ),
  ];
}

/**
 * Sets name and text together, so a text that expects a name in front is never paired with null.
 */
function named(name: string | null, withName: TextKey, without: TextKey): Pick<Notice, 'name' | 'text'> {
  return { name, text: lookup(name === null ? without : withName) };
}

/**
 * One notice stands for all jobs that need attention, with their number in the text.
 */
function taskNotices(tasks: TaskSnapshot): Notice[] {
  if (tasks.kind !== 'ready') return [];
  const jobs = tasks.tasks.filter(needsAttention);
  if (jobs.length === 0) return [];
  // Sorted so that the same jobs in another order give the same fingerprint. Jobs 2 (unknown) and
  // 1 (needs-action) become `1:needs-action,2:unknown`.
  const states = jobs.map(({ id, status }) => `${id}:${status}`).sort();
  return [
    {
      id: 'tasks-attention',
      fingerprint: `tasks-attention:${states.join(',')}`,
      kind: 'tasks-attention',
      name: null,
      text: lookup('notice.v12.tasks-attention', { n: jobs.length }),
      relationshipId: null,
      at: null,
      module: lookup('nav.v12.tasks'),
    },
  ];
}

/** Jobs that only get on have nothing new to tell. */
export function sameTaskNotices(a: TaskSnapshot, b: TaskSnapshot): boolean {
  // Without a notice on either side both are undefined and thus equal, even if one snapshot is
  // ready and the other restricted.
  return taskNotices(a)[0]?.fingerprint === taskNotices(b)[0]?.fingerprint;
}

/**
 * The state is in the fingerprint but not in the id, so going from 'PIN-REQUIRED' to 'PIN-LOCKED'
 * renews the one card notice.
 */
function cardNotices(state: CardIndicatorState): Notice[] {
  if (!CARD_NOTICE_STATES.includes(state)) return [];
  return [
    {
      id: 'card',
      fingerprint: `card:${state}`,
      kind: 'card',
      name: null,
      text: lookup('notice.v12.card'),
      relationshipId: null,
      at: null,
      module: lookup('notice.v12.module.card'),
    },
  ];
}

function updateNotices(update: UpdateState): Notice[] {
  const { phase, latestVersion, lastCheckedAt } = update;
  // The check of the version also narrows its type for the text below.
  if (!updateHasNews(update) || latestVersion === undefined) return [];
  // A finished download turns `update:2.0.0:available` into `update:2.0.0:ready` and is new again.
  // The time of the last check is left out, so finding the same version once more changes nothing.
  const isReady = phase === 'ready';
  return [
    {
      id: 'update',
      fingerprint: `update:${latestVersion}:${isReady ? 'ready' : 'available'}`,
      kind: 'update',
      name: null,
      text: isReady
        ? lookup('settings.upd.downloaded')
        : lookup('settings.upd.available', { version: latestVersion }),
      relationshipId: null,
      at: lastCheckedAt === undefined ? null : new Date(lastCheckedAt).toISOString(),
      module: lookup('notice.v12.module.update'),
    },
  ];
}

/** What the user calls the other person. */
export function noticeName({ remark, displayName }: Pick<Contact, 'remark' | 'displayName'>): string | null {
  // `||` and not `??`, because an empty remark must fall through to the display name. An empty
  // display name gives null, and with it the text without a name.
  return remark || (displayName ? formatHandle(displayName) : null);
}

/** 0 for a time that is missing or can't be read. */
export function noticeTime(at: string | null): number {
  // `Date.parse` gives NaN for unreadable text; left as it is, NaN would upset the comparison in
  // the sort.
  return at === null ? 0 : Date.parse(at) || 0;
}

const MINUTE = 60_000;

/** How long ago, in the largest whole unit; empty without a time. */
export function noticeAge(at: string | null, now = Date.now()): string {
  const time = noticeTime(at);
  if (time === 0) return '';
  // A time ahead of `now`, as with clocks that differ, counts as 0 minutes and reads as just now.
  const minutes = Math.floor(Math.max(0, now - time) / MINUTE);
  // Rounded down at each step: 119 minutes are 1 hour, and 47 hours are 1 day.
  const hours = Math.floor(minutes / 60);
  if (minutes < 1) return lookup('notice.v12.time.now');
  if (hours < 1) return lookup('notice.v12.time.minutes', { n: minutes });
  if (hours < 24) return lookup('notice.v12.time.hours', { n: hours });
  return lookup('notice.v12.time.days', { n: Math.floor(hours / 24) });
}
