/*
 * Takes an encrypted file in chunks and gives it out once it is whole. `begin` records the
 * announced size and digest, `putChunk` writes the chunks in any order, and `complete` reads them
 * all back and compares the digest. Until then `chunk` gives nothing out. The record in the store
 * decides what exists; the files alone count for nothing.
 */
import { createHash, randomUUID } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { flushFolderSync } from '@corvel/windows-files';
import { writeWhole } from '../frame/files';
import { Refusal } from '../frame/refusal';
import type { Collection, Store } from '../frame/store';
import { notFound } from './conversations';

const CHUNK_BYTES = 2 ** 20;

interface Attachment {
  conversationId: string;
  /** Who uploads it. */
  userId: string;
  ciphertextSize: number;
  cipherSm3: string;
  isComplete: boolean;
}

/** An attachment as a request names it, with the caller, who takes part in that conversation. */
export interface AttachmentRef {
  conversationId: string;
  attachmentId: string;
  userId: string;
}

/** The encrypted contents of file messages: a folder for each, with a file for each chunk. */
export class Attachments {
  private readonly attachments: Collection<Attachment>;

  constructor(private readonly store: Store) {
    this.attachments = store.collection('attachments');
  }

  /**
   * Writes no file yet. For 2,500,000 bytes it announces 3 chunks.
   */
  begin(announced: Omit<Attachment, 'isComplete'>) {
    const attachmentId = randomUUID();
    this.attachments.put(attachmentId, { ...announced, isComplete: false });
    return { attachmentId, chunkSize: CHUNK_BYTES, totalChunks: chunksOf(announced) };
  }

  /** The caller's own, in that conversation. */
  uploadOf({ conversationId, attachmentId, userId }: AttachmentRef): Readonly<Attachment> {
    const attachment = this.attachments.get(attachmentId);
    // An unknown id, another conversation and another uploader all get the same refusal.
    if (attachment?.conversationId !== conversationId || attachment.userId !== userId) throw unavailable();
    return attachment;
  }

  async putChunk(ref: AttachmentRef, index: number, bytes: Uint8Array): Promise<void> {
    const { ciphertextSize, isComplete } = this.uploadOf(ref);
    // Indexes start at 0. Of 2,500,000 bytes, chunk 2 has the last 402,848; for index 3 the length
    // is negative, and it is refused.
    const length = Math.min(CHUNK_BYTES, ciphertextSize - index * CHUNK_BYTES);
    if (length <= 0 || bytes.length !== length) throw mismatch('the chunk has another length');
    // A chunk sent again after completion is accepted but not written, so the content that was
    // checked stays.
    if (!isComplete) await writeWhole(this.pathOf(ref.attachmentId, index), bytes);
  }

  async complete(ref: AttachmentRef, finalSm3: string): Promise<void> {
    const attachment = this.uploadOf(ref);
    if (finalSm3 !== attachment.cipherSm3) throw mismatch('another digest was announced');
    if (attachment.isComplete) return;
    const hash = createHash('sm3');
    // In the order of the index, as the digest is of the whole file; one chunk at a time is held
    // in memory.
    for (let index = 0; index < chunksOf(attachment); index++) {
      const chunk = await this.read(ref.attachmentId, index);
      if (!chunk) throw new Refusal(409, 'F52_UPLOAD_INCOMPLETE', `chunk ${index} is missing`);
      hash.update(chunk);
    }
    if (hash.digest('hex') !== finalSm3) throw mismatch('the chunks have another digest');
    // Before the record says complete, or a power cut could leave a complete attachment whose
    // chunks have lost their names.
    flushFolderSync(this.pathOf(ref.attachmentId));
    // Read anew, since `drop` may have run during the reading. Then this refuses, instead of
    // bringing the deleted record back.
    this.attachments.put(ref.attachmentId, { ...this.uploadOf(ref), isComplete: true });
  }

  async chunk({ conversationId, attachmentId }: AttachmentRef, index: number): Promise<Buffer<ArrayBuffer>> {
    const attachment = this.attachments.get(attachmentId);
    // Anyone in the conversation may read, so `userId` isn't compared here as it is in `uploadOf`.
    const isThere = attachment?.conversationId === conversationId && attachment.isComplete;
    const chunk = isThere && (await this.read(attachmentId, index));
    if (!chunk) throw notFound('attachment');
    return chunk;
  }

  /** The oldest first. */
  ids(): string[] {
    return [...this.attachments.entries()].map(([attachmentId]) => attachmentId);
  }

  /** As a service does with what has lain too long. */
  async drop(attachmentId: string): Promise<void> {
    // The record goes first: from then on no request finds the attachment, even if removing the
    // files fails.
    this.attachments.delete(attachmentId);
    await rm(this.pathOf(attachmentId), { recursive: true, force: true });
  }

  /** Native path of a chunk, or of the folder that holds them all. */
  pathOf(attachmentId: string, index?: number): string {
    return join(this.store.folder, 'attachments', attachmentId, String(index ?? ''));
  }

  private read(attachmentId: string, index: number) {
    return readFile(this.pathOf(attachmentId, index)).catch((error: NodeJS.ErrnoException) => {
      // Just a missing file counts as a missing chunk. Other errors go on to the caller, who would
      // otherwise be told to upload again.
      if (error.code === 'ENOENT') return null;
      throw error;
    });
  }
}

function chunksOf({ ciphertextSize }: Pick<Attachment, 'ciphertextSize'>): number {
  // A size of 0 gives no chunks; `complete` then compares the digest of no data.
  return Math.ceil(ciphertextSize / CHUNK_BYTES);
}

function mismatch(message: string): Refusal {
  return new Refusal(422, 'F52_CHUNK_SHA_MISMATCH', message);
}

export function unavailable(): Refusal {
  return new Refusal(409, 'F51_CONVERSATION_ATTACHMENT_UNAVAILABLE', 'no such upload, or not a complete one');
}
