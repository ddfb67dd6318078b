/*
 * Checks sorting, filtering, tab counts and folder trails on small hand-made rows, then card
 * stepping, text decoding and date writing. Results are mostly flattened to a string of ids, so
 * one expectation covers both content and order. The order and filter cases share one list, so a
 * function that changed its input would disturb the cases after it.
 */
import { describe, expect, it } from 'vitest';
import { formatAssetDate } from '../lib/format-date';
import { decodePreviewText } from './decode-preview-text';
import { gridStep } from './grid-step';
import {
  categoryTabs,
  DEFAULT_SORT,
  filterRowsByCategory,
  filterRowsByTags,
  folderTrail,
  kindTabs,
  rowSorter,
  searchRows,
  sortRows,
  type VaultListRow,
} from './list-model';

/**
 * The overrides are spread last and win, so a case names just the facts that it depends on.
 */
function row(id: string, name: string, more: Partial<VaultListRow> = {}): VaultListRow {
  return { id, kind: 'file', name, extension: 'pdf', size: 1, modifiedAt: '2026-01-01T00:00:00Z', ...more };
}
/**
 * No extension and a null size, as `folderToRow` gives them.
 */
const folder = (id: string, name: string, parentId?: string) =>
  row(id, name, { kind: 'folder', extension: '', size: null, parentId });
const ids = (rows: readonly VaultListRow[]) => rows.map(({ id }) => id).join(' ');

/**
 * Holds ties on purpose: two files of size 5, two of type pdf, and folders with equal dates. The
 * given order is not sorted by any key, so an unsorted result shows.
 */
const ROWS = [
  row('ten', 'Plan 10', { size: 5, tagIds: ['t-a'], categoryId: 'c-document' }),
  folder('zoo', 'Zoo'),
  row('two', 'plan 2', { size: 5, extension: 'jpg', tagIds: ['t-b'], modifiedAt: '2026-03-01T00:00:00Z' }),
  row('big', 'Ｒeport', { size: 9, categoryId: 'c-document', modifiedAt: '2026-02-01T00:00:00Z' }),
  folder('art', 'Art'),
];

describe('order', () => {
  // With size falling, "two" and "ten" tie at 5 and still stand by rising name, 2 before 10. Only
  // the chosen key is turned round, not the tie-breaks.
  it.each([
    ['name', 'asc', 'art zoo two ten big'],
    ['name', 'desc', 'zoo art big ten two'],
    ['size', 'desc', 'art zoo big two ten'],
    ['type', 'desc', 'art zoo ten big two'],
    ['modified', 'asc', 'art zoo ten big two'],
  ] as const)('by %s, %s: folders first, equal rows by rising name', (key, direction, expected) =>
    expect(ids(sortRows(ROWS, { key, direction }))).toBe(expected),
  );

  // The sounds are bai, li, zhang. The two equal names are given as b2, b1 and have to come out by
  // id.
  it('puts Chinese names in the order of their sounds, and equal names by id', () => {
    const rows = [row('z', '张'), row('b2', '白'), row('l', '李'), row('b1', '白')];
    expect(ids(sortRows(rows, DEFAULT_SORT))).toBe('b1 b2 l z');
  });

  // The second list brings unknown rows and is sorted anew. The third is part of it and takes the
  // remembered order, as does the empty one. The last has one new row, which is enough to sort
  // again.
  it('remembers an order for fewer rows, and sorts anew for others', () => {
    const sorted = rowSorter(DEFAULT_SORT);
    const lists = [ROWS.slice(0, 3), ROWS, ROWS.slice(1, 4), [], [...ROWS, row('new', 'Plan 3')]];
    expect(lists.map((list) => ids(sorted(list)))).toEqual(
      lists.map((list) => ids(sortRows(list, DEFAULT_SORT))),
    );
  });
});

describe('filters', () => {
  // Case, full width and outer spaces make no difference. "pdf" finds nothing because extensions
  // are not searched, and a blank query keeps the whole list in its own order.
  it.each([
    [' Ａ ', 'ten two art'],
    ['report', 'big'],
    ['pdf', ''],
    ['  ', 'ten zoo two big art'],
  ])('searches names for "%s"', (query, expected) => expect(ids(searchRows(ROWS, query))).toBe(expected));

  it('keeps files with any of the tags, or of the category, and no folder', () => {
    expect(ids(filterRowsByTags(ROWS, ['t-a', 't-b']))).toBe('ten two');
    expect(ids(filterRowsByCategory(ROWS, 'c-document'))).toBe('ten big');
  });

  // Three of the five rows are files: two pdf and one jpg. A category without files keeps its tab,
  // with a count of 0.
  it('counts folders in the first tab only', () => {
    const categories = ['c-document', 'mine'].map((id) => ({ id, name: id, preset: false }));
    expect(categoryTabs(ROWS, categories).map(({ count }) => count)).toEqual([5, 2, 0]);
    expect(kindTabs(ROWS).map(({ count }) => count)).toEqual([5, 2, 1, 0, 0, 0, 0, 0, 0, 0]);
  });

  // In the second list a and b are each other's parent, so a walk without a check for rows already
  // seen would not end.
  it('follows a trail to the top, and round a loop only once', () => {
    expect(ids(folderTrail([folder('b', '', 'a'), folder('a', '')], 'b'))).toBe('a b');
    expect(ids(folderTrail([folder('b', '', 'a'), folder('a', '', 'b')], 'b'))).toBe('a b');
  });
});

//  0 1 2   folders
//  3
//  4 5 6   files
//  7 8
it.each([
  ['ArrowDown', 2, 3],
  ['ArrowDown', 3, 4],
  ['ArrowDown', 6, 8],
  ['ArrowDown', 7, 7],
  ['ArrowUp', 6, 3],
  ['ArrowUp', 1, 1],
  ['ArrowRight', 3, 4],
  ['PageDown', 1, 8],
  ['Tab', 1, null],
])('among cards %s leads from %i to %s', (key, from, to) =>
  expect(gridStep(key, from, { folders: 4, files: 5, columns: 3 })).toBe(to),
);

// The same two characters in five encodings. The function gets nothing but bytes, so it has to
// tell the encoding from them.
it.each([
  ['UTF-8', 'e59088e5908c'],
  ['UTF-8 with its mark', 'efbbbfe59088e5908c'],
  ['UTF-16LE', 'fffe08540c54'],
  ['UTF-16BE', 'feff5408540c'],
  ['GB18030', 'bacfcdac'],
])('reads a text in %s', (_name, hex) => expect(decodePreviewText(Buffer.from(hex, 'hex'))).toBe('合同'));

it('writes a time as the clock here shows it, and nothing for what is none', () => {
  // Built from local parts and then written in UTC, so the expected clock time doesn't depend on
  // the machine's time zone. Months count from 0, so 2 is March.
  expect(formatAssetDate(new Date(2026, 2, 7, 9, 5).toISOString())).toEqual({
    date: '2026年3月7日',
    time: '09:05',
  });
  expect(formatAssetDate('')).toEqual({ date: '', time: '' });
});
