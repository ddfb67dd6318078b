import { log } from '@corvel/log';
import { windowsFiles } from '@corvel/windows-files';
import { fileSink } from '../../gm/files';
import type { GmKeyRef, GmKeyring } from '../../gm/key-service';
import {
  decryptBytes,
  encryptBytes,
  encryptCore,
  type GmByteSource,
  type GmCipherContext,
} from '../../gm/object-core';
import { GM_TWEAK_SPAN, parseHeader, tweakBaseOf } from '../../gm/object-format';
import { Catalog } from './catalog';
import { isDamage, VaultReadError } from './errors';
import { VAULT_SCHEMA_VERSION, type VaultLayout } from './schema';

/**
 * Seals under the library's key, and keeps the snapshot "meta.enc". Every object gets a number of its own, above all
 * that the store has seen on the disk, so that no two share their tweaks.
 */
export class MetaStore {
  private nextSeq = 1;

  constructor(
    readonly layout: VaultLayout,
    readonly ring: GmKeyring,
    private readonly libKey: GmKeyRef,
    readonly libraryId: string,
  ) {}

  /** The highest object number seen or given out. */
  get highestSeq(): number {
    return this.nextSeq - 1;
  }

  seen(tweakBase: number): void {
    this.nextSeq = Math.max(this.nextSeq, Math.floor(tweakBase / GM_TWEAK_SPAN) + 1);
  }

  encrypt(value: unknown, context: string): Promise<Uint8Array> {
    const plain = Buffer.from(JSON.stringify(value));
    return this.withCipher(this.alloc(), context, (cipher) => encryptBytes(cipher, plain));
  }

  /** The object's number counts as taken even when it doesn't open. */
  async decrypt(object: Uint8Array, context: string): Promise<Buffer> {
    const { tweakBase } = parseHeader(object, object.length);
    this.seen(tweakBase);
    const plain = await this.withCipher(tweakBase, context, (cipher) => decryptBytes(cipher, object));
    return Buffer.from(plain.buffer, plain.byteOffset, plain.length);
  }

  async load(): Promise<{ catalog: Catalog; journalSeq: number }> {
    const object = await windowsFiles.readIfExists(this.layout.meta);
    if (!object) throw new VaultReadError('missing', 'meta.enc 缺失');
    let journalSeq = 0;
    try {
      const catalog = await Catalog.parse(await this.decrypt(object, this.metaContext), (head) => {
        if (head.schemaVersion !== VAULT_SCHEMA_VERSION || head.libraryId !== this.libraryId) {
          throw new VaultReadError('schema', `meta schema ${head.schemaVersion} 不受支持`);
        }
        journalSeq = head.journalSeq;
      });
      return { catalog, journalSeq };
    } catch (error) {
      throw isDamage(error) ? new VaultReadError('decrypt', 'meta.enc 无法解密', error) : error;
    }
  }

  /**
   * Replaces the snapshot by the one that `texts` make up; after a failure the old one stands. Gives whether the new
   * one is sure to outlast a power cut: it is in force either way, so nobody may undo what it relies on.
   */
  async save(texts: readonly Uint8Array[]): Promise<boolean> {
    const { meta, root } = this.layout;
    const length = texts.reduce((sum, text) => sum + text.length, 0);
    await windowsFiles.replaceFile(meta, (file) =>
      this.withCipher(this.alloc(), this.metaContext, (cipher) =>
        encryptCore(cipher, length, sourceOver(texts), fileSink(file)),
      ),
    );
    try {
      await windowsFiles.flushFolder(root);
      return true;
    } catch (error) {
      log.warn('[vault] snapshot saved, folder not flushed', error);
      return false;
    }
  }

  private get metaContext(): string {
    return `vault-meta|${this.libraryId}`;
  }

  /** The tweak base of a number that nobody had. */
  private alloc(): number {
    this.nextSeq += 1;
    return tweakBaseOf(this.highestSeq);
  }

  private withCipher<T>(
    tweakBase: number,
    context: string,
    work: (cipher: GmCipherContext) => Promise<T>,
  ): Promise<T> {
    const { card, keys } = this.ring;
    const { keyId, wrap } = this.libKey;
    return keys.withKey(keyId, wrap, (slot) => work({ card, slot, keyId, tweakBase, context }));
  }
}

function sourceOver(texts: readonly Uint8Array[]): GmByteSource {
  return {
    read: async (offset, length, room) => {
      let start = -offset;
      for (const text of texts) {
        if (start < length && start + text.length > 0) {
          room.set(text.subarray(Math.max(0, -start), length - start), Math.max(0, start));
        }
        start += text.length;
      }
      return room;
    },
  };
}
