/*
 * Brings the mailbox up to date with the message service in one pass: summaries first, then the
 * messages of each thread, then decryption and storing if a desk is there, and last the
 * confirmation of delivery. A message stays in its thread's inbox from fetching until it is on
 * disk, and the confirmation stops short of the lowest one still there. So whatever fails on the
 * way is not confirmed and is taken up again by a later pass. After waits the mailbox is compared
 * with the current one, because the account may have changed.
 */
import { log } from '@corvel/log';
import { coalesced } from '../order/coalesced';
import { MAX_PAGES } from './conversation-api';
import type { Desk, Mailbox, Mailboxes, Thread } from './mailbox';
import type { MessageClient, ServerMessage } from './message-client';
import type { MessageSends } from './message-sends';

export interface InboxSyncDeps {
  client: Pick<MessageClient, 'summaries' | 'messages' | 'confirmDelivered'>;
  mailboxes: Pick<Mailboxes, 'current' | 'desk' | 'hasCard'>;
  sends: Pick<MessageSends, 'settle'>;
  onChange(): void;
}

/** Fetches what is new, which needs no card; with one, decrypts and stores it; and confirms only what is stored. */
export class InboxSync {
  readonly sync = coalesced(() => this.pass());

  constructor(private readonly deps: InboxSyncDeps) {}

  private async pass(): Promise<void> {
    const { mailboxes, onChange } = this.deps;
    const mailbox = mailboxes.current();
    if (!mailbox) return;
    const isCurrent = () => mailbox === mailboxes.current();
    const { hasNews, isRead } = await this.readSummaries(mailbox);
    // Set anew by each pass; the later steps can only raise it.
    mailbox.isBehind = !isRead;
    const threads = isRead ? [...mailbox.threads.values()] : [];
    for (const thread of threads) await this.fetch(mailbox, thread);

    // Includes what earlier passes fetched but couldn't store, not only what this one brought.
    const waiting = threads.filter(({ inbox }) => inbox.size > 0);
    const desk = waiting.length > 0 && isCurrent() ? await mailboxes.desk() : null;
    const saves: Promise<void>[] = [];
    let hasDecrypted = false;
    for (const { summary, inbox } of waiting) {
      // Covers a missing desk, a desk of another account and one whose card has changed. The
      // messages stay in their inboxes.
      if (desk?.mailbox !== mailbox || !desk.isCurrent()) break;
      try {
        const taken = await takeIn(desk, summary.conversationId, [...inbox.values()]);
        hasDecrypted ||= taken.hasNews;
        saves.push(taken.saved);
      } catch (error) {
        log.warn('[conversation] new messages wait for their store', error);
      }
    }
    // Told before the writes are done, since a history also shows what isn't stored yet.
    if (hasNews || hasDecrypted) onChange();

    // The confirmations below depend on this: inboxes are emptied only as the saves settle.
    await Promise.all(saves);
    // Without a verified card they wait for it, and no further try would help.
    mailbox.isBehind ||= mailboxes.hasCard() && threads.some(({ inbox }) => inbox.size > 0);
    for (const thread of threads) if (isCurrent()) await this.confirm(mailbox, thread);
  }

  private async readSummaries(mailbox: Mailbox): Promise<{ hasNews: boolean; isRead: boolean }> {
    let hasNews = false;
    for (let pages = 0; pages < MAX_PAGES; pages++) {
      const page = await this.deps.client.summaries(mailbox.cursor);
      if (!page.ok || mailbox !== this.deps.mailboxes.current()) return { hasNews, isRead: false };
      const { records, syncCursor, nextCursor } = page.value;
      for (const summary of records) mailbox.learn(summary);
      hasNews ||= records.length > 0;
      // Moved on after each page, so a failure on the third page costs only that one: the next
      // pass goes on after the second.
      mailbox.cursor = syncCursor;
      if (nextCursor === null) break;
    }
    return { hasNews, isRead: true };
  }

  private async fetch(mailbox: Mailbox, thread: Thread): Promise<void> {
    const { client, mailboxes, sends } = this.deps;
    const { conversationId } = thread.summary;
    while (thread.fetched < thread.summary.lastSeq && mailbox === mailboxes.current()) {
      const afterSeq = thread.fetched;
      const page = await client.messages(conversationId, { afterSeq });
      mailbox.isBehind ||= !page.ok;
      // Dropping what isn't above `afterSeq` makes every round advance. A page with nothing new
      // ends the loop instead of repeating the same request.
      const messages = page.ok ? page.value.messages.filter(({ seq }) => seq > afterSeq) : [];
      if (messages.length === 0 || mailbox !== mailboxes.current()) return;
      for (const message of messages) thread.inbox.set(message.seq, message);
      thread.fetched = Math.max(...messages.map(({ seq }) => seq));
      sends.settle(mailbox, conversationId, messages);
    }
  }

  /** A failure is made good by the next pass. */
  private async confirm(mailbox: Mailbox, { summary, inbox, fetched }: Thread): Promise<void> {
    let upToSeq = fetched;
    // With 12 fetched and 9 and 11 still in the inbox, this gives min(12, 8, 10) = 8: message 10
    // is stored, but confirming it would cover 9 as well.
    for (const seq of inbox.keys()) upToSeq = Math.min(upToSeq, seq - 1);
    if (upToSeq <= summary.myDeliveredUpToSeq) return;
    const answer = await this.deps.client.confirmDelivered(summary.conversationId, upToSeq);
    if (answer.ok) mailbox.learn(answer.value);
    else mailbox.isBehind = true;
  }
}

/** Makes fetched messages readable. They leave the inbox once they are on disk, when `saved` settles. */
export async function takeIn(
  desk: Desk,
  conversationId: string,
  messages: readonly ServerMessage[],
): Promise<{ hasNews: boolean; saved: Promise<void> }> {
  const history = desk.historyOf(conversationId);
  const hasNews = await history.decrypt(messages, desk.crypto);
  // Not awaited here, and returned inside an object, so the caller can go on to the next thread
  // during the write. A failed save leaves the inbox as it was.
  const saved = history.save().then((isSaved) => {
    const inbox = desk.mailbox.threads.get(conversationId)?.inbox;
    if (isSaved) for (const { seq } of messages) inbox?.delete(seq);
  });
  return { hasNews, saved };
}
