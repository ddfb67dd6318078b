/*
 * Collects plaintext pieces in one buffer and seals it into the object file each time it is full,
 * feeding the same bytes to the digests. Zeros hold the header's place until the tail is written,
 * since the plaintext length is known only at the end. Starting, writing and finishing run through
 * one wrapper, which ends the writer and removes the file on failure. Buffer, counters and digest
 * state carry over across awaits, which is why calls must not overlap.
 */
import type { FileHandle } from 'node:fs/promises';
import { windowsFiles, writeFully } from '@corvel/windows-files';
import { CardBatches } from './card-batches';
import type { GmEncryptResult } from './encrypt-file';
import { checkSize, discard } from './files';
import { GM_UNITS_PER_CALL, type GmCipherContext, positionOf, sealTail } from './object-core';
import { checkKeyId, cipherSizeOf, encodeHeader, GM_HEADER_LEN, GM_UNIT, unitCountOf } from './object-format';
import { Sm3Pair } from './sm3-pair';

/** Writes an object file from plaintext that arrives in pieces. Its calls follow each other, never overlap. */
export interface GmFileWriter {
  write(piece: Uint8Array): Promise<void>;
  finish(): Promise<GmEncryptResult>;
  /** Removes the unfinished file. After the first `finish` or `abort` the path is left alone. */
  abort(): Promise<void>;
}

export interface FileWriterOptions {
  /** Of plaintext. */
  maxBytes?: number;
  plainDigest?: boolean;
}

/**
 * Into a new file, which is removed when a call fails. Until `finish` has succeeded, it is no object. What a kill
 * leaves is the caller's to remove, as with `encryptFile`.
 */
export async function createGmFileWriter(
  cipher: GmCipherContext,
  objectPath: string,
  { maxBytes, plainDigest = false }: FileWriterOptions = {},
): Promise<GmFileWriter> {
  // Comes before the open, so that a refused key id leaves no file behind. With 'wx' an existing
  // file makes the open fail before there is a writer that could remove it.
  checkKeyId(cipher.keyId);
  const file = await windowsFiles.open(objectPath, 'wx');
  return new ObjectFileWriter(cipher, objectPath, file, maxBytes, plainDigest).start();
}

class ObjectFileWriter implements GmFileWriter {
  /** Beyond `filled` it holds zeros. */
  private readonly buffer = new Uint8Array(GM_UNITS_PER_CALL * GM_UNIT);
  private filled = 0;
  private unitsDone = 0;
  private plainLength = 0;
  /**
   * Set by `start`, because a constructor can't wait for the card.
   */
  private sm3!: Sm3Pair;
  private readonly batches: CardBatches;
  private hasEnded = false;

  constructor(
    private readonly cipher: GmCipherContext,
    private readonly path: string,
    private readonly file: FileHandle,
    private readonly maxBytes: number | undefined,
    private readonly plainDigest: boolean,
  ) {
    this.batches = new CardBatches(cipher.card);
  }

  start(): Promise<this> {
    return this.orAbort(async () => {
      await writeFully(this.file, new Uint8Array(GM_HEADER_LEN), 0);
      const { card, context } = this.cipher;
      this.batches.begin();
      this.sm3 = await Sm3Pair.start(card, context, this.plainDigest);
      return this;
    });
  }

  write(piece: Uint8Array): Promise<void> {
    return this.orAbort(async () => {
      this.plainLength += piece.length;
      checkSize(this.plainLength, this.maxBytes);
      for (let taken = 0; taken < piece.length; ) {
        // `subarray` stops at the end of the piece. With 100 bytes of room, a piece of 250 gives
        // 100, which fill the buffer and are flushed, and then the other 150.
        const part = piece.subarray(taken, taken + this.buffer.length - this.filled);
        this.buffer.set(part, this.filled);
        this.filled += part.length;
        taken += part.length;
        if (this.filled === this.buffer.length) await this.flush();
      }
    });
  }

  finish(): Promise<GmEncryptResult> {
    const { cipher, file, plainLength } = this;
    return this.orAbort(async () => {
      // Plaintext that ended exactly on a full buffer is flushed already; empty plaintext still
      // goes through one flush.
      if (this.filled > 0 || this.unitsDone === 0) await this.flush();
      this.batches.begin();
      const { tail, digests } = await sealTail(cipher, plainLength, this.sm3);
      await this.batches.end();
      await writeFully(file, tail, positionOf(this.unitsDone));
      const { keyId, tweakBase } = cipher;
      const header = { keyId, tweakBase, plainLength, unitCount: unitCountOf(plainLength) };
      await writeFully(file, encodeHeader(header), 0);
      await file.sync();
      await file.close();
      // Only now, so that after a failed sync or close `abort` still removes the file.
      this.hasEnded = true;
      return { ...digests, plainLength, cipherLength: cipherSizeOf(plainLength) };
    });
  }

  async abort(): Promise<void> {
    if (this.hasEnded) return;
    // Set before the first wait, so that a second call returns at once.
    this.hasEnded = true;
    this.buffer.fill(0);
    await this.batches.end();
    await discard(this.file, this.path);
  }

  /** Encrypts what the buffer holds, filled up with zeros to whole units. */
  private async flush(): Promise<void> {
    const { card, slot, tweakBase } = this.cipher;
    const units = unitCountOf(this.filled);
    this.batches.begin();
    await this.sm3.update(this.buffer.subarray(0, this.filled));
    const sealed = await card.xtsUnits(
      slot,
      tweakBase + this.unitsDone,
      this.buffer.subarray(0, units * GM_UNIT),
      true,
    );
    await this.batches.count(this.sm3.calls + 1);
    await writeFully(this.file, sealed, positionOf(this.unitsDone));
    // A later, shorter filling would otherwise be padded with this plaintext.
    this.buffer.fill(0);
    // Moves on only after the write, as the tweak and the file position both start from the old
    // count.
    this.unitsDone += units;
    this.filled = 0;
  }

  private async orAbort<T>(work: () => Promise<T>): Promise<T> {
    if (this.hasEnded) throw new Error('writer has ended');
    try {
      return await work();
    } catch (error) {
      await this.abort();
      throw error;
    }
  }
}
