/*
 * Brings folders and files into one row shape, then filters, counts and sorts such rows for the
 * lists. `listingToRows` makes the rows; the filters and `sortRows` return new arrays and leave
 * their input as it was, so they can be chained. Two caches rest on object identity: search keys
 * belong to a list, remembered places to single rows. Lists and rows must therefore be replaced,
 * not changed in place.
 */
import { lookup } from '@corvel/i18n';
import { FILE_KIND_LABEL_KEYS, FILE_KINDS, type FileKind, fileKindOf } from '#shared/asset-kind';
import type { AssetWire, FolderWire, LabelEntry, ProvenanceKind, VaultListing } from '#shared/vault';
import { nameKey } from '#shared/vault-names';
import { presetCategoryId } from '#shared/vault-presets';
import type { TabItem } from '../kit';

/** A folder or a file, as the lists show it. */
export interface VaultListRow {
  id: string;
  kind: 'folder' | 'file';
  /** A file's is without the extension. */
  name: string;
  extension: string;
  /**
   * Null for a folder. Sorting counts null as -1, so it stays apart from an empty file's 0.
   */
  size: number | null;
  /**
   * Compared as text when sorting, so all rows need the same date format with the largest unit
   * first, as in 2026-01-01T00:00:00Z.
   */
  modifiedAt: string;
  /** Null or absent at the top level. */
  parentId?: string | null;
  childCount?: number;
  tagIds?: readonly string[];
  categoryId?: string | null;
  source?: ProvenanceKind;
  importedAt?: string;
}

type Rows = readonly VaultListRow[];

/**
 * `folderId` becomes `parentId`, so that files and folders name their parent in the same field and
 * `rowsInFolder` can treat them alike.
 */
export function assetToRow({ folderId, ...asset }: AssetWire): VaultListRow {
  return { ...asset, kind: 'file', parentId: folderId };
}

export function folderToRow(folder: FolderWire): VaultListRow {
  return { ...folder, kind: 'folder', extension: '', size: null };
}

export function listingToRows({ folders, assets }: VaultListing): VaultListRow[] {
  return [...folders.map(folderToRow), ...assets.map(assetToRow)];
}

export function rowTypeLabel(row: VaultListRow): string {
  return row.kind === 'folder' ? lookup('assets.list.type.folder') : row.extension;
}

/** An extension as a file's type among its facts. */
export function typeText(extension: string): string {
  // An empty extension is falsy after upper-casing too, and shows as a dash.
  return extension.toUpperCase() || '—';
}

// Colours

export type LabelColor = NonNullable<TabItem['color']>;

const TAG_COLORS = new Map<string, LabelColor>([
  ['t-legal', 'primary'],
  ['t-finance', 'success'],
  ['t-personal', 'secondary'],
  ['t-engineering', 'info'],
  ['t-certificate', 'warning'],
  ['t-contract', 'primary'],
  ['t-important', 'error'],
  ['t-signed', 'success'],
]);

/**
 * A tag outside the table gets the primary colour.
 */
export function tagColor(tagId: string): LabelColor {
  return TAG_COLORS.get(tagId) ?? 'primary';
}

/**
 * Means "no filter" to both the category and the kind filter, which test for it first. No category
 * may have it as its id.
 */
export const ALL_TAB = 'all';

const FILE_KIND_COLORS: Record<FileKind, LabelColor> = {
  document: 'primary',
  image: 'success',
  video: 'error',
  audio: 'secondary',
  spreadsheet: 'info',
  presentation: 'warning',
  archive: 'warning',
  program: 'default',
  other: 'default',
};

/**
 * Finds the kind by making each kind's preset id and comparing. A category that matches none of
 * them gets the primary colour.
 */
export function categoryColor(categoryId: string): LabelColor {
  const kind = FILE_KINDS.find((each) => presetCategoryId(each) === categoryId);
  return kind ? FILE_KIND_COLORS[kind] : 'primary';
}

// Filters: each gives a new list in the same order

const searchKeys = new WeakMap<Rows, string[]>();

/** By name, never by extension. The names of one list are normalised once, however often it is searched. */
export function searchRows(rows: Rows, query: string): VaultListRow[] {
  // Query and names go through the same `nameKey`, or a difference in case or width would hide a
  // match.
  const wanted = nameKey(query);
  if (wanted === '') return [...rows];
  const keys = searchKeys.get(rows) ?? rows.map(({ name }) => nameKey(name));
  // Kept under the array itself, and weakly, so the keys can go when the list does. Another array,
  // even with the same rows, gets keys of its own.
  searchKeys.set(rows, keys);
  return rows.filter((_row, index) => keys[index]!.includes(wanted));
}

/** Any of the tags is enough. */
export function filterRowsByTags(rows: Rows, tagIds: readonly string[]): VaultListRow[] {
  // No chosen tag means no filter. Without this line `some` would find nothing and the list would
  // be empty.
  if (tagIds.length === 0) return [...rows];
  return rows.filter((row) => row.tagIds?.some((id) => tagIds.includes(id)));
}

export function filterRowsByCategory(rows: Rows, tab: string): VaultListRow[] {
  return tab === ALL_TAB ? [...rows] : rows.filter((row) => row.kind === 'file' && row.categoryId === tab);
}

export function filterRowsByKind(rows: Rows, tab: string): VaultListRow[] {
  if (tab === ALL_TAB) return [...rows];
  // The kind is worked out from the extension on each call; a row doesn't store it.
  return rows.filter((row) => row.kind === 'file' && fileKindOf(row.extension) === tab);
}

export function rowsInFolder(rows: Rows, folderId: string | null): VaultListRow[] {
  // An absent parent counts as null, so a `folderId` of null gives the top level, both folders and
  // files.
  return rows.filter((row) => (row.parentId ?? null) === folderId);
}

/** The folders from the top level down to this one, as far as the list has them. */
export function folderTrail(rows: Rows, folderId: string | null): VaultListRow[] {
  const trail: VaultListRow[] = [];
  const folderOf = (id: string | null | undefined) =>
    rows.find((row) => row.kind === 'folder' && row.id === id);
  // Each parent goes in front: b inside a gives [b], then [a, b]. The walk ends at the top level,
  // at a parent that the list lacks, or at a folder already in the trail, which would otherwise
  // repeat for ever. A null `folderId` matches no row and gives an empty trail.
  for (let at = folderOf(folderId); at && !trail.includes(at); at = folderOf(at.parentId)) trail.unshift(at);
  return trail;
}

// Tabs

function allTab(rows: Rows): TabItem {
  return {
    value: ALL_TAB,
    label: lookup('assets.kind.all'),
    count: rows.length,
    color: 'default',
    filled: true,
  };
}

export function categoryTabs(rows: Rows, categories: readonly LabelEntry[]): TabItem[] {
  // A Map keeps the order in which ids were added, so the tabs stand as the categories were given.
  const tabs = new Map(
    categories.map(({ id, name }) => [id, { value: id, label: name, count: 0, color: categoryColor(id) }]),
  );
  for (const { kind, categoryId } of rows) {
    // A file without a category, or with one that has no tab, counts in the first tab alone. The
    // counts can therefore add up to less than the total.
    const tab = kind === 'file' && categoryId ? tabs.get(categoryId) : undefined;
    if (tab) tab.count++;
  }
  return [allTab(rows), ...tabs.values()];
}

export function kindTabs(rows: Rows): TabItem[] {
  return [
    allTab(rows),
    ...FILE_KINDS.map((kind) => ({
      value: kind,
      label: lookup(FILE_KIND_LABEL_KEYS[kind]),
      count: filterRowsByKind(rows, kind).length,
      color: FILE_KIND_COLORS[kind],
    })),
  ];
}

// Order

export interface VaultSort {
  key: 'name' | 'size' | 'type' | 'modified';
  direction: 'asc' | 'desc';
}

export const DEFAULT_SORT: VaultSort = { key: 'name', direction: 'asc' };

/**
 * `numeric` puts "plan 2" before "Plan 10". `base` treats names that differ only in case or accent
 * as equal, so ties are common and need a further rule.
 */
const NAME_COLLATOR = new Intl.Collator('zh-Hans-CN', { numeric: true, sensitivity: 'base' });

const COMPARISONS: Record<VaultSort['key'], (a: VaultListRow, b: VaultListRow) => number> = {
  name: (a, b) => NAME_COLLATOR.compare(a.name, b.name),
  size: (a, b) => (a.size ?? -1) - (b.size ?? -1),
  type: (a, b) => (a.extension === b.extension ? 0 : NAME_COLLATOR.compare(a.extension, b.extension)),
  // Gives 1, -1 or 0: for a later `a` it is 1 - 0, for equal times 0 - 0.
  modified: (a, b) => Number(a.modifiedAt > b.modifiedAt) - Number(a.modifiedAt < b.modifiedAt),
};

/** Folders come first, and equal rows by rising name, in either direction. */
export function sortRows(rows: Rows, { key, direction }: VaultSort): VaultListRow[] {
  // Applied to the chosen key alone. For equal sizes -1 * 0 is still falsy, so the comparison
  // moves on to the rising name, and then to the id.
  const sign = direction === 'asc' ? 1 : -1;
  return rows.toSorted(
    (a, b) =>
      Number(b.kind === 'folder') - Number(a.kind === 'folder') ||
      sign * COMPARISONS[key](a, b) ||
      COMPARISONS.name(a, b) ||
      a.id.localeCompare(b.id),
  );
}

/** Sorts as `sortRows` does, and remembers the order: rows that a filter has left are put in it without comparing. */
export function rowSorter(sort: VaultSort): (rows: Rows) => VaultListRow[] {
  // The place of each row in the last full sort, by row object. A row that was built anew is
  // unknown, even with the same id.
  let places = new Map<VaultListRow, number>();
  return (rows) => {
    // One slot for each remembered place. After art, zoo, two, ten, the rows ten and art go into
    // slots 3 and 0; the gaps drop out and leave art, ten.
    const slots = new Array<VaultListRow | undefined>(places.size);
    const allKnown = rows.every((row) => {
      const place = places.get(row);
      if (place !== undefined) slots[place] = row;
      return place !== undefined;
    });
    if (allKnown) return slots.filter((row) => row !== undefined);
    const sorted = sortRows(rows, sort);
    // Replaces the old places instead of adding to them, since places from two sorts don't fit
    // together.
    places = new Map(sorted.map((row, place) => [row, place]));
    return sorted;
  };
}

/**
 * Choosing the current key again turns asc to desc and back. Another key starts at asc, whatever
 * the last direction was.
 */
export function nextSort(current: VaultSort, key: VaultSort['key']): VaultSort {
  return { key, direction: current.key === key && current.direction === 'asc' ? 'desc' : 'asc' };
}
