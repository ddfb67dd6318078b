/*
 * Answers requests about conversations, their messages and their attachments. Apart from the list
 * of conversations and the lookup by client id, which search by the caller's own id, each handler
 * first has the conversation fetched for the caller, which refuses anyone who takes no part.
 * Stored records are then turned into the caller's view. An attachment is begun, filled chunk by
 * chunk and completed, and only then can a message of kind "file" name it.
 */
import { z } from 'zod';
import type { Caller } from '../account/sessions';
import { bytes, type Endpoint, endpoint, nothing } from '../frame/endpoint';
import type { World } from '../world';
import { changedSince, otherOf } from './changes';
import { type Conversation, notFound } from './conversations';
import { changesAsked, count, cursors, id, limit } from './fields';
import type { Message } from './messages';

/** A file of 1 GiB with its header and tail. */
const ATTACHMENT_MAX_BYTES = 2 ** 30 + 64 + 4096;

/**
 * 32 bytes as 64 hex digits, in lower case only.
 */
const sm3 = z.string().regex(/^[0-9a-f]{64}$/);
const inConversation = z.object({ conversationId: z.string() });
const ofAttachment = inConversation.extend({ attachmentId: z.string() });
/**
 * The index arrives as text in the path; `count` makes it a whole number from 0 up.
 */
const ofChunk = ofAttachment.extend({ index: count });

const summary = z.object({
  conversationId: z.string(),
  relationshipId: z.string(),
  counterpartUserId: z.string(),
  lastSeq: z.number(),
  lastMessageAt: z.string().nullable(),
  myDeliveredUpToSeq: z.number(),
  peerDeliveredUpToSeq: z.number(),
});
/**
 * Serves both as the body of a new message and as the base of the answer below. It doesn't tie
 * `attachmentId` to `kind`: a "file" without an attachment passes here and is refused by
 * `Messages`, with the same code as an invalid body.
 */
const sent = z.object({
  clientMessageId: id,
  suite: id,
  ciphertext: z.string().regex(/^[\w-]{1,65536}$/),
  keyId: z.string().regex(/^[0-9a-f]{32}$/),
  kind: z.enum(['text', 'file']),
  attachmentId: id.optional(),
});
const message = sent.extend({
  seq: z.number(),
  messageId: z.string(),
  conversationId: z.string(),
  senderUserId: z.string(),
  fromMe: z.boolean(),
  createdAt: z.string(),
});

function summaryOf(conversation: Conversation, { userId }: Caller): z.input<typeof summary> {
  const counterpartUserId = otherOf(conversation, userId);
  // Whoever has confirmed nothing yet has no entry in `delivered`, and so counts as 0.
  const { [userId]: mine = 0, [counterpartUserId]: theirs = 0 } = conversation.delivered;
  return { ...conversation, counterpartUserId, myDeliveredUpToSeq: mine, peerDeliveredUpToSeq: theirs };
}

/**
 * The same stored message reads `fromMe` true for its sender and false for the other person.
 */
function viewOf(stored: Message, { userId }: Caller): z.input<typeof message> {
  return { ...stored, fromMe: stored.senderUserId === userId };
}

export function messageEndpoints({ conversations, messages, attachments }: World): Endpoint[] {
  /** What the path names, with the caller, who must take part. */
  function named<Params extends { conversationId: string }>(params: Params, { userId }: Caller) {
    // Called for its refusal alone; the result isn't needed. The attachment handlers call `named`
    // before they touch an attachment, so a stranger can neither read nor write one.
    conversations.get(params.conversationId, userId);
    return { ...params, userId };
  }

  return [
    endpoint({
      method: 'GET',
      path: '/conversations',
      needs: 'session',
      query: changesAsked,
      answer: z.object({ conversations: z.array(summary), ...cursors }),
      // A conversation comes up again after each new message and each raised mark, since both give
      // it a higher `syncRev`.
      handle: ({ query, caller }) => {
        const { records, ...rest } = changedSince(conversations.of(caller.userId), query);
        return { conversations: records.map((record) => summaryOf(record, caller)), ...rest };
      },
    }),
    endpoint({
      method: 'GET',
      path: '/conversations/:conversationId/messages',
      needs: 'session',
      params: inConversation,
      query: z
        .object({ limit, afterSeq: count.optional(), beforeSeq: count.optional() })
        .refine(
          ({ afterSeq, beforeSeq }) => afterSeq === undefined || beforeSeq === undefined,
          'one bound only',
        ),
      answer: z.object({ messages: z.array(message), hasMore: z.boolean(), lastSeq: z.number() }),
      handle: ({ params, query, caller }) => {
        // At most one bound gets this far. `afterSeq` reads forwards, `beforeSeq` backwards, and
        // with neither the page holds the newest messages.
        const page = messages.page(conversations.get(params.conversationId, caller.userId), query);
        return { ...page, messages: page.messages.map((stored) => viewOf(stored, caller)) };
      },
    }),
    endpoint({
      method: 'POST',
      path: '/conversations/:conversationId/messages',
      needs: 'card',
      params: inConversation,
      body: sent,
      invalid: 'F51_CONVERSATION_MESSAGE_INVALID',
      answer: z.object({ outcome: z.string(), message }),
      handle: ({ params, body, caller }) => {
        // Read afresh for every message, because `send` derives the next number from its
        // `lastSeq`.
        const conversation = conversations.get(params.conversationId, caller.userId);
        const result = messages.send(conversation, caller.userId, body);
        return { outcome: result.outcome, message: viewOf(result.message, caller) };
      },
    }),
    endpoint({
      method: 'GET',
      path: '/conversations/:conversationId/messages/by-client-id/:clientMessageId',
      needs: 'session',
      params: inConversation.extend({ clientMessageId: z.string() }),
      answer: z.object({ message }),
      handle: ({ params, caller }) => {
        // Needs no check of who takes part: the sender's id belongs to the key, so callers find
        // only messages they sent themselves.
        const stored = messages.byClientId(params.conversationId, caller.userId, params.clientMessageId);
        if (!stored) throw notFound('message');
        return { message: viewOf(stored, caller) };
      },
    }),
    endpoint({
      method: 'POST',
      path: '/conversations/:conversationId/delivered',
      needs: 'session',
      params: inConversation,
      body: z.object({ upToSeq: z.number().int().min(0) }),
      answer: z.object({ conversation: summary }),
      // The answer shows the mark as stored, which may be lower than the one asked for, or higher
      // if an earlier call went further.
      handle: ({ params, body, caller }) => ({
        conversation: summaryOf(
          conversations.confirm(params.conversationId, caller.userId, body.upToSeq),
          caller,
        ),
      }),
    }),
    endpoint({
      method: 'POST',
      path: '/conversations/:conversationId/attachments',
      needs: 'session',
      params: inConversation,
      body: z.object({ ciphertextSize: z.number().int().min(1).max(ATTACHMENT_MAX_BYTES), cipherSm3: sm3 }),
      answer: z.object({ attachmentId: z.string(), chunkSize: z.number(), totalChunks: z.number() }),
      // The caller's id goes along with the conversation's, so the attachment is begun in that
      // person's name.
      handle: ({ params, body, caller }) => attachments.begin({ ...named(params, caller), ...body }),
    }),
    endpoint({
      method: 'PUT',
      path: '/conversations/:conversationId/attachments/:attachmentId/chunk/:index',
      needs: 'session',
      params: ofChunk,
      body: bytes,
      answer: nothing,
      handle: async ({ params, body, caller }) => {
        await attachments.putChunk(named(params, caller), params.index, body);
        return {};
      },
    }),
    endpoint({
      method: 'POST',
      path: '/conversations/:conversationId/attachments/:attachmentId/complete',
      needs: 'session',
      params: ofAttachment,
      body: z.object({ finalSm3: sm3 }),
      answer: nothing,
      // The hash comes with the last step, once the chunks are there, and the empty answer waits
      // until `complete` has finished.
      handle: async ({ params, body, caller }) => {
        await attachments.complete(named(params, caller), body.finalSm3);
        return {};
      },
    }),
    endpoint({
      method: 'GET',
      path: '/conversations/:conversationId/attachments/:attachmentId/chunk/:index',
      needs: 'session',
      params: ofChunk,
      answer: bytes,
      handle: ({ params, caller }) => attachments.chunk(named(params, caller), params.index),
    }),
  ];
}
