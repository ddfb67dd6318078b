import type { ConvFileMeta } from '../gm/message-seal';
import type { MessageHead } from './message-client';

export interface StoredFile extends ConvFileMeta {
  attachmentId: string;
  /** The id of the file's key. */
  key: string;
}

/** With neither, the message could not be decrypted: a placeholder, which a later try may replace. */
export interface MessageContent {
  text: string | null;
  file: StoredFile | null;
}

export interface LocalMessage extends MessageHead, MessageContent {}

/** In ascending `seq`, and never changed. */
export type LocalMessages = readonly LocalMessage[];

export const UNREADABLE: MessageContent = Object.freeze({ text: null, file: null });

export function localMessageOf(head: MessageHead, { text, file }: MessageContent): LocalMessage {
  const { seq, messageId, fromMe, senderUserId, clientMessageId, createdAt, kind } = head;
  return { seq, messageId, fromMe, senderUserId, clientMessageId, createdAt, kind, text, file };
}

export function isReadable(record: MessageContent | undefined): boolean {
  return Boolean(record?.file) || typeof record?.text === 'string';
}

/** How many records lie below that number. */
export function countBelow(records: LocalMessages, seq: number): number {
  let [low, high] = [0, records.length];
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (records[middle]!.seq < seq) low = middle + 1;
    else high = middle;
  }
  return low;
}

export function recordAt(records: LocalMessages, seq: number): LocalMessage | undefined {
  const record = records[countBelow(records, seq)];
  return record?.seq === seq ? record : undefined;
}

/** Only a readable record replaces anything, and only a placeholder. Without news it is the same list. */
export function merged(records: LocalMessages, incoming: Iterable<LocalMessage>): LocalMessages {
  const news = new Map<number, LocalMessage>();
  for (const record of incoming) {
    const known = news.get(record.seq) ?? recordAt(records, record.seq);
    if (!known || (isReadable(record) && !isReadable(known))) news.set(record.seq, record);
  }
  if (news.size === 0) return records;
  return [...records.filter(({ seq }) => !news.has(seq)), ...news.values()].sort((a, b) => a.seq - b.seq);
}
