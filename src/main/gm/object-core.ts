import type { GmCardPort } from '@corvel/card-host';
import { inBatches } from './card-batches';
import {
  checkKeyId,
  cipherSizeOf,
  digestOfTail,
  encodeHeader,
  GM_HEADER_LEN,
  GM_UNIT,
  type GmHeader,
  GmIntegrityError,
  isEqual,
  parseHeader,
  tailUnit,
  unitCountOf,
} from './object-format';
import { type Sm3Digests, Sm3Pair, type Sm3State } from './sm3-pair';

/** Units handed to the card in one call: 1 MiB. */
export const GM_UNITS_PER_CALL = 256;

/** The key of an object, and what the object is. */
export interface GmCipherContext {
  card: GmCardPort;
  /** Holds the key until the work has ended. */
  slot: number;
  keyId: string;
  /** Number of the object's first unit. */
  tweakBase: number;
  /** Names the object's purpose and place. It is part of the digest, so the object opens nowhere else. */
  context: string;
}

export interface GmByteSource {
  /** Gives the bytes from `offset` on, or fails. There is `room` for them, which need not be used. */
  read(offset: number, length: number, room: Uint8Array): Promise<Uint8Array>;
}

/** A whole object. */
export interface GmObjectSource extends GmByteSource {
  length: number;
}

/** Is told the bytes of plaintext done so far. A failure ends the work. */
export type OnProgress = (bytesDone: number) => void | Promise<void>;

export interface GmByteSink {
  /** `bytes` are used again afterwards. */
  write(bytes: Uint8Array, position: number): Promise<void>;
}

/** How far a work has come. */
export interface GmProgress {
  unitsDone: number;
  bytesDone: number;
  sm3: Sm3State;
}

export interface Encryption {
  plainLength: number;
  source: GmByteSource;
  sink: GmByteSink;
  plainDigest?: boolean;
  /** Card calls that each read of the source makes. */
  sourceCalls?: number;
  /** Goes on after these units, which the sink holds already. */
  resume?: Pick<GmProgress, 'unitsDone' | 'sm3'>;
  /** After each batch; a failure ends the work. */
  onBatch?: (progress: GmProgress) => Promise<void>;
  /** Before the tail, without which the object is none: the last moment to refuse the source. */
  onBodyDone?: () => Promise<void>;
}

/** Writes a whole object. */
export function encryptCore(
  cipher: GmCipherContext,
  plainLength: number,
  source: GmByteSource,
  sink: GmByteSink,
  onProgress?: OnProgress,
  plainDigest = false,
): Promise<Sm3Digests> {
  const onBatch = async ({ bytesDone }: GmProgress) => onProgress?.(bytesDone);
  return encryptResumable(cipher, { plainLength, source, sink, plainDigest, onBatch });
}

/** Writes an object, or what is missing of one. */
export async function encryptResumable(cipher: GmCipherContext, encryption: Encryption): Promise<Sm3Digests> {
  checkKeyId(cipher.keyId);
  return inBatches(cipher.card, encryptSteps(cipher, encryption));
}

async function* encryptSteps(cipher: GmCipherContext, encryption: Encryption) {
  const { card, slot, keyId, tweakBase } = cipher;
  const { plainLength, source, sink, plainDigest = false, resume, onBatch, onBodyDone } = encryption;
  const unitCount = unitCountOf(plainLength);
  if (!resume) await sink.write(encodeHeader({ keyId, tweakBase, plainLength, unitCount }), 0);
  const sm3 = resume
    ? Sm3Pair.restore(card, resume.sm3)
    : await Sm3Pair.start(card, cipher.context, plainDigest);

  const block = new Uint8Array(Math.min(unitCount, GM_UNITS_PER_CALL) * GM_UNIT);
  for (let unit = resume?.unitsDone ?? 0; unit < unitCount; unit += GM_UNITS_PER_CALL) {
    const { units, bytes } = batchAt(unit, plainLength);
    try {
      const plain = block.subarray(0, bytes);
      if (bytes > 0) await fill(plain, source, unit * GM_UNIT);
      await sm3.update(plain);
      const sealed = await card.xtsUnits(slot, tweakBase + unit, block.subarray(0, units * GM_UNIT), true);
      await sink.write(sealed, positionOf(unit));
    } finally {
      block.fill(0);
    }
    await onBatch?.({ unitsDone: unit + units, bytesDone: unit * GM_UNIT + bytes, sm3: sm3.state() });
    yield sm3.calls + 1 + (encryption.sourceCalls ?? 0);
  }
  await onBodyDone?.();
  const { tail, digests } = await sealTail(cipher, plainLength, sm3);
  await sink.write(tail, positionOf(unitCount));
  return digests;
}

/** The last unit of an object whose plaintext has passed through `sm3`. */
export async function sealTail(
  { card, slot, tweakBase }: GmCipherContext,
  plainLength: number,
  sm3: Sm3Pair,
): Promise<{ tail: Uint8Array; digests: Sm3Digests }> {
  const { digest, plainSm3 } = await sm3.finish();
  const unit = tweakBase + unitCountOf(plainLength);
  const tail = await card.xtsUnits(slot, unit, tailUnit(plainLength, digest), true);
  return { tail, digests: inHex(digest, plainSm3) };
}

/** The header of an object that should be the one which `cipher` describes. */
export async function readHeader(cipher: GmCipherContext, source: GmObjectSource): Promise<GmHeader> {
  const head = await source.read(0, GM_HEADER_LEN, new Uint8Array(GM_HEADER_LEN));
  const header = parseHeader(head, source.length);
  if (header.keyId !== cipher.keyId || header.tweakBase !== cipher.tweakBase) {
    throw new GmIntegrityError('key-id');
  }
  return header;
}

export interface ObjectToRead {
  /** As `readHeader` gave it. */
  header: GmHeader;
  source: GmByteSource;
  plainDigest?: boolean;
}

/** Decrypts an object batch by batch, from its front to its end. Only `finish` tells whether it was sound. */
export class ObjectReader {
  /** For one batch of the object. */
  private readonly sealed: Uint8Array;

  private constructor(
    private readonly cipher: GmCipherContext,
    private readonly header: GmHeader,
    private readonly source: GmByteSource,
    readonly sm3: Sm3Pair,
  ) {
    this.sealed = new Uint8Array(Math.min(header.unitCount, GM_UNITS_PER_CALL) * GM_UNIT);
  }

  /** `saved`: the digests of the batches that were read before. */
  static async start(
    cipher: GmCipherContext,
    { header, source, plainDigest = false }: ObjectToRead,
    saved?: Sm3State,
  ): Promise<ObjectReader> {
    const { card, context } = cipher;
    const sm3 = saved ? Sm3Pair.restore(card, saved) : await Sm3Pair.start(card, context, plainDigest);
    return new ObjectReader(cipher, header, source, sm3);
  }

  /** The plaintext of the batch that begins with this unit. Whoever gets it clears it after use. */
  async read(unit: number): Promise<Uint8Array> {
    const { units, bytes } = batchAt(unit, this.header.plainLength);
    const batch = await this.decrypt(unit, units);
    const plain = batch.subarray(0, bytes);
    try {
      if (batch.subarray(bytes).some((byte) => byte !== 0)) throw new GmIntegrityError('digest');
      await this.sm3.update(plain);
    } catch (error) {
      batch.fill(0);
      throw error;
    }
    return plain;
  }

  async finish(): Promise<Sm3Digests> {
    const { unitCount, plainLength } = this.header;
    const expected = digestOfTail(await this.decrypt(unitCount, 1), plainLength);
    const { digest, plainSm3 } = await this.sm3.finish();
    if (!isEqual(digest, expected)) throw new GmIntegrityError('digest');
    return inHex(digest, plainSm3);
  }

  private async decrypt(unit: number, units: number): Promise<Uint8Array> {
    const { card, slot, tweakBase } = this.cipher;
    const sealed = this.sealed.subarray(0, units * GM_UNIT);
    await fill(sealed, this.source, positionOf(unit));
    return card.xtsUnits(slot, tweakBase + unit, sealed, false);
  }
}

export interface GmDecryptResult extends Sm3Digests {
  plainLength: number;
}

/** Decrypts a whole object. The sink gets the plaintext before it is known whether the object is sound. */
export async function decryptCore(
  cipher: GmCipherContext,
  source: GmObjectSource,
  sink: GmByteSink,
  onProgress?: OnProgress,
  plainDigest = false,
): Promise<GmDecryptResult> {
  const object = { header: await readHeader(cipher, source), source, plainDigest };
  return inBatches(cipher.card, decryptSteps(cipher, object, sink, onProgress));
}

async function* decryptSteps(
  cipher: GmCipherContext,
  object: ObjectToRead,
  sink: GmByteSink,
  onProgress?: OnProgress,
) {
  const { header } = object;
  const reader = await ObjectReader.start(cipher, object);
  for (let unit = 0; unit < header.unitCount; unit += GM_UNITS_PER_CALL) {
    const plain = await reader.read(unit);
    try {
      if (plain.length > 0) await sink.write(plain, unit * GM_UNIT);
    } finally {
      plain.fill(0);
    }
    await onProgress?.(unit * GM_UNIT + plain.length);
    yield reader.sm3.calls + 1;
  }
  return { ...(await reader.finish()), plainLength: header.plainLength };
}

/** Gives the whole object. */
export async function encryptBytes(cipher: GmCipherContext, plaintext: Uint8Array): Promise<Uint8Array> {
  const object = new Uint8Array(cipherSizeOf(plaintext.length));
  await encryptCore(cipher, plaintext.length, sourceOf(plaintext), sinkTo(object));
  return object;
}

/** Nothing of the plaintext leaves or stays when the object isn't sound. */
export async function decryptBytes(cipher: GmCipherContext, object: Uint8Array): Promise<Uint8Array> {
  const plaintext = new Uint8Array(parseHeader(object, object.length).plainLength);
  try {
    await decryptCore(cipher, sourceOf(object), sinkTo(plaintext));
  } catch (error) {
    plaintext.fill(0);
    throw error;
  }
  return plaintext;
}

function sourceOf(bytes: Uint8Array): GmObjectSource {
  return {
    length: bytes.length,
    read: async (offset, length) => bytes.subarray(offset, offset + length),
  };
}

function sinkTo(target: Uint8Array): GmByteSink {
  return { write: async (bytes, position) => target.set(bytes, position) };
}

async function fill(room: Uint8Array, source: GmByteSource, offset: number): Promise<void> {
  const bytes = await source.read(offset, room.length, room);
  if (bytes.length !== room.length) throw new Error('short read');
  if (bytes !== room) room.set(bytes);
}

/** Where the object holds this unit. */
export function positionOf(unit: number): number {
  return GM_HEADER_LEN + unit * GM_UNIT;
}

/** Units of the batch that begins with `unit`, and the bytes of plaintext in them. */
function batchAt(unit: number, plainLength: number): { units: number; bytes: number } {
  const units = Math.min(GM_UNITS_PER_CALL, unitCountOf(plainLength) - unit);
  return { units, bytes: Math.min(units * GM_UNIT, plainLength - unit * GM_UNIT) };
}

function inHex(digest: Uint8Array, plainSm3: Uint8Array | null): Sm3Digests {
  const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex');
  return { digest: hex(digest), plainSm3: plainSm3 && hex(plainSm3) };
}
