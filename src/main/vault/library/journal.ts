import { createHash, type Hash } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';
import { readExactly, windowsFiles, writeFully } from '@corvel/windows-files';
import { MIB } from '#shared/storage-sizes';
import { inBatches } from '../../gm/card-batches';
import { sizeOf } from '../../gm/files';
import { GM_HEADER_LEN, parseHeader, tweakBaseOf } from '../../gm/object-format';
import { ifExists } from '../../user-files/file-errors';
import { isDamage, VaultReadError } from './errors';
import type { MetaStore } from './meta-store';
import type { JournalOp } from './schema';

const LENGTH_BYTES = 4;
const READ_BYTES = MIB;
const CALLS_A_RECORD = 6;

/** How far the journal was found sound, so that no record is decrypted at a second opening. */
interface JournalCheck {
  bytes: number;
  records: number;
  highestSeq: number;
  /** SHA-256 of those bytes. */
  digest: string;
}

/**
 * "journal.enc": for each change its length and a sealed record, which opens only at its own place in the row. It is
 * never replayed. It ends where its last counted record ends; whatever an interrupted append left behind that is cut
 * off by the next.
 */
export class Journal {
  private bytes = 0;
  private records = 0;
  /** What this opening has found beyond the last check. */
  private unsavedCheck: JournalCheck | null = null;

  constructor(private readonly store: MetaStore) {}

  get length(): number {
    return this.records;
  }

  /** Fails when one of the first `journalSeq` records, on which the snapshot counts, is damaged. */
  async read(journalSeq: number): Promise<void> {
    const check = await this.loadCheck();
    const file = await ifExists(windowsFiles.open(this.store.layout.journal, 'r'), null);
    if (!file) return;
    try {
      const reader = new BlockReader(file);
      const digest = (check && (await this.passChecked(reader, check))) ?? createHash('sha256');
      const checked = this.records;
      await inBatches(this.store.ring.card, this.readRecords(reader, digest, journalSeq));
      if (this.records === checked) return;
      const { bytes, records, store } = this;
      this.unsavedCheck = { bytes, records, highestSeq: store.highestSeq, digest: digest.digest('hex') };
    } finally {
      await file.close();
    }
  }

  /** Spares the next opening what this one has decrypted. */
  async saveCheck(): Promise<void> {
    const { store, unsavedCheck } = this;
    if (!unsavedCheck) return;
    this.unsavedCheck = null;
    const object = await store.encrypt(unsavedCheck, this.checkContext);
    await windowsFiles.writeFileAtomic(store.layout.journalCheck, object);
  }

  /** A journal that somebody has cut short or removed since it was read begins again. */
  async noticeLoss(): Promise<void> {
    const stats = await ifExists(windowsFiles.stat(this.store.layout.journal), null);
    if ((stats?.size ?? 0) >= this.bytes) return;
    this.bytes = 0;
    this.records = 0;
  }

  /** The record counts once it is on stable storage. */
  async append(op: JournalOp, at: string): Promise<void> {
    const seq = this.records + 1;
    const object = await this.store.encrypt({ ...op, seq, at }, this.contextOf(seq));
    const frame = Buffer.concat([Buffer.alloc(LENGTH_BYTES), object]);
    frame.writeUInt32BE(object.length);
    const file = await windowsFiles.open(this.store.layout.journal, this.bytes === 0 ? 'w' : 'r+');
    try {
      await file.truncate(this.bytes);
      await writeFully(file, frame, this.bytes);
      await file.sync();
    } catch (error) {
      // After a failed flush it may read as sound until the next power cut, and be counted by an opening before that.
      await file.truncate(this.bytes).catch(() => undefined);
      throw error;
    } finally {
      await file.close();
    }
    this.bytes += frame.length;
    this.records = seq;
  }

  private get checkContext(): string {
    return `vault-journal-check|${this.store.libraryId}`;
  }

  private contextOf(seq: number): string {
    return `vault-journal|${this.store.libraryId}|${seq}`;
  }

  private async loadCheck(): Promise<JournalCheck | null> {
    const object = await windowsFiles.readIfExists(this.store.layout.journalCheck).catch(() => null);
    return object && this.open<JournalCheck>(object, this.checkContext);
  }

  /** Counts the checked records without decrypting them, if the file still begins with them; gives the digest so far. */
  private async passChecked(reader: BlockReader, check: JournalCheck): Promise<Hash | null> {
    const digest = createHash('sha256');
    for (let at = 0; at < check.bytes; at += READ_BYTES) {
      digest.update(await reader.read(at, Math.min(READ_BYTES, check.bytes - at)));
    }
    if (digest.copy().digest('hex') !== check.digest) return null;
    this.bytes = check.bytes;
    this.records = check.records;
    this.store.seen(tweakBaseOf(check.highestSeq));
    return digest;
  }

  private async *readRecords(reader: BlockReader, digest: Hash, journalSeq: number) {
    const size = await sizeOf(reader.file);
    while (this.bytes + LENGTH_BYTES <= size) {
      const head = await reader.read(this.bytes, LENGTH_BYTES + GM_HEADER_LEN);
      const length = LENGTH_BYTES + head.readUInt32BE();
      this.noteNumber(head.subarray(LENGTH_BYTES));
      if (this.bytes + length > size) return;

      const seq = this.records + 1;
      // No record comes near that size: a damaged length costs no memory.
      const frame = await reader.read(this.bytes, Math.min(length, READ_BYTES));
      if (!(await this.open(frame.subarray(LENGTH_BYTES), this.contextOf(seq)))) {
        if (seq > journalSeq) return;
        throw new VaultReadError('decrypt', `journal 第 ${seq} 条无法解密`);
      }
      digest.update(frame);
      this.bytes += length;
      this.records = seq;
      yield CALLS_A_RECORD;
    }
  }

  /** Even a record that was written in part has used its object number. */
  private noteNumber(head: Uint8Array): void {
    try {
      this.store.seen(parseHeader(head).tweakBase);
    } catch {
      // Not as much as a header.
    }
  }

  /** null for a damaged object. */
  private async open<T>(object: Uint8Array, context: string): Promise<T | null> {
    try {
      return JSON.parse((await this.store.decrypt(object, context)).toString());
    } catch (error) {
      if (isDamage(error)) return null;
      throw error;
    }
  }
}

/** Reads a file in large blocks for somebody who asks for little at a time. */
class BlockReader {
  private readonly room = Buffer.alloc(READ_BYTES);
  private start = 0;
  private end = 0;

  constructor(readonly file: FileHandle) {}

  /** At most a block, fewer bytes where the file ends. They hold until the next call. */
  async read(offset: number, length: number): Promise<Buffer> {
    if (offset < this.start || offset + length > this.end) {
      this.start = offset;
      this.end = offset + (await readExactly(this.file, offset, READ_BYTES, this.room)).length;
    }
    return this.room.subarray(offset - this.start, Math.min(offset + length, this.end) - this.start);
  }
}
