/*
 * Speaks to the message service: conversations, their messages, keys and attachments. Each method
 * builds a path, sends the request through the helpers of `ConversationApi`, and gives them a
 * function that turns the raw answer into a typed value. Messages pass through `messageOf` and
 * conversations through `summaryOf`, so the same rules hold however a record arrives. Fields the
 * program can't do without are demanded, while others fall back to null, 0 or another default. An
 * attachment goes through init, its chunks and then completion, with the chunk size set by the
 * service.
 */
import { answerField, isCount, isToken, recordOf } from '@corvel/contract';
import type { MessageKind } from '#shared/conversation';
import { MIB } from '#shared/storage-sizes';
import {
  type Answer,
  api,
  ConversationApi,
  type Fields,
  listOf,
  PAGE_LIMIT,
  type SyncPage,
  textOrNull,
  tokenOrNull,
} from './conversation-api';

/** Twice what a hundred of the longest texts take. */
const MESSAGE_PAGE_MAX_BYTES = 8 * MIB;
/**
 * Bounds both the chunk size accepted from the service and the bytes read for one chunk, so a
 * chunk of any accepted size can also be fetched. Change one use and the other must follow.
 */
const CHUNK_MAX_BYTES = 64 * MIB;

/**
 * Comes from the sync and from a confirmation alike. `Mailbox.learn` merges it into what is known.
 */
export interface ConversationSummary {
  conversationId: string;
  relationshipId: string | null;
  counterpartUserId: string;
  /** 0 before the first message. */
  lastSeq: number;
  lastMessageAt: string | null;
  /**
   * How far this account has confirmed, counted in `seq`. A new thread starts fetching after this
   * number.
   */
  myDeliveredUpToSeq: number;
  peerDeliveredUpToSeq: number;
}

/** What the service can tell of a message. */
export interface MessageHead {
  seq: number;
  messageId: string;
  fromMe: boolean;
  senderUserId: string;
  clientMessageId: string;
  createdAt: string;
  kind: MessageKind;
}

/**
 * The message still sealed. `suite`, `keyId` and `attachmentId` are null when the service sent
 * nothing usable, so a reader must expect gaps.
 */
export interface ServerMessage extends MessageHead {
  suite: string | null;
  keyId: string | null;
  ciphertext: string;
  attachmentId: string | null;
}

export interface MessagePage {
  messages: ServerMessage[];
  hasMore: boolean;
  lastSeq: number;
}

export interface MessageInput {
  clientMessageId: string;
  suite: string;
  ciphertext: string;
  keyId: string;
  kind: MessageKind;
  attachmentId?: string;
}

export interface AttachmentPlan {
  attachmentId: string;
  chunkSize: number;
  totalChunks: number;
}

export class MessageClient extends ConversationApi {
  summaries(cursor: string): Answer<SyncPage<ConversationSummary>> {
    return this.readChanges(api`/conversations`, cursor, 'conversations', summaryOf);
  }

  /**
   * Reads one page on one side of a number: after it to catch up, before it to go back. The bound
   * itself is not part of the page that is asked for.
   */
  messages(
    conversationId: string,
    bound: { afterSeq: number } | { beforeSeq: number },
    limit = PAGE_LIMIT,
  ): Answer<MessagePage> {
    const from = 'afterSeq' in bound ? `afterSeq=${bound.afterSeq}` : `beforeSeq=${bound.beforeSeq}`;
    const path = api`/conversations/${conversationId}/messages?limit=${limit}`;
    // `messageOf` can be handed to `map` as it is, because it is an arrow function in a field and
    // keeps its `this`. One message without a required field fails the page.
    const pageOf = ({ messages, hasMore, lastSeq }: Fields) => ({
      messages: listOf(messages).map(this.messageOf),
      hasMore: hasMore === true,
      lastSeq: countOr0(lastSeq),
    });
    return this.read(`${path}&${from}`, pageOf, MESSAGE_PAGE_MAX_BYTES);
  }

  /** A file's message too. */
  sendText(conversationId: string, input: MessageInput): Answer<ServerMessage> {
    return this.signed('POST', api`/conversations/${conversationId}/messages`, input, (answer) => {
      // Only the presence of an outcome is checked; its value is not passed on.
      if (!answer.outcome) throw new Error('bad send response');
      return this.messageOf(recordOf(answer.message));
    });
  }

  /**
   * Finds a message by the id its sender chose, so a send whose answer was lost can be looked up
   * without its `seq` or `messageId`.
   */
  byClientId(conversationId: string, clientMessageId: string): Answer<ServerMessage> {
    const path = api`/conversations/${conversationId}/messages/by-client-id/${clientMessageId}`;
    return this.read(path, ({ message }) => this.messageOf(recordOf(message)));
  }

  /**
   * Confirms everything up to and including that number, so the caller must have stored all of it.
   * The answer is the conversation's new summary.
   */
  confirmDelivered(conversationId: string, upToSeq: number): Answer<ConversationSummary> {
    return this.post(api`/conversations/${conversationId}/delivered`, { upToSeq }, ({ conversation }) =>
      summaryOf(recordOf(conversation)),
    );
  }

  /**
   * The keys are handed on as `unknown`: their form is not checked here, and the caller must do so
   * before using them. An absent one becomes null.
   */
  conversationKeys(conversationId: string): Answer<{ me: unknown; peer: unknown }> {
    return this.read(api`/conversations/${conversationId}/keys`, ({ me = null, peer = null }) => ({
      me,
      peer,
    }));
  }

  initAttachment(
    conversationId: string,
    input: { ciphertextSize: number; cipherSm3: string },
  ): Answer<AttachmentPlan> {
    return this.post(api`/conversations/${conversationId}/attachments`, input, (answer) => {
      const chunkSize = answerField(answer, 'chunkSize', isChunkSize);
      // Worked out here and compared with the service's count. With 10 MiB of ciphertext and
      // chunks of 4 MiB it is 3, so an answer of 2 or 4 is refused.
      const totalChunks = Math.ceil(input.ciphertextSize / chunkSize);
      // With fewer, a file that nobody can open would count as sent.
      if (answer.totalChunks !== totalChunks) throw new Error('bad init response');
      return { attachmentId: answerField(answer, 'attachmentId', isToken), chunkSize, totalChunks };
    });
  }

  putAttachmentChunk(
    conversationId: string,
    attachmentId: string,
    index: number,
    bytes: Uint8Array,
  ): Answer<void> {
    return this.call('PUT', chunkPath(conversationId, attachmentId, index), bytes, false, () => undefined);
  }

  completeAttachment(conversationId: string, attachmentId: string, finalSm3: string): Answer<void> {
    const path = api`/conversations/${conversationId}/attachments/${attachmentId}/complete`;
    return this.post(path, { finalSm3 }, () => undefined);
  }

  /**
   * Gives the raw bytes, still encrypted, and checks neither their length nor their hash against
   * the attachment.
   */
  getAttachmentChunk(conversationId: string, attachmentId: string, index: number): Answer<Uint8Array> {
    return this.readBytes(chunkPath(conversationId, attachmentId, index), CHUNK_MAX_BYTES);
  }

  attachmentManifest(
    conversationId: string,
    attachmentId: string,
  ): Answer<{ state: string; uploadedChunks: number[] }> {
    const path = api`/conversations/${conversationId}/attachments/${attachmentId}/manifest`;
    // Entries that aren't counts are dropped, so such a chunk reads as not uploaded. A missing
    // list counts as empty, and a state that can't be read as `unknown`.
    return this.read(path, ({ state, uploadedChunks = [] }) => ({
      state: tokenOrNull(state) ?? 'unknown',
      uploadedChunks: (uploadedChunks as unknown[]).filter(isCount),
    }));
  }

  /** What its sender has chosen is read leniently: one odd message must not cost the whole page. */
  private readonly messageOf = (record: Fields): ServerMessage => {
    // Taken first because `fromMe` is derived from it, by comparison with the user of the session
    // at the time of reading.
    const senderUserId = answerField(record, 'senderUserId', isToken);
    return {
      seq: answerField(record, 'seq', isCount),
      messageId: answerField(record, 'messageId', isToken),
      // The message only opens under its sender's id, so the service can't give it to another.
      fromMe: senderUserId === this.options.session()?.userId,
      senderUserId,
      clientMessageId: textOrNull(record.clientMessageId) ?? '',
      createdAt: answerField(record, 'createdAt', isToken),
      kind: record.kind === 'file' ? 'file' : 'text',
      suite: tokenOrNull(record.suite),
      keyId: tokenOrNull(record.keyId),
      ciphertext: textOrNull(record.ciphertext) ?? '',
      attachmentId: tokenOrNull(record.attachmentId),
    };
  };
}

/**
 * Whole range from 1 to `CHUNK_MAX_BYTES`, both included. Zero has to be refused, as
 * `initAttachment` divides by this number.
 */
export function isChunkSize(value: unknown): value is number {
  return isCount(value) && value > 0 && value <= CHUNK_MAX_BYTES;
}

/**
 * Shared by upload and download, so both address a chunk in the same way.
 */
function chunkPath(conversationId: string, attachmentId: string, index: number): string {
  return api`/conversations/${conversationId}/attachments/${attachmentId}/chunk/${index}`;
}

/**
 * A 0 in place of an odd number does no harm to a known thread, because `Mailbox.learn` keeps the
 * larger value.
 */
function countOr0(value: unknown): number {
  return isCount(value) ? value : 0;
}

/**
 * Only the two ids are demanded. A conversation without messages, and so without a last time, is
 * still a valid summary.
 */
function summaryOf(record: Fields): ConversationSummary {
  return {
    conversationId: answerField(record, 'conversationId', isToken),
    relationshipId: tokenOrNull(record.relationshipId),
    counterpartUserId: answerField(record, 'counterpartUserId', isToken),
    lastSeq: countOr0(record.lastSeq),
    lastMessageAt: tokenOrNull(record.lastMessageAt),
    myDeliveredUpToSeq: countOr0(record.myDeliveredUpToSeq),
    peerDeliveredUpToSeq: countOr0(record.peerDeliveredUpToSeq),
  };
}
