import { randomUUID } from 'node:crypto';
import { inBatches } from '../gm/card-batches';
import type { GmKeyRef, GmKeyring } from '../gm/key-service';
import {
  EPOCH_MAX_AGE_MS,
  EPOCH_MAX_MESSAGES,
  fileMetaContext,
  KeyMismatchError,
  MESSAGE_SUITE,
  type MessageIdentity,
  openWithKey,
  sealWithKey,
  textContext,
} from '../gm/message-seal';
import { GmIntegrityError } from '../gm/object-format';
import { atMost } from '../order/at-most';
import {
  isReadable,
  type LocalMessage,
  localMessageOf,
  type MessageContent,
  UNREADABLE,
} from './local-message';
import type { ServerMessage } from './message-client';
import { receivedFileMeta } from './received-file';

const CARD_CALLS_PER_MESSAGE = 6;
const WRAPS_AT_ONCE = 8;

/** Under which the owner's texts to one person are sealed. It is never stored: each start makes a new one. */
interface TextEpochKey extends GmKeyRef {
  /** The next object number. */
  used: number;
  createdAtMs: number;
}

export interface SealedPayload {
  keyId: string;
  ciphertext: string;
}

/** Seals and opens the messages of one owner with one verified card. */
export class MessageCrypto {
  /** By conversation id. */
  private readonly textKeys = new Map<string, TextEpochKey>();
  /** By key id. */
  private readonly wraps = new Map<string, Uint8Array>();
  /** Ids of the messages whose payload itself doesn't open. */
  private readonly failedOnce = new Set<string>();
  private readonly fetching = atMost(WRAPS_AT_ONCE);

  /** `isCurrent`: once it says no, no key is brought onto the card any more. */
  constructor(
    readonly ring: GmKeyring,
    private readonly isCurrent: () => boolean,
  ) {}

  async sealText(message: MessageIdentity, text: string): Promise<SealedPayload> {
    const key = await this.textKeyOf(message.conversationId);
    // Spent, whatever becomes of the message.
    const objectSeq = key.used++;
    const plaintext = Buffer.from(text);
    try {
      return {
        keyId: key.keyId,
        ciphertext: await sealWithKey(this.ring, key, objectSeq, plaintext, textContext(message)),
      };
    } finally {
      plaintext.fill(0);
    }
  }

  dropTextKey(conversationId: string): void {
    this.textKeys.delete(conversationId);
  }

  /** With this card's wrap, which the server is asked for once. */
  async keyOf(keyId: string): Promise<GmKeyRef> {
    const wrap = this.wraps.get(keyId) ?? (await this.fetching(() => this.ring.keys.fetchWrap(keyId)));
    this.wraps.set(keyId, wrap);
    return { keyId, wrap };
  }

  /** Whether a placeholder is one only because its key or the card could not be had. */
  mayYetOpen(record: LocalMessage): boolean {
    return !isReadable(record) && !this.failedOnce.has(record.messageId);
  }

  /** A file that has failed isn't tried again: each costs a key on the card. */
  isGivenUp({ kind, messageId }: ServerMessage): boolean {
    return kind === 'file' && this.failedOnce.has(messageId);
  }

  /** One after another, since every file has a key of its own and the card holds few. Never fails. */
  async decrypt(conversationId: string, messages: readonly ServerMessage[]): Promise<LocalMessage[]> {
    if (messages.length === 0) return [];
    const keyIds = new Set(messages.flatMap((message) => keyIdOf(message) ?? []));
    await Promise.allSettled([...keyIds].map((keyId) => this.keyOf(keyId)));
    return inBatches(this.ring.card, this.decryptSteps(conversationId, messages));
  }

  private async *decryptSteps(conversationId: string, messages: readonly ServerMessage[]) {
    const records: LocalMessage[] = [];
    for (const message of messages) {
      const content = await this.open(conversationId, message);
      if (content === UNREADABLE) this.failedOnce.add(message.messageId);
      records.push(localMessageOf(message, content ?? UNREADABLE));
      yield CARD_CALLS_PER_MESSAGE;
    }
    return records;
  }

  /** Null when it can't be tried right now. */
  private async open(conversationId: string, message: ServerMessage): Promise<MessageContent | null> {
    const { kind, ciphertext, attachmentId } = message;
    const keyId = keyIdOf(message);
    if (!keyId) return UNREADABLE;
    const wrap = this.wraps.get(keyId);
    if (!wrap || !this.isCurrent()) return null;
    const context = (kind === 'file' ? fileMetaContext : textContext)({ ...message, conversationId });
    try {
      const plaintext = await openWithKey(this.ring, { keyId, wrap }, ciphertext, context);
      const text = new TextDecoder('utf-8', { ignoreBOM: true }).decode(plaintext);
      plaintext.fill(0);
      if (kind === 'text') return { text, file: null };
      const meta = receivedFileMeta(text);
      return meta && attachmentId ? { text: null, file: { ...meta, attachmentId, key: keyId } } : UNREADABLE;
    } catch (error) {
      return error instanceof GmIntegrityError || error instanceof KeyMismatchError ? UNREADABLE : null;
    }
  }

  private async textKeyOf(conversationId: string): Promise<TextEpochKey> {
    const known = this.textKeys.get(conversationId);
    if (known && known.used < EPOCH_MAX_MESSAGES && Date.now() - known.createdAtMs < EPOCH_MAX_AGE_MS)
      return known;
    const objectRef = `epoch-${randomUUID()}`;
    const { keyId, wrapSelf } = await this.ring.keys.createKey({
      purpose: 'conv-text',
      objectRef,
      conversationId,
    });
    const key = { keyId, wrap: wrapSelf, used: 0, createdAtMs: Date.now() };
    this.wraps.set(keyId, wrapSelf);
    this.textKeys.set(conversationId, key);
    return key;
  }
}

/** Null for a message that this client has no way to open. */
function keyIdOf({ suite, keyId }: ServerMessage): string | null {
  return suite === MESSAGE_SUITE ? keyId : null;
}
