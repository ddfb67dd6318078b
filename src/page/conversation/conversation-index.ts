/*
 * Joins the contact book and the conversation list into one map by conversation id, then turns
 * that map into the rows of a list. Contacts go in first with empty message fields, and
 * conversation entries overwrite them, falling back to the contact for a missing name or relation
 * state. The rows are filtered and sorted from the map on each call, with the open conversation
 * and the search text as inputs.
 */
import { lookup } from '@corvel/i18n';
import type { ContactBook, ConversationEntry } from '#shared/conversation';
import { conversationDisplayName } from './names';
import { formatListTime } from './times';

export interface ConversationIndexEntry
  extends Pick<
    ConversationEntry,
    | 'conversationId'
    | 'counterpartUserId'
    | 'relationState'
    | 'lastSeq'
    | 'lastText'
    | 'lastFromMe'
    | 'lastMessageAt'
    | 'unread'
  > {
  name: string;
}

export type ConversationIndex = ReadonlyMap<string, ConversationIndexEntry>;

export interface ConversationRow {
  id: string;
  name: string;
  avatarSrc?: string;
  summary: string;
  time: string;
  unread: boolean;
  unreadCount?: number;
}

const NO_MESSAGES = { lastSeq: 0, lastText: null, lastFromMe: null, lastMessageAt: null, unread: null };

/** Every conversation that can be opened, also those of contacts to whom nothing was written yet. */
export function buildConversationIndex(
  conversations: readonly ConversationEntry[],
  book: ContactBook | null,
): ConversationIndex {
  const index = new Map<string, ConversationIndexEntry>();
  // Ended contacts come last, so they win if two contacts carry the same conversation id. Without
  // a book the index holds the conversations alone.
  for (const contact of book ? [...book.contacts, ...book.ended] : []) {
    const { conversationId, userId, remark, displayName, handle, state } = contact;
    if (conversationId === null) continue;
    const name = conversationDisplayName(remark, displayName, handle);
    index.set(conversationId, {
      conversationId,
      counterpartUserId: userId,
      name,
      relationState: state,
      ...NO_MESSAGES,
    });
  }
  for (const entry of conversations) {
    const known = index.get(entry.conversationId);
    // `||` lets an empty name fall back to the contact's, while `??` replaces only a missing
    // relation state.
    index.set(entry.conversationId, {
      ...entry,
      name: conversationDisplayName(entry.remark, entry.displayName) || (known?.name ?? ''),
      relationState: entry.relationState ?? known?.relationState ?? null,
    });
  }
  return index;
}

/** Sorts after every time. */
const NOT_YET = '~';

/** The latest first. A conversation without messages is listed only while it is open, above the others. */
export function buildConversationRows(
  index: ConversationIndex,
  selectedId: string | null,
  query: string,
  now: Date,
): ConversationRow[] {
  // A blank query becomes '', which every name includes, so nothing is filtered out.
  const wanted = query.trim().toLowerCase();
  return [...index.values()]
    .filter(({ conversationId, lastMessageAt }) => lastMessageAt !== null || conversationId === selectedId)
    .filter(({ name }) => name.toLowerCase().includes(wanted))
    .sort((a, b) => {
      // Times are compared as strings. For a = '2' and b = '1' the result is 0 - 1 = -1, so the
      // later one comes first; equal times give 0 and keep the order of the index.
      const [first, second] = [a.lastMessageAt ?? NOT_YET, b.lastMessageAt ?? NOT_YET];
      return Number(first < second) - Number(first > second);
    })
    .map(({ conversationId, name, lastText, lastFromMe, lastMessageAt, unread }) => ({
      id: conversationId,
      name,
      summary:
        lastText !== null && lastFromMe ? lookup('conv.summary.mine', { text: lastText }) : (lastText ?? ''),
      time: formatListTime(lastMessageAt, now),
      unread: Boolean(unread),
      ...(unread ? { unreadCount: unread } : {}),
    }));
}
