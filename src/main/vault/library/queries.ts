/** Questions that a vault answers from memory. null as a folder is the top level. */
import { type FileKind, fileKindOf } from '#shared/asset-kind';
import type { ProvenanceKind } from '#shared/vault';
import { nameKey } from '#shared/vault-names';
import { FALLBACK_CATEGORY_ID, presetCategoryId } from '#shared/vault-presets';
import { compareTexts } from '../../compare-texts';
import { assetKey, type Catalog, newestFirst } from './catalog';
import type { AssetRecord, FolderRecord } from './schema';

export const UNCATEGORIZED = 'uncategorized';

export interface AssetQuery {
  /** Part of the name. */
  text?: string;
  /** With the folders below it, unless `directOnly`. */
  folderId?: string | null;
  directOnly?: boolean;
  /** A category's id, or `UNCATEGORIZED`. */
  categoryId?: string;
  tagId?: string;
  fileKind?: FileKind;
  provenanceKind?: ProvenanceKind;
  /** Newest first without it. */
  sort?: 'name';
}

const COLLATOR = new Intl.Collator('zh-Hans-CN');

/** The active assets that pass every filter given. */
export function query(catalog: Catalog, q: AssetQuery = {}): AssetRecord[] {
  const { folderId = null, categoryId, tagId, fileKind, provenanceKind } = q;
  const folders = q.directOnly && q.folderId !== undefined ? [folderId] : descendants(catalog, folderId);
  const text = nameKey(q.text ?? '');
  const byName = (a: AssetRecord, b: AssetRecord) =>
    COLLATOR.compare(a.name, b.name) || compareTexts(a.assetId, b.assetId);
  return folders
    .flatMap((id) => [...catalog.contentsOf(id).assets.values()])
    .filter(
      (asset) =>
        (text === '' || nameKey(asset.name).includes(text)) &&
        (categoryId === undefined || (asset.categoryId ?? UNCATEGORIZED) === categoryId) &&
        (tagId === undefined || asset.tagIds.includes(tagId)) &&
        (fileKind === undefined || asset.fileKind === fileKind) &&
        (provenanceKind === undefined || asset.provenance.kind === provenanceKind),
    )
    .sort(q.sort === 'name' ? byName : newestFirst);
}

export function folderExists(catalog: Catalog, folderId: string | null): boolean {
  return folderId === null || catalog.folders.has(folderId);
}

export function subfolders(catalog: Catalog, folderId: string | null): FolderRecord[] {
  return [...catalog.contentsOf(folderId).folders.values()];
}

/** From the top-level folder down to this one; its length is the folder's depth. */
export function folderPath(catalog: Catalog, folderId: string | null): FolderRecord[] {
  const folder = folderId === null ? undefined : catalog.folders.get(folderId);
  return folder ? [...folderPath(catalog, folder.parentId), folder] : [];
}

/** 1 for a folder without folders in it. */
export function subtreeHeight(catalog: Catalog, folderId: string): number {
  const heights = subfolders(catalog, folderId).map((folder) => subtreeHeight(catalog, folder.folderId));
  return 1 + heights.reduce((most, height) => Math.max(most, height), 0);
}

/** The folder itself, then all below it, level by level. */
export function descendants(catalog: Catalog, folderId: string | null): (string | null)[] {
  const found = [folderId];
  for (const id of found) for (const child of catalog.contentsOf(id).folders.keys()) found.push(child);
  return found;
}

export function labelsExist(
  catalog: Catalog,
  categoryId: string | null | undefined,
  tagIds: readonly string[] = [],
): boolean {
  const hasCategory = categoryId === null || categoryId === undefined || catalog.categories.has(categoryId);
  return hasCategory && tagIds.every((id) => catalog.tags.has(id));
}

export function assetNameTaken(
  catalog: Catalog,
  folderId: string | null,
  name: string,
  ext: string,
  exceptId?: string,
): boolean {
  const holder = catalog.contentsOf(folderId).names.get(assetKey(name, ext));
  return holder !== undefined && holder !== exceptId;
}

/** The one that a file gets unless another is chosen. */
export function defaultCategory(catalog: Catalog, ext: string): string | null {
  const candidates = [presetCategoryId(fileKindOf(ext)), FALLBACK_CATEGORY_ID];
  return candidates.find((id) => catalog.categories.has(id)) ?? null;
}
