/*
 * Reads conversations for display: the list with its last texts and unread counts, single
 * messages, and pages of a timeline. The stored history is the base of all three; a timeline page
 * may also ask the service, and the answer goes through takeIn into the history before the page is
 * cut from it. The list and the timeline wait on several reads, so both check at the end that
 * their mailbox or desk is still the current one, and otherwise give an empty list or NOT_READY.
 */
import { isCount } from '@corvel/contract';
import { log } from '@corvel/log';
import type { ConversationEntry, TimelineItem, TimelinePage } from '#shared/conversation';
import { compareTexts } from '../compare-texts';
import { takeIn } from './inbox-sync';
import { countBelow, type LocalMessage, type LocalMessages, recordAt, UNREADABLE } from './local-message';
import type { Desk, Mailboxes, Thread } from './mailbox';
import type { MessageClient, ServerMessage } from './message-client';
import type { MessageSends } from './message-sends';
import type { RelationshipView } from './relationship-client';
import { NOT_READY } from './results';

const PAGE_SIZE = 50;
/**
 * Takes the place of a missing beforeSeq, in the local count as in the request. It lies below
 * Number.MAX_SAFE_INTEGER, so comparisons with it stay exact.
 */
const NEWEST = 999_999_999_999_999;

export type ThreadEntry = Omit<ConversationEntry, 'displayName' | 'remark' | 'relationState'>;

export interface MessageReadsDeps {
  client: Pick<MessageClient, 'messages'>;
  mailboxes: Pick<Mailboxes, 'current' | 'desk'>;
  sends: Pick<MessageSends, 'settle' | 'pendingFor'>;
  relationshipOf(conversationId: string): RelationshipView | undefined;
  onChange(): void;
}

/** The list and the pages of the conversations. Once a conversation's file is open, its size costs nothing. */
export class MessageReads {
  constructor(private readonly deps: MessageReadsDeps) {}

  /** The latest first. */
  async list(): Promise<ThreadEntry[]> {
    const { mailboxes } = this.deps;
    const mailbox = mailboxes.current();
    const threads = [...(mailbox?.threads.values() ?? [])].filter(({ summary }) => summary.lastSeq > 0);
    if (!mailbox || threads.length === 0) return [];
    const desk = await mailboxes.desk();
    // A failed read costs only what depends on it: without marks the unread count is null, without
    // records the last text is too, but the entry stays in the list.
    const marks = await desk?.store.readMarksOf(mailbox.owner).catch(() => undefined);
    const entries = await Promise.all(
      threads.map(async (thread) => {
        const { conversationId } = thread.summary;
        const records = await desk
          ?.historyOf(conversationId)
          .records()
          .catch(() => undefined);
        // Marks that couldn't be read stay undefined, for "not known"; a conversation missing from
        // marks that were read counts from 0.
        const readMark = marks && (marks.get(conversationId) ?? 0);
        return entryOf(thread, this.counterpartOf(conversationId), records, readMark);
      }),
    );
    if (mailbox !== mailboxes.current()) return [];
    return entries.sort(
      (a, b) =>
        compareTexts(b.lastMessageAt ?? '', a.lastMessageAt ?? '') ||
        compareTexts(a.conversationId, b.conversationId),
    );
  }

  async markRead(conversationId: string, upToSeq: number): Promise<boolean> {
    const desk = isCount(upToSeq) && upToSeq > 0 ? await this.deps.mailboxes.desk() : null;
    if (!desk) return false;
    const { store, mailbox } = desk;
    try {
      // A mark that is already as high counts as success, without a write and without onChange.
      if (upToSeq <= ((await store.readMarksOf(mailbox.owner)).get(conversationId) ?? 0)) return true;
      await store.markRead(mailbox.owner, conversationId, upToSeq);
    } catch (error) {
      log.warn('[conversation] a read mark could not be stored', error);
      return false;
    }
    this.deps.onChange();
    return true;
  }

  async timeline(
    conversationId: string,
    { beforeSeq, limit = PAGE_SIZE }: { beforeSeq?: number; limit?: number } = {},
  ): Promise<TimelinePage> {
    const desk = await this.deps.mailboxes.desk();
    if (!desk) return NOT_READY;
    try {
      const page = await this.readPage(desk, conversationId, beforeSeq, Math.min(Math.max(limit, 1), 100));
      return desk.isCurrent() ? page : NOT_READY;
    } catch (error) {
      log.warn('[conversation] a page could not be read', error);
      return NOT_READY;
    }
  }

  /** Undefined for one that isn't known here. */
  async message(conversationId: string, seq: number): Promise<LocalMessage | undefined> {
    const desk = await this.deps.mailboxes.desk();
    const records = await desk
      ?.historyOf(conversationId)
      .records()
      .catch(() => null);
    const record = recordAt(records ?? [], seq);
    return record && shownBeside(this.counterpartOf(conversationId), record);
  }

  /** For a conversation without a relationship only the list of conversations tells. */
  private counterpartOf(conversationId: string): string {
    const { relationshipOf, mailboxes } = this.deps;
    const thread = mailboxes.current()?.threads.get(conversationId);
    return relationshipOf(conversationId)?.counterpart.userId ?? thread?.summary.counterpartUserId ?? '';
  }

  private async readPage(desk: Desk, conversationId: string, beforeSeq: number | undefined, size: number) {
    const { client, sends, onChange } = this.deps;
    const thread = desk.mailbox.threads.get(conversationId);
    const bound = beforeSeq ?? NEWEST;
    // Takes the messages in first, then cuts the page from the stored records, so both sources
    // give one list. With records 1 to 120, a bound of 101 and a size of 50, end is 100 and the
    // slice holds 51 to 100.
    const pageWith = async (messages: readonly ServerMessage[]) => {
      // The list may show more now.
      if ((await takeIn(desk, conversationId, messages)).hasNews && beforeSeq === undefined) onChange();
      const records = await desk.historyOf(conversationId).records();
      const end = countBelow(records, bound);
      return records.slice(Math.max(0, end - size), end);
    };

    let page = await pageWith(beforeSeq === undefined ? [...(thread?.inbox.values() ?? [])] : []);
    // Only the newest page can do without the service: an older one has no lastSeq to be measured
    // against. A placeholder that may yet open also forces the request. If that request fails, the
    // local page is given with complete still false.
    let complete =
      beforeSeq === undefined &&
      thread !== undefined &&
      isWhole(page, thread.summary.lastSeq, size) &&
      !page.some((record) => desk.crypto.mayYetOpen(record));
    /** The number of the oldest message that there is. */
    let oldest = 1;
    if (!complete) {
      const answer = await client.messages(conversationId, { beforeSeq: bound }, size);
      if (!desk.isCurrent()) return NOT_READY;
      if (answer.ok) {
        const { messages, hasMore } = answer.value;
        page = await pageWith(messages);
        complete = true;
        // With no more on the service, its first message is the oldest there is, so hasMore turns
        // false once the page starts there, even above 1. An empty answer gives the bound, which
        // no record of the page reaches.
        if (!hasMore) oldest = messages[0]?.seq ?? bound;
      }
    }

    // Has to come before pendingFor, which would otherwise still list unknown sends that this page
    // proves to have arrived.
    sends.settle(desk.mailbox, conversationId, page);
    // A send still in state "sending" stays open after settle, so its own message on the page has
    // to hide it here.
    const shown = new Set(page.flatMap(({ fromMe, clientMessageId }) => (fromMe ? clientMessageId : [])));
    const deliveredUpToSeq = thread?.summary.peerDeliveredUpToSeq ?? 0;
    const counterpart = this.counterpartOf(conversationId);
    return {
      ok: true as const,
      items: page.map((record) => itemOf(shownBeside(counterpart, record), deliveredUpToSeq)),
      hasMore: (page[0]?.seq ?? 0) > oldest,
      complete,
      pending: sends.pendingFor(conversationId).filter(({ clientMessageId }) => !shown.has(clientMessageId)),
    };
  }
}

/** Whether these are the newest messages, without a hole: the owner's other computer may have taken some. */
function isWhole(page: LocalMessages, lastSeq: number, size: number): boolean {
  // For a newest of 120 and a size of 50, the page must hold 50 records starting at 71. If 100 is
  // missing and 70 has moved in, the length still fits but the start doesn't. A short conversation
  // has to start at 1.
  const newest = page.at(-1)?.seq ?? 0;
  const first = Math.max(1, newest - size + 1);
  return newest >= lastSeq && page.length === newest - first + 1 && (page[0]?.seq ?? 1) === first;
}

/**
 * A message opens only under its true sender, but which person a conversation is with is the service's word. Where the
 * two differ nothing is shown: it would stand under another's name. It is kept as it is, since that word can change.
 */
function shownBeside(counterpart: string, record: LocalMessage): LocalMessage {
  return record.fromMe || record.senderUserId === counterpart ? record : { ...record, ...UNREADABLE };
}

/**
 * Only name, ext and size of a file are passed on; its attachment id and key id stay behind.
 */
function itemOf(record: LocalMessage, deliveredUpToSeq: number): TimelineItem {
  const { seq, messageId, fromMe, createdAt, kind = 'text', text, file } = record;
  return {
    ...{ seq, messageId, fromMe, createdAt, kind, text },
    file: file ? { name: file.name, ext: file.ext, size: file.size } : null,
    delivered: fromMe ? seq <= deliveredUpToSeq : null,
  };
}

function entryOf(
  thread: Thread,
  counterpartUserId: string,
  records: LocalMessages | undefined,
  readMark: number | undefined,
): ThreadEntry {
  const { conversationId, relationshipId, lastSeq, lastMessageAt } = thread.summary;
  const last = records && recordAt(records, lastSeq);
  const latest = last && shownBeside(counterpartUserId, last);
  return {
    ...{ conversationId, relationshipId, counterpartUserId, lastSeq, lastMessageAt },
    lastText: latest?.text ?? null,
    lastFromMe: latest?.fromMe ?? null,
    unread: records && readMark !== undefined ? unreadOf(thread, records, readMark) : null,
  };
}

function unreadOf({ summary, inbox }: Thread, records: LocalMessages, readMark: number): number | null {
  // When neither the records nor the inbox has the latest message, a count would come out too low,
  // so null says that it isn't known.
  if ((records.at(-1)?.seq ?? 0) < summary.lastSeq && !inbox.has(summary.lastSeq)) return null;
  // A message can be in both lists, so the numbers are counted as a set. With a read mark of 5,
  // records 4 to 8 and an inbox of 8 and 9, all received, that is 6, 7, 8 and 9: four unread. The
  // inbox isn't cut at the mark beforehand, hence the second check of seq.
  const newer = [...records.slice(countBelow(records, readMark + 1)), ...inbox.values()];
  return new Set(newer.filter(({ seq, fromMe }) => seq > readMark && !fromMe).map(({ seq }) => seq)).size;
}
