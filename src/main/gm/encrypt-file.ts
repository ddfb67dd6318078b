import type { FileHandle } from 'node:fs/promises';
import { windowsFiles } from '@corvel/windows-files';
import { MIB } from '#shared/storage-sizes';
import { ifExists } from '../user-files/file-errors';
import { checkSize, creating, fileSink, objectSource, plainSource, reading, sizeOf } from './files';
import {
  encryptCore,
  encryptResumable,
  GM_UNITS_PER_CALL,
  type GmCipherContext,
  type GmProgress,
  ObjectReader,
  positionOf,
  readHeader,
} from './object-core';
import { checkKeyId, cipherSizeOf, GM_UNIT, unitCountOf } from './object-format';
import type { Sm3Digests, Sm3State } from './sm3-pair';

const CHECKPOINT_BYTES = 16 * MIB;

export interface GmEncryptResult extends Sm3Digests {
  plainLength: number;
  cipherLength: number;
}

export interface EncryptFileOptions {
  /** Of plaintext. */
  maxBytes?: number;
  /** A failure ends the work. */
  onProgress?: (bytesDone: number, plainLength: number) => void | Promise<void>;
  plainDigest?: boolean;
}

/**
 * Into a new file, which is removed when anything fails. A kill leaves it half written, and in the way of the next
 * try: whoever starts the work records the file's name beforehand, and removes that leftover first.
 */
export function encryptFile(
  cipher: GmCipherContext,
  plainPath: string,
  objectPath: string,
  { maxBytes, onProgress, plainDigest }: EncryptFileOptions = {},
): Promise<GmEncryptResult> {
  return reading(plainPath, async (plain) => {
    const plainLength = await sizeOf(plain);
    checkSize(plainLength, maxBytes);
    return creating(objectPath, async (object) => {
      const digests = await encryptCore(
        cipher,
        plainLength,
        plainSource(plain),
        fileSink(object),
        (bytesDone) => onProgress?.(bytesDone, plainLength),
        plainDigest,
      );
      return { ...digests, plainLength, cipherLength: cipherSizeOf(plainLength) };
    });
  });
}

interface Checkpoint {
  plainLength: number;
  /** The object file holds the header and these units, on stable storage. */
  unitsDone: number;
}

/** Where an encryption can go on. The digests so far are the card's, in base64url. */
export interface GmEncryptCheckpoint extends Checkpoint {
  sm3: string;
  plainSm3?: string;
}

/** The same for two objects: the one being read, and the one being written. */
export interface GmTranscryptCheckpoint extends Checkpoint {
  src: string;
  srcPlain?: string;
  dst: string;
  dstPlain?: string;
}

export interface ResumableOptions<C extends Checkpoint> extends EncryptFileOptions {
  /** Of an earlier call with the same source, key, numbers and context; one that doesn't fit is passed over. */
  resume?: C;
  /** Settles when the checkpoint is kept. A failure ends the work. */
  onCheckpoint?: (checkpoint: C) => Promise<void>;
  /** Plaintext from one checkpoint to the next. */
  checkpointBytes?: number;
}

/** The object file stays when anything fails, for a later call to go on with. */
export async function encryptFileResumable(
  cipher: GmCipherContext,
  plainPath: string,
  objectPath: string,
  options: ResumableOptions<GmEncryptCheckpoint> = {},
): Promise<GmEncryptResult & { resumedFrom: number }> {
  checkKeyId(cipher.keyId);
  return reading(plainPath, async (plain) => {
    const plainLength = await sizeOf(plain);
    checkSize(plainLength, options.maxBytes);
    return resuming(objectPath, plainLength, options.resume, async (object, resume) => {
      const digests = await encryptResumable(cipher, {
        plainLength,
        source: plainSource(plain),
        sink: fileSink(object),
        plainDigest: options.plainDigest,
        resume: resume && { unitsDone: resume.unitsDone, sm3: stateOf(resume.sm3, resume.plainSm3) },
        onBatch: checkpoints(object, plainLength, options, ({ ctx, plain: own }) => ({
          sm3: textOf(ctx),
          ...(own && { plainSm3: textOf(own) }),
        })),
      });
      return { ...digests, plainLength, cipherLength: cipherSizeOf(plainLength) };
    });
  });
}

export interface GmTranscryptResult extends Sm3Digests {
  plainLength: number;
  /** Of the plaintext as read from the source. */
  srcPlainSm3: string | null;
  resumedFrom: number;
}

/**
 * Encrypts an object again for another key or place, without its plaintext in any file. The target gets its tail only
 * once the source has proved sound; it stays when anything fails.
 */
export async function transcryptFileResumable(
  sourceCipher: GmCipherContext,
  sourcePath: string,
  targetCipher: GmCipherContext,
  targetPath: string,
  options: ResumableOptions<GmTranscryptCheckpoint> & { srcPlainDigest?: boolean } = {},
): Promise<GmTranscryptResult> {
  checkKeyId(targetCipher.keyId);
  return reading(sourcePath, async (sourceFile) => {
    const source = await objectSource(sourceFile);
    const header = await readHeader(sourceCipher, source);
    const { plainLength } = header;
    checkSize(plainLength, options.maxBytes);
    return resuming(targetPath, plainLength, options.resume, async (target, resume) => {
      const reader = await ObjectReader.start(
        sourceCipher,
        { header, source, plainDigest: options.srcPlainDigest },
        resume && stateOf(resume.src, resume.srcPlain),
      );
      let srcPlainSm3: string | null = null;
      const digests = await encryptResumable(targetCipher, {
        plainLength,
        source: {
          read: async (offset, _length, room) => {
            const plain = await reader.read(offset / GM_UNIT);
            room.set(plain);
            plain.fill(0);
            return room;
          },
        },
        sourceCalls: reader.sm3.calls + 1,
        sink: fileSink(target),
        plainDigest: options.plainDigest,
        resume: resume && { unitsDone: resume.unitsDone, sm3: stateOf(resume.dst, resume.dstPlain) },
        onBatch: checkpoints(target, plainLength, options, (dst) => {
          const src = reader.sm3.state();
          return {
            src: textOf(src.ctx),
            ...(src.plain && { srcPlain: textOf(src.plain) }),
            dst: textOf(dst.ctx),
            ...(dst.plain && { dstPlain: textOf(dst.plain) }),
          };
        }),
        onBodyDone: async () => {
          // Nobody has read the only unit of an empty object.
          if (plainLength === 0) await reader.read(0);
          srcPlainSm3 = (await reader.finish()).plainSm3;
        },
      });
      return { ...digests, plainLength, srcPlainSm3 };
    });
  });
}

/** Opens an object file to go on at the checkpoint, cut back to it, or empty where the checkpoint doesn't fit. */
async function resuming<C extends Checkpoint, T>(
  path: string,
  plainLength: number,
  checkpoint: C | undefined,
  work: (file: FileHandle, resume: C | undefined) => Promise<T>,
): Promise<T & { resumedFrom: number }> {
  const begun = checkpoint && fits(checkpoint, plainLength) ? await openBegun(path, checkpoint) : null;
  const file = begun ?? (await windowsFiles.open(path, 'w'));
  const resume = begun ? checkpoint : undefined;
  try {
    const result = await work(file, resume);
    await file.sync();
    return { ...result, resumedFrom: resume?.unitsDone ?? 0 };
  } finally {
    await file.close();
  }
}

function fits({ plainLength, unitsDone }: Checkpoint, length: number): boolean {
  const isInside = unitsDone > 0 && unitsDone < unitCountOf(length);
  return plainLength === length && isInside && unitsDone % GM_UNITS_PER_CALL === 0;
}

/** null when the file is missing or holds less than the checkpoint says. */
async function openBegun(path: string, { unitsDone }: Checkpoint): Promise<FileHandle | null> {
  const file = await ifExists(windowsFiles.open(path, 'r+'), null);
  if (!file) return null;
  try {
    const end = positionOf(unitsDone);
    if ((await sizeOf(file)) >= end) {
      await file.truncate(end);
      return file;
    }
  } catch (error) {
    await file.close();
    throw error;
  }
  await file.close();
  return null;
}

/** What follows each batch: a checkpoint where one is due, then the progress. */
function checkpoints<C extends Checkpoint>(
  file: FileHandle,
  plainLength: number,
  { onCheckpoint, checkpointBytes = CHECKPOINT_BYTES, onProgress }: ResumableOptions<C>,
  contextsOf: (sm3: Sm3State) => Omit<C, keyof Checkpoint>,
): (progress: GmProgress) => Promise<void> {
  const batches = Math.max(1, Math.floor(checkpointBytes / GM_UNIT / GM_UNITS_PER_CALL));
  let since = 0;
  return async ({ unitsDone, bytesDone, sm3 }) => {
    since += 1;
    if (onCheckpoint && since >= batches && unitsDone < unitCountOf(plainLength)) {
      since = 0;
      await file.datasync();
      await onCheckpoint({ plainLength, unitsDone, ...contextsOf(sm3) } as C);
    }
    await onProgress?.(bytesDone, plainLength);
  };
}

function stateOf(ctx: string, plain: string | undefined): Sm3State {
  const bytes = (text: string) => new Uint8Array(Buffer.from(text, 'base64url'));
  return { ctx: bytes(ctx), plain: plain === undefined ? null : bytes(plain) };
}

function textOf(context: Uint8Array): string {
  return Buffer.from(context).toString('base64url');
}
