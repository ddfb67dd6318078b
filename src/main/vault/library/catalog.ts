import { setImmediate as letOthersRun } from 'node:timers/promises';
import { HOME_RECENT_LIMIT } from '#shared/vault';
import { nameKey } from '#shared/vault-names';
import { compareTexts } from '../../compare-texts';
import { Leaders } from './leaders';
import type {
  AssetRecord,
  Change,
  FolderRecord,
  LabelRecord,
  SnapshotHead,
  TableName,
  VaultMeta,
} from './schema';
import { SnapshotTable, type StagedChange } from './snapshot-table';

/** In the order of the snapshot's text, with what their ids begin with. */
const TABLES = [
  ['folders', 'f-'],
  ['assets', 'a-'],
  ['categories', 'c-'],
  ['tags', 't-'],
] as const satisfies [TableName, string][];

/** What lies directly in one folder. */
export interface FolderContents {
  folders: ReadonlyMap<string, FolderRecord>;
  /** The active ones. */
  assets: ReadonlyMap<string, AssetRecord>;
  /** Their ids by `assetKey`. */
  names: ReadonlyMap<string, string>;
  /** Assets that are being deleted. */
  deleting: number;
}

class FolderIndex implements FolderContents {
  readonly folders = new Map<string, FolderRecord>();
  readonly assets = new Map<string, AssetRecord>();
  readonly names = new Map<string, string>();
  deleting = 0;
}

/** Two assets of one folder never have the same. */
export function assetKey(name: string, ext: string): string {
  return `${ext.toLowerCase()}\0${nameKey(name)}`;
}

export function newestFirst(a: AssetRecord, b: AssetRecord): number {
  return compareTexts(b.createdAt, a.createdAt) || compareTexts(b.assetId, a.assetId);
}

/**
 * A vault's state in memory: the records of its snapshot, their text, and indexes, so that nothing asked often goes
 * through all of them. Records are never changed, only put in each other's place.
 */
export class Catalog {
  readonly folders = new SnapshotTable<FolderRecord>();
  /** Those being deleted too. */
  readonly assets = new SnapshotTable<AssetRecord>();
  readonly categories = new SnapshotTable<LabelRecord>();
  readonly tags = new SnapshotTable<LabelRecord>();

  private readonly byFolder = new Map<string | null, FolderIndex>();
  private readonly byOp = new Map<string, AssetRecord>();
  private assetCount = 0;
  private totalBytes = 0;
  private readonly changedLast = new Leaders<AssetRecord>(
    HOME_RECENT_LIMIT,
    (a, b) => compareTexts(b.updatedAt, a.updatedAt) || newestFirst(a, b),
    () => this.activeAssets(),
  );
  private readonly importedLast = new Leaders<AssetRecord>(
    1,
    (a, b) => compareTexts(b.provenance.importedAt, a.provenance.importedAt),
    () => this.activeAssets(),
  );

  /**
   * Reads a snapshot's JSON piece by piece, letting other work run in between. `accept` sees its head first, and may
   * throw. The catalog keeps `text`.
   */
  static async parse(text: Buffer, accept: (head: SnapshotHead) => void = () => undefined): Promise<Catalog> {
    const parts = cutIntoTables(text) ?? cutIntoTables(Buffer.from(inOurOrder(JSON.parse(text.toString()))));
    if (!parts) throw new SyntaxError('not a snapshot');
    accept(parts.head);
    const catalog = new Catalog();
    for (const [index, [table, idPrefix]] of TABLES.entries()) {
      for (const records of catalog[table].load(parts.bodies[index]!, idPrefix)) {
        for (const record of records) catalog.reindex(table, undefined, record);
        await letOthersRun();
      }
    }
    return catalog;
  }

  contentsOf(folderId: string | null): FolderContents {
    return this.byFolder.get(folderId) ?? new FolderIndex();
  }

  *activeAssets(): Generator<AssetRecord> {
    for (const asset of this.assets.values()) if (asset.lifecycle === 'active') yield asset;
  }

  /** The active asset that this import made. */
  assetOfOp(opId: string): AssetRecord | undefined {
    return this.byOp.get(opId);
  }

  /** Of the active assets. */
  summary() {
    return {
      assetCount: this.assetCount,
      totalBytes: this.totalBytes,
      lastImportedAt: this.importedLast.list()[0]?.provenance.importedAt ?? null,
      changedLast: this.changedLast.list(),
    };
  }

  /** The whole snapshot's text as it will be with the change, which nobody sees until it is applied. */
  stage(head: SnapshotHead, change?: Change): StagedChange {
    const staged = change && (this[change.table] as SnapshotTable<unknown>).stage(change.id, change.record);
    const texts = TABLES.flatMap(([table], index) => [
      Buffer.from(`${index === 0 ? JSON.stringify(head).slice(0, -1) : '}'},"${table}":{`),
      ...(staged && change.table === table ? staged.texts : this[table].texts()),
    ]);
    return {
      texts: [...texts, Buffer.from('}}')],
      apply: () => {
        if (!staged) return;
        const before = this[change.table].get(change.id);
        staged.apply();
        this.reindex(change.table, before, change.record ?? undefined);
      },
    };
  }

  private reindex(table: TableName, before: unknown, after: unknown): void {
    if (table === 'folders') this.reindexFolder(before as FolderRecord, after as FolderRecord);
    if (table === 'assets') this.reindexAsset(before as AssetRecord, after as AssetRecord);
  }

  private reindexAsset(before: AssetRecord | undefined, after: AssetRecord | undefined): void {
    if (before) this.removeAsset(before);
    if (after) this.addAsset(after);
    const ifActive = (asset?: AssetRecord) => (asset?.lifecycle === 'active' ? asset : undefined);
    this.changedLast.change(ifActive(before), ifActive(after));
    this.importedLast.change(ifActive(before), ifActive(after));
  }

  private reindexFolder(before: FolderRecord | undefined, after: FolderRecord | undefined): void {
    if (before && before.parentId !== after?.parentId)
      this.indexOf(before.parentId).folders.delete(before.folderId);
    if (after) this.indexOf(after.parentId).folders.set(after.folderId, after);
    else if (before) this.byFolder.delete(before.folderId);
  }

  private addAsset(asset: AssetRecord): void {
    const index = this.indexOf(asset.folderId);
    if (asset.lifecycle !== 'active') {
      index.deleting += 1;
      return;
    }
    index.assets.set(asset.assetId, asset);
    index.names.set(assetKey(asset.name, asset.fileExtension), asset.assetId);
    this.byOp.set(asset.createdByOp, asset);
    this.assetCount += 1;
    this.totalBytes += asset.content.size;
  }

  private removeAsset(asset: AssetRecord): void {
    const index = this.indexOf(asset.folderId);
    if (asset.lifecycle !== 'active') {
      index.deleting -= 1;
      return;
    }
    index.assets.delete(asset.assetId);
    index.names.delete(assetKey(asset.name, asset.fileExtension));
    this.byOp.delete(asset.createdByOp);
    this.assetCount -= 1;
    this.totalBytes -= asset.content.size;
  }

  private indexOf(folderId: string | null): FolderIndex {
    const index = this.byFolder.get(folderId) ?? new FolderIndex();
    this.byFolder.set(folderId, index);
    return index;
  }
}

/** The head, and the text between each table's braces; null unless they stand as `stage` writes them. */
function cutIntoTables(text: Buffer): { head: SnapshotHead; bodies: Buffer[] } | null {
  const openings = TABLES.map(([table], index) => `${index === 0 ? '' : '}'},"${table}":{`);
  // The assets are nearly all of it: what follows them is looked for from the end.
  const places = openings.map((opening, index) =>
    index < 2 ? text.indexOf(opening) : text.lastIndexOf(opening),
  );
  places.push(text.lastIndexOf('}}'));
  const isInOrder = places.every((place, index) => place > (places[index - 1] ?? -1));
  if (!isInOrder || places.at(-1) !== text.length - 2) return null;
  return {
    head: JSON.parse(`${text.subarray(0, places[0])}}`),
    bodies: openings.map((opening, index) =>
      text.subarray(places[index]! + opening.length, places[index + 1]),
    ),
  };
}

/** Tables that are absent count as empty, so that the head of another schema can still be looked at. */
function inOurOrder(meta: Partial<VaultMeta> | null): string {
  const { schemaVersion = null, libraryId, journalSeq } = meta ?? {};
  const tables = Object.fromEntries(TABLES.map(([table]) => [table, meta?.[table] ?? {}]));
  return JSON.stringify({ schemaVersion, libraryId, journalSeq, ...tables });
}
