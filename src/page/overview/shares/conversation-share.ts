/*
 * Gathers what the overview needs from conversations and turns it into a module state, rows that
 * want attention and rows of unfinished work. `useConversationShare` does the reading, and the
 * builders below it are plain functions over its result. Both builders first deal with
 * conversations that aren't ready, through `withheld`, and then with answers still on their way.
 * They differ on failure: attention loses a single row, whereas the work list fails as a whole
 * unless just the profile is concerned.
 */
import { lookup } from '@corvel/i18n';
import { useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import type {
  ContactBook,
  ConversationEntry,
  ConversationStatus,
  PendingSendSummary,
} from '#shared/conversation';
import { conversationDisplayName } from '../../conversation/names';
import { type Answer, useAnswer } from '../../lib/use-answer';
import { type CardStatusView, useCardStatusView } from '../../settings/card-status-view';
import {
  type AttentionItem,
  actionOf,
  type ContinueItem,
  type ModuleState,
  type OverviewAbsence,
  type OverviewActions,
  type OverviewSectionState,
} from '../overview-model';

export interface ConversationShare {
  status: ConversationStatus;
  card: CardStatusView;
  book: Answer<ContactBook>;
  list: Answer<readonly ConversationEntry[]>;
  sends: Answer<readonly PendingSendSummary[]>;
  /** Whether a save of the own profile has no known outcome. */
  profileUnknown: Answer<boolean>;
}

export function useConversationShare(): ConversationShare {
  const status = useAtomValue(useRuntime().atoms.get('conversation.status'));
  // All four reads share this key, which is null unless the status is ready, so they belong to the
  // same revision of the conversations.
  const revision = status.kind === 'ready' ? status.revision : null;
  const { conversation } = cvlClient;
  const book = useAnswer<ContactBook>(revision, async () => {
    const read = await conversation.contacts();
    // A refused read becomes 'failed' here, so the builders have one value to test for and needn't
    // know the shape of the reply.
    return read.ok ? read.book : 'failed';
  });
  const list = useAnswer<readonly ConversationEntry[]>(revision, async () => {
    const read = await conversation.list();
    return read.ok ? read.conversations : 'failed';
  });
  const sends = useAnswer(revision, () => conversation.pendingSummary());
  const profileUnknown = useAnswer(revision, async () => {
    const read = await conversation.myProfile();
    // Unlike the reads above, a refused one gives false, not 'failed'. A profile that can't be
    // read therefore adds no row and doesn't hold up the others.
    return read.ok && read.saveUnknown;
  });
  return { status, card: useCardStatusView(), book, list, sends, profileUnknown };
}

const MODULE_STATES: Readonly<Record<ConversationStatus['kind'], ModuleState>> = {
  ready: 'enter',
  loading: 'unknown',
  'read-failed': 'unavailable',
  unavailable: 'unavailable',
  card: 'hidden',
  'pin-required': 'hidden',
};

export const conversationModuleState = ({ status }: ConversationShare): ModuleState =>
  MODULE_STATES[status.kind];

/** Why conversations that aren't ready have nothing to show. */
function withheld({ status: { kind }, card }: ConversationShare): OverviewAbsence {
  if (kind === 'loading') return { kind };
  if (kind === 'read-failed') return { kind: 'failed' };
  // The card's own title names the need when its pin isn't 'unavailable' and it isn't verified. In
  // the other cases, a verified card among them, the general text stands in.
  const isInReader = card.pin !== 'unavailable' && !card.verified;
  return { kind: 'restricted', need: lookup(isInReader ? card.title : 'overview.need-card') };
}

/**
 * Each row depends on its own read: if the contacts fail, the unread count is still shown. The
 * third row has no value at all, just a note.
 */
export function buildAttentionItems(
  share: ConversationShare,
  { openMessaging }: OverviewActions,
): OverviewSectionState<AttentionItem[]> {
  const { status, book, list } = share;
  if (status.kind !== 'ready') return withheld(share);
  // Both answers must be in before a row appears, even if one has already failed.
  if (book === null || list === null) return { kind: 'loading' };

  // The value is null, not 0, so that a failed read can't pass for an empty list.
  const failed = { value: null, note: lookup('overview.failed') };
  // False when the read failed, which lets `requests || failed` below pick the note. An empty list
  // still gives an object, so zero requests show as 0.
  const requests = book !== 'failed' && {
    value: book.incoming.length,
    unit: lookup('overview.attention.unit.requests'),
    action: actionOf('overview.attention.go-requests', () =>
      openMessaging({ kind: 'contacts', tab: 'incoming' }),
    ),
  };
  const unread = list !== 'failed' && {
    value: list.reduce((sum, entry) => sum + (entry.unread ?? 0), 0),
    unit: lookup('overview.attention.unit.unread'),
    action: actionOf('overview.attention.go-conv', () => openMessaging()),
  };
  return {
    kind: 'ready',
    data: [
      { key: 'requests', label: lookup('overview.attention.requests'), ...(requests || failed) },
      { key: 'unread', label: lookup('overview.attention.unread'), ...(unread || failed) },
      {
        key: 'marked',
        label: lookup('overview.attention.marked'),
        value: null,
        note: lookup('overview.not-provided'),
      },
    ],
    partial:
      book === 'failed' ||
      list === 'failed' ||
      book.refreshFailed ||
      list.some(({ unread }) => unread === null),
  };
}

/**
 * The final `||` turns a missing person, null or an empty name into undefined, the form in which
 * an item's `object` is left out.
 */
const nameOf = (person?: { remark: string | null; displayName: string | null }) =>
  (person && conversationDisplayName(person.remark, person.displayName)) || undefined;

/** Sends, requests and the profile, as far as they haven't settled. */
export function conversationWork(
  share: ConversationShare,
  actions: OverviewActions,
): OverviewSectionState<ContinueItem[]> {
  const { status, book, list, sends, profileUnknown } = share;
  if (status.kind !== 'ready') return withheld(share);
  // Loading is tested before failure, so a failed read shows as loading until the other three have
  // answered. From here on no answer is null.
  if (book === null || list === null || sends === null || profileUnknown === null) return { kind: 'loading' };
  if (book === 'failed' || list === 'failed' || sends === 'failed') return { kind: 'failed' };

  // One summary can give no row, one or two, hence flatMap. A conversation that isn't in the list
  // still gets its rows, just without a name.
  const items = sends.flatMap((send) =>
    sendItems(
      send,
      nameOf(list.find(({ conversationId }) => conversationId === send.conversationId)),
      actions,
    ),
  );
  // Requests with a known outcome aren't unfinished work, so an ordinary outgoing request adds
  // nothing. The prefix in the id keeps these rows apart from the sends, which carry ids of their
  // own.
  for (const contact of book.outgoing.filter(({ requestUnknown }) => requestUnknown)) {
    items.push({
      id: `request:${contact.userId}`,
      type: lookup('overview.attention.requests'),
      object: nameOf(contact),
      stage: lookup('conv.contacts.row.unknown'),
      tone: 'warning',
      action: actionOf('overview.continue.check', () =>
        actions.openMessaging({ kind: 'contacts', tab: 'outgoing' }),
      ),
    });
  }
  // Compared with true because the answer may also be 'failed', a non-empty string that would pass
  // a plain truth test and raise a row for a save nobody knows of.
  if (profileUnknown === true) {
    items.push({
      id: 'profile',
      type: lookup('settings.v12.item.profile'),
      stage: lookup('overview.task.profile-unknown'),
      tone: 'warning',
      action: actionOf('conv.profile.check', actions.openProfileSettings),
    });
  }
  return { kind: 'ready', data: items };
}

/**
 * Unknown and running sends of one conversation get separate rows, the warning first. With
 * `unknown` 2 and `sending` 1, the first row uses the counted text and the second the singular
 * one; both open the same conversation.
 */
function sendItems(
  { conversationId, unknown, sending }: PendingSendSummary,
  object: string | undefined,
  { openMessaging }: OverviewActions,
): ContinueItem[] {
  const type = lookup('nav.v12.messaging');
  const open = () => openMessaging({ kind: 'conversation', conversationId });
  const items: ContinueItem[] = [];
  if (unknown > 0) {
    const stage = lookup(unknown > 1 ? 'overview.task.unknown-count' : 'conv.status.unknown', {
      count: unknown,
    });
    const action = actionOf('overview.continue.check', open);
    items.push({ id: `unknown:${conversationId}`, type, object, stage, tone: 'warning', action });
  }
  if (sending > 0) {
    const stage = lookup(sending > 1 ? 'overview.task.sending-count' : 'conv.status.sending', {
      count: sending,
    });
    const action = actionOf('overview.continue.progress', open);
    items.push({ id: `sending:${conversationId}`, type, object, stage, action });
  }
  return items;
}
