/** The vault's records as the page sees them. */
import {
  type AssetWire,
  type FolderCrumb,
  type FolderOption,
  type FolderWire,
  HOME_FOLDER_LIMIT,
  type LabelEntry,
  type VaultLabels,
  type VaultListing,
  type VaultOverview,
} from '#shared/vault';
import { PRESET_CATEGORY_IDS, PRESET_TAG_IDS } from '#shared/vault-presets';
import { compareTexts } from '../compare-texts';
import type { Catalog } from './library/catalog';
import { folderPath, query, subfolders } from './library/queries';
import type { AssetRecord, FolderRecord, LabelRecord } from './library/schema';

/**
 * Numeric order puts "Folder 2" before "Folder 10", which a comparison by characters would
 * reverse.
 */
const FOLDER_COLLATOR = new Intl.Collator('zh-Hans-CN', { numeric: true });

/**
 * The size comes from the content and the import time and source from the provenance, while
 * `modifiedAt` is the record's own `updatedAt`. The content's version isn't passed on.
 */
export function assetWire(asset: AssetRecord): AssetWire {
  return {
    id: asset.assetId,
    name: asset.name,
    extension: asset.fileExtension,
    size: asset.content.size,
    modifiedAt: asset.updatedAt,
    importedAt: asset.provenance.importedAt,
    folderId: asset.folderId,
    categoryId: asset.categoryId,
    tagIds: asset.tagIds,
    source: asset.provenance.kind,
  };
}

export function folderWire(
  catalog: Catalog,
  { folderId, name, parentId, updatedAt }: FolderRecord,
): FolderWire {
  const { folders, assets } = catalog.contentsOf(folderId);
  // Folders and assets are counted together: 2 folders and 5 assets give 7.
  return { id: folderId, name, parentId, modifiedAt: updatedAt, childCount: folders.size + assets.size };
}

export function crumbs(catalog: Catalog, folderId: string | null): FolderCrumb[] {
  return folderPath(catalog, folderId).map((folder) => ({ id: folder.folderId, name: folder.name }));
}

export function overview(catalog: Catalog): VaultOverview {
  // `changedLast` holds whole asset records, so it is taken out of the figures and sent separately
  // as `recent`, in wire form.
  const { changedLast, ...figures } = catalog.summary();
  // The folders are sorted newest first, with `a` and `b` swapped in the comparison, before the
  // list is cut. Cutting first could drop a folder that was changed a moment ago.
  return {
    stats: { ...figures, folderCount: catalog.folders.size },
    folders: subfolders(catalog, null)
      .sort((a, b) => compareTexts(b.updatedAt, a.updatedAt))
      .slice(0, HOME_FOLDER_LIMIT)
      .map((folder) => folderWire(catalog, folder)),
    recent: changedLast.map(assetWire),
  };
}

export function listing(catalog: Catalog, folderId: string | null): VaultListing {
  return {
    folderId,
    path: crumbs(catalog, folderId),
    folders: subfolders(catalog, folderId).map((folder) => folderWire(catalog, folder)),
    assets: query(catalog, { folderId, directOnly: true }).map(assetWire),
  };
}

/**
 * Lists the tree depth first, each folder followed by its whole subtree before its next sibling. A
 * containing B, with C beside A, gives A at depth 1, B at 2 and C at 1. The recursion ends because
 * folders run out, so parent links must not form a circle.
 */
export function folderOptions(catalog: Catalog, parentId: string | null = null, depth = 1): FolderOption[] {
  return subfolders(catalog, parentId)
    .sort((a, b) => FOLDER_COLLATOR.compare(a.name, b.name) || compareTexts(a.folderId, b.folderId))
    .flatMap(({ folderId: id, name }) => [{ id, name, depth }, ...folderOptions(catalog, id, depth + 1)]);
}

export function labels({ categories, tags }: Catalog): VaultLabels {
  return {
    categories: orderedLabels(categories.values(), PRESET_CATEGORY_IDS),
    tags: orderedLabels(tags.values(), PRESET_TAG_IDS),
  };
}

/** The presets in their own order, then the user's as they were made. */
function orderedLabels(records: Iterable<LabelRecord>, presets: readonly string[]): LabelEntry[] {
  // Every label that isn't a preset shares the rank after the last one. With 5 presets these rank
  // 0 to 4 and the user's labels 5, so creation time and then the id decide among the latter.
  const rank = ({ id }: LabelRecord) => (presets.includes(id) ? presets.indexOf(id) : presets.length);
  return [...records]
    .sort((a, b) => rank(a) - rank(b) || compareTexts(a.createdAt, b.createdAt) || compareTexts(a.id, b.id))
    .map(({ id, name }) => ({ id, name, preset: presets.includes(id) }));
}
