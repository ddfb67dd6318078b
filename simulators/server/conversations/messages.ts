/*
 * Stores the messages of a conversation under consecutive numbers and reads them back in pages.
 * `send` first looks for an earlier message with the same client id, then checks the relationship,
 * the key and the attachment, and at last writes the message together with the conversation's new
 * `lastSeq`. Paging relies on that pair: each number from 1 to `lastSeq` has its message.
 */
import { randomUUID } from 'node:crypto';
import { Refusal } from '../frame/refusal';
import type { Collection, Store } from '../frame/store';
import type { Keys } from '../keys/keys';
import { type Attachments, unavailable } from './attachments';
import type { Conversation, Conversations } from './conversations';
import { notActive, type Relationships } from './relationships';

export interface NewMessage {
  clientMessageId: string;
  suite: string;
  ciphertext: string;
  keyId: string;
  kind: 'text' | 'file';
  attachmentId?: string;
}

export interface Message extends NewMessage {
  seq: number;
  messageId: string;
  conversationId: string;
  senderUserId: string;
  createdAt: string;
}

export interface MessagesAsked {
  limit: number;
  afterSeq?: number;
  beforeSeq?: number;
}

/**
 * What a repeat must match. The client id is missing here because the stored message was found by
 * it.
 */
const CONTENTS = ['suite', 'ciphertext', 'keyId', 'kind', 'attachmentId'] as const;

export class Messages {
  /** By conversation id and number. */
  private readonly messages: Collection<Message, 'send'>;

  constructor(
    private readonly store: Store,
    private readonly now: () => number,
    private readonly areas: {
      conversations: Conversations;
      relationships: Relationships;
      attachments: Attachments;
      keys: Keys;
    },
  ) {
    this.messages = store.collection('messages', {
      send: (message: Message) =>
        `${message.conversationId} ${message.senderUserId} ${message.clientMessageId}`,
    });
  }

  /** The oldest above `afterSeq`, else the newest below `beforeSeq`; in ascending order either way. */
  page({ conversationId, lastSeq }: Conversation, { limit, afterSeq, beforeSeq = Infinity }: MessagesAsked) {
    // With `lastSeq` 50 and limit 10, `afterSeq` 30 gives 31 to 40, no bound gives 41 to 50, and
    // `beforeSeq` 6 gives 1 to 5. With `afterSeq` 50 the range is empty.
    const last = Math.min(lastSeq, afterSeq === undefined ? beforeSeq - 1 : afterSeq + limit);
    const first = afterSeq === undefined ? Math.max(1, last - limit + 1) : afterSeq + 1;
    const messages: Message[] = [];
    // The lookup can't miss, as numbers have no gaps.
    for (let seq = first; seq <= last; seq++) messages.push(this.messages.get(`${conversationId} ${seq}`)!);
    return { messages, hasMore: afterSeq === undefined ? first > 1 : last < lastSeq, lastSeq };
  }

  byClientId(conversationId: string, userId: string, clientMessageId: string): Readonly<Message> | undefined {
    return this.messages.first('send', `${conversationId} ${userId} ${clientMessageId}`);
  }

  /** A repeat, however late, gets what was stored. */
  send(conversation: Conversation, senderUserId: string, sent: NewMessage) {
    const { conversationId } = conversation;
    const known = this.byClientId(conversationId, senderUserId, sent.clientMessageId);
    if (known && CONTENTS.some((field) => known[field] !== sent[field])) {
      throw new Refusal(409, 'F51_CONVERSATION_MESSAGE_CONFLICT', 'this id belongs to another message');
    }
    // Stands before the checks, so a repeat still gets its message after the relationship has
    // ended or a key has gone stale.
    if (known) return { outcome: 'replayed', message: known };
    this.check(conversation, senderUserId, sent);

    // Nothing from here to the write awaits, so no other message can take this number in between.
    const seq = conversation.lastSeq + 1;
    const createdAt = new Date(this.now()).toISOString();
    const message = { ...sent, seq, messageId: randomUUID(), conversationId, senderUserId, createdAt };
    // A message without the raised `lastSeq` would be overwritten by the next one; a raised
    // `lastSeq` without its message would leave a hole in the pages.
    this.store.atomically(() => {
      this.messages.put(`${conversationId} ${seq}`, message);
      this.areas.conversations.save({ ...conversation, lastSeq: seq, lastMessageAt: createdAt });
    });
    return { outcome: 'stored', message };
  }

  private check(conversation: Conversation, userId: string, { keyId, kind, attachmentId }: NewMessage): void {
    const { relationships, attachments, keys } = this.areas;
    // True if just one of the two holds: a file without an attachment, or a text with one.
    if ((kind === 'file') !== (attachmentId !== undefined)) {
      throw new Refusal(400, 'F51_CONVERSATION_MESSAGE_INVALID', 'a file has an attachment, a text has none');
    }
    const peerId = relationships.contactOf(conversation.relationshipId, userId);
    if (!peerId) throw notActive();
    // Both cards must be able to load the key. The sender's comes first, so if both fail the
    // sender hears about their own.
    if (!keys.canLoad(keyId, userId)) {
      throw new Refusal(409, 'F51_CONVERSATION_KEY_STALE', 'your card cannot load this key');
    }
    if (!keys.canLoad(keyId, peerId)) {
      throw new Refusal(
        409,
        'F51_CONVERSATION_PEER_KEY_UNAVAILABLE',
        "the other's card cannot load this key",
      );
    }
    if (attachmentId === undefined) return;
    if (!attachments.uploadOf({ ...conversation, attachmentId, userId }).isComplete) throw unavailable();
  }
}
