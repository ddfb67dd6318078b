import { CardAdapterError, type CardAdapterErrorCode } from '@corvel/card-adapter';
import type { GmCardPort } from '@corvel/card-host';
import { jsonOfAnswer } from '@corvel/contract';
import { windowsFiles, windowsPath } from '@corvel/windows-files';
import { type SerialChain, serialChain } from '../order/serial-chain';
import { GmKeyError } from './key-error';
import type { GmKeyRef, GmKeyService } from './key-service';
import { decryptBytes, encryptBytes } from './object-core';
import { parseHeader, tweakBaseOf } from './object-format';

/** Numbers reserved with each write of their file. */
const RESERVE = 64;

/** What says that a wrap is not for this card, or is none at all. */
const WRAP_REFUSED: readonly CardAdapterErrorCode[] = ['SM2_DEC_FAIL', 'KEY_ERR', 'INVALID_PARAM'];

/** The card refuses the store's key and the server doesn't know it: nothing sealed under it can ever be opened again. */
export class LocalKeyLostError extends Error {
  override readonly name = 'LocalKeyLostError';

  constructor() {
    super('local data key lost');
  }
}

/** The file that names the store's key is damaged. */
export class LocalKeyFileError extends Error {
  override readonly name = 'LocalKeyFileError';

  constructor() {
    super('local-key.json invalid');
  }
}

export interface SealerFiles {
  /** null when there is no such file. */
  read(path: string): Promise<Uint8Array | null>;
  /** Whole or not at all. */
  write(path: string, bytes: Uint8Array): Promise<void>;
}

/**
 * One chain for each folder, for what two sealers of it must not do at once: make its key, of which only one would be
 * kept, and reserve numbers. A store can be opened again while an earlier opening still waits for the server.
 */
const chains = new Map<string, SerialChain>();

const FILES: SealerFiles = { read: windowsFiles.readIfExists, write: windowsFiles.writeFileAtomic };

/** Seals the small files of one folder under a key of its own. */
export class LocalSealer {
  private constructor(
    private readonly inTurn: SerialChain,
    private readonly card: GmCardPort,
    private readonly keys: GmKeyService,
    private readonly key: GmKeyRef,
    private readonly seqPath: string,
    private readonly files: SealerFiles,
    private nextSeq: number,
    /** Numbers below it may be given out without a write. */
    private reserved = nextSeq,
  ) {}

  /** Opens the folder's key. A new one is registered as `scopeRef`, which needs the server. */
  static open(
    folder: string,
    card: GmCardPort,
    keys: GmKeyService,
    scopeRef: string,
    files = FILES,
  ): Promise<LocalSealer> {
    const inTurn = chains.get(folder) ?? serialChain();
    chains.set(folder, inTurn);
    return inTurn(async () => {
      const keyPath = windowsPath.join(folder, 'local-key.json');
      const stored = await files.read(keyPath);
      const store = (bytes: Uint8Array) => files.write(keyPath, bytes);
      const key = stored ? keyOf(stored) : await newKey(keys, scopeRef, store);
      if (stored) await probe(keys, key);
      const seqPath = windowsPath.join(folder, 'local-key.seq');
      return new LocalSealer(inTurn, card, keys, key, seqPath, files, seqOf(await files.read(seqPath)));
    });
  }

  /** The next object number. None is given out twice, however this run ends. */
  alloc(): Promise<number> {
    return this.inTurn(async () => {
      if (this.nextSeq >= this.reserved) {
        // Another sealer of the folder may have reserved some since.
        const free = Math.max(this.reserved, seqOf(await this.files.read(this.seqPath)));
        await this.files.write(this.seqPath, Buffer.from(String(free + RESERVE)));
        this.nextSeq = free;
        this.reserved = free + RESERVE;
      }
      this.nextSeq += 1;
      return this.nextSeq - 1;
    });
  }

  /** `context` names what is sealed; it opens only under the same. */
  async seal(plaintext: Uint8Array, context: string): Promise<Uint8Array> {
    const { card } = this;
    const { keyId, wrap } = this.key;
    const tweakBase = tweakBaseOf(await this.alloc());
    return this.keys.withKey(keyId, wrap, (slot) =>
      encryptBytes({ card, slot, keyId, tweakBase, context }, plaintext),
    );
  }

  async open(object: Uint8Array, context: string): Promise<Uint8Array> {
    const { card } = this;
    const { keyId, wrap } = this.key;
    const { tweakBase } = parseHeader(object, object.length);
    return this.keys.withKey(keyId, wrap, (slot) =>
      decryptBytes({ card, slot, keyId, tweakBase, context }, object),
    );
  }
}

async function newKey(
  keys: GmKeyService,
  objectRef: string,
  store: (bytes: Uint8Array) => Promise<void>,
): Promise<GmKeyRef> {
  const { keyId, wrapSelf } = await keys.createKey({ purpose: 'remark', objectRef });
  const wrap = Buffer.from(wrapSelf).toString('base64url');
  await store(Buffer.from(JSON.stringify({ keyId, wrap })));
  return { keyId, wrap: wrapSelf };
}

/** Loads the key; tells one that is lost for good from one that can't be had right now. */
async function probe(keys: GmKeyService, { keyId, wrap }: GmKeyRef): Promise<void> {
  try {
    await keys.withKey(keyId, wrap, async () => undefined);
  } catch (failure) {
    const cause = failure instanceof GmKeyError && failure.cause;
    // Otherwise the stored wrap may well open the store next time, whatever the server knows.
    if (!(cause instanceof CardAdapterError && WRAP_REFUSED.includes(cause.code))) throw failure;
    const answer = await keys.fetchWrap(keyId).catch((error) => error);
    if (answer instanceof GmKeyError && answer.reason === 'not-found') throw new LocalKeyLostError();
    throw failure;
  }
}

function keyOf(stored: Uint8Array): GmKeyRef {
  const { keyId, wrap } = (jsonOfAnswer(stored) ?? {}) as Record<string, unknown>;
  if (typeof keyId !== 'string' || typeof wrap !== 'string') throw new LocalKeyFileError();
  return { keyId, wrap: new Uint8Array(Buffer.from(wrap, 'base64url')) };
}

function seqOf(stored: Uint8Array | null): number {
  const text = stored ? Buffer.from(stored).toString() : '';
  const seq = /^\d+$/.test(text) ? Number(text) : 0;
  return Number.isSafeInteger(seq) ? seq : 0;
}
