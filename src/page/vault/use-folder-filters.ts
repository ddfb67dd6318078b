import { useMemo, useState } from 'react';
import { ALL_TAB, filterRowsByTags, searchRows, type VaultListRow } from '../files';
import { useSearchText } from '../lib/use-search-text';

export type FolderFilters = ReturnType<typeof useFolderFilters>;

/** Search, tags and tab belong to the browser: they stay from folder to folder. */
export function useFolderFilters(rows: readonly VaultListRow[]) {
  const search = useSearchText();
  const [tagIds, setTagIds] = useState<readonly string[]>([]);
  const [tab, setTab] = useState<string>(ALL_TAB);
  /** What the tabs count and choose from. */
  const matching = useMemo(
    () => filterRowsByTags(searchRows(rows, search.query), tagIds),
    [rows, search.query, tagIds],
  );
  return { search, tagIds, setTagIds, tab, setTab, matching };
}
