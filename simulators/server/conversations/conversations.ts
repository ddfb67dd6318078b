/*
 * Keeps the conversations of two people, with the number of the last message and how far each
 * person has confirmed. Every write here goes through `save`, which stamps a new change number and
 * tells both people, so that a client asking by cursor finds the conversation again. Reads for a
 * caller go through `get`, which answers a stranger just as it answers an unknown id.
 */
import { randomUUID } from 'node:crypto';
import { Refusal } from '../frame/refusal';
import type { Collection, Store } from '../frame/store';
import { type Changes, otherOf, PAIR_INDEXES, type Pair, pairsOf } from './changes';
import type { Push } from './push';

export interface Conversation extends Pair {
  conversationId: string;
  relationshipId: string;
  /**
   * 0 while there is no message; the first one gets 1.
   */
  lastSeq: number;
  lastMessageAt: string | null;
  /** By user id: up to which message that person has confirmed. */
  delivered: Readonly<Record<string, number>>;
  syncRev: number;
}

export class Conversations {
  private readonly conversations: Collection<Conversation, keyof typeof PAIR_INDEXES>;

  constructor(
    private readonly store: Store,
    private readonly changes: Changes,
    private readonly push: Push,
  ) {
    this.conversations = store.collection<Conversation, keyof typeof PAIR_INDEXES>(
      'conversations',
      PAIR_INDEXES,
    );
  }

  /** Gives its id. */
  begin(userIds: readonly [string, string], relationshipId: string): string {
    const conversationId = randomUUID();
    this.save({ conversationId, relationshipId, userIds, lastSeq: 0, lastMessageAt: null, delivered: {} });
    return conversationId;
  }

  /** The other person; undefined where this one takes no part. */
  counterpart(conversationId: string, userId: string): string | undefined {
    const conversation = this.conversations.get(conversationId);
    return conversation?.userIds.includes(userId) ? otherOf(conversation, userId) : undefined;
  }

  /** Refuses whoever takes no part. */
  get(conversationId: string, userId: string): Readonly<Conversation> {
    if (!this.counterpart(conversationId, userId)) throw notFound('conversation');
    return this.conversations.get(conversationId)!;
  }

  of(userId: string): Readonly<Conversation>[] {
    return pairsOf(this.conversations, userId);
  }

  /** The mark never falls, and never passes the last message. */
  confirm(conversationId: string, userId: string, upToSeq: number): Readonly<Conversation> {
    const conversation = this.get(conversationId, userId);
    // With `lastSeq` 7 and a mark of 4, confirming 9 stores 7. Confirming 3 changes nothing, so it
    // takes no change number and sends no push.
    const mark = Math.min(upToSeq, conversation.lastSeq);
    if (mark <= (conversation.delivered[userId] ?? 0)) return conversation;
    return this.save({ ...conversation, delivered: { ...conversation.delivered, [userId]: mark } });
  }

  save(conversation: Omit<Conversation, 'syncRev'>): Readonly<Conversation> {
    // May stand before the write: `tell` only queues a microtask, which runs after this
    // synchronous code.
    this.push.tell(conversation.userIds, 'conversation-changed');
    return this.store.atomically(() => {
      // Number and record are written in one transaction, so neither is kept without the other.
      const changed = { ...conversation, syncRev: this.changes.next() };
      this.conversations.put(changed.conversationId, changed);
      return changed;
    });
  }
}

export function notFound(what: string): Refusal {
  return new Refusal(404, 'F51_CONVERSATION_NOT_FOUND', `there is no such ${what}`);
}
