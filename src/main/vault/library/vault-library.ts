import { asOneOperation } from '../../gm/card-batches';
import type { GmKeyring } from '../../gm/key-service';
import type { SerialChain } from '../../order/serial-chain';
import type { Catalog } from './catalog';
import { ContentFiles } from './content-files';
import { VaultClosedError } from './errors';
import type { Journal } from './journal';
import type { MetaStore } from './meta-store';
import {
  type AssetRecord,
  type Change,
  type JournalOp,
  VAULT_SCHEMA_VERSION,
  type VaultLayout,
} from './schema';

export interface LibraryParts {
  store: MetaStore;
  journal: Journal;
  catalog: Catalog;
  /** As the snapshot on the disk has it. */
  journalSeq: number;
  /** Shared with every other opening of the same folder. */
  inTurn: SerialChain;
  nowIso: () => string;
}

/**
 * An open vault: its state, the queue in which changes wait their turn, and the commit by which each takes effect.
 * What can be done with it stands in the files beside this one, as functions.
 */
export class VaultLibrary {
  readonly layout: VaultLayout;
  /** The last committed state. */
  readonly catalog: Catalog;
  readonly files: ContentFiles;
  readonly nowIso: () => string;
  private savedJournalSeq: number;
  private closed = false;
  /** Reads of each asset's content that are under way. */
  private readonly readers = new Map<string, number>();

  constructor(private readonly parts: LibraryParts) {
    this.layout = parts.store.layout;
    this.catalog = parts.catalog;
    this.files = new ContentFiles(this.layout, this.catalog.assets);
    this.nowIso = parts.nowIso;
    this.savedJournalSeq = parts.journalSeq;
  }

  get isClosed(): boolean {
    return this.closed;
  }

  /** Fails once the vault is closed: its keys would load again, and stay on the card. */
  get ring(): GmKeyring {
    this.assertOpen();
    return this.parts.store.ring;
  }

  /** No folder and no asset, not even one that is being deleted. */
  get isEmpty(): boolean {
    return this.catalog.assets.size === 0 && this.catalog.folders.size === 0;
  }

  /** The record of an active asset. */
  asset(assetId: string): AssetRecord | null {
    const asset = this.catalog.assets.get(assetId);
    return asset?.lifecycle === 'active' ? asset : null;
  }

  assertOpen(): void {
    if (this.closed) throw new VaultClosedError();
  }

  /** From now on no commit begins. Settles when one that has begun is whole; it needs the keys until then. */
  close(): Promise<void> {
    this.closed = true;
    return this.parts.inTurn(async () => undefined);
  }

  /** Runs a change after all earlier ones. It must look again at whatever it depends on. */
  serial<T>(step: () => Promise<T>): Promise<T> {
    return this.parts.inTurn(() => {
      this.assertOpen();
      return step();
    });
  }

  /**
   * The only way to change a vault, within `serial`: journal, then snapshot, then memory. After a failure the state is
   * the old one, here and on the disk. Gives whether the change is sure to outlast a power cut.
   */
  async commit(change: Change, op?: JournalOp): Promise<boolean> {
    const { journal } = this.parts;
    return asOneOperation(this.ring.card, async () => {
      await journal.noticeLoss();
      // While the snapshot counts on records that are gone, one that broke off in their place would keep it shut.
      if (journal.length < this.savedJournalSeq) await this.save(journal.length);
      // It counts on no further record before an append has flushed the journal.
      if (!op) return this.save(this.savedJournalSeq, change);
      await journal.append(op, this.nowIso());
      return this.save(journal.length, change);
    });
  }

  isBeingRead(assetId: string): boolean {
    return this.readers.has(assetId);
  }

  /** Meanwhile the asset can be neither deleted nor replaced. */
  async whileReading<T>(assetId: string, read: () => Promise<T>): Promise<T> {
    this.readers.set(assetId, (this.readers.get(assetId) ?? 0) + 1);
    try {
      return await read();
    } finally {
      const others = this.readers.get(assetId)! - 1;
      if (others === 0) this.readers.delete(assetId);
      else this.readers.set(assetId, others);
    }
  }

  /** Frees the slot of a content key that is of no more use. */
  releaseKey(keyId: string): Promise<void> {
    return this.parts.store.ring.keys.release(keyId);
  }

  private async save(journalSeq: number, change?: Change): Promise<boolean> {
    const { store } = this.parts;
    const head = {
      schemaVersion: VAULT_SCHEMA_VERSION,
      libraryId: store.libraryId,
      journalSeq,
    };
    const staged = this.catalog.stage(head, change);
    const isDurable = await store.save(staged.texts);
    const before = change?.table === 'assets' ? this.catalog.assets.get(change.id) : undefined;
    staged.apply();
    this.savedJournalSeq = journalSeq;
    if (change?.table === 'assets' && change.record?.content !== before?.content)
      this.files.forget(change.id);
    return isDurable;
  }
}
