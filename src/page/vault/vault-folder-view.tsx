/*
 * Lays out a folder page: breadcrumbs, tools, tag filter and tabs above, and below them either a
 * loading panel, an empty notice or the list. It reads nothing itself; rows arrive filtered, and
 * the filter controls write back to the `filters` object, which leads to new rows from the caller.
 * `folderCrumbs` builds the breadcrumb entries from the listing's path, for the caller to pass in.
 */
import { lookup } from '@corvel/i18n';
import type { FolderCrumb } from '#shared/vault';
import {
  ALL_TAB,
  AssetCardGrid,
  type AssetListProps,
  AssetListTable,
  type AssetViewMode,
  EmptyFolder,
  FolderTools,
  TagFilter,
  type TagFilterItem,
  type VaultListRow,
} from '../files';
import { type BreadcrumbItem, PageFrame, type TabItem, Tabs, VaultModuleIcon, Verbatim } from '../kit';
import { useArrival } from '../lib/use-arrival';
import { ImportButton } from './import-button';
import type { FolderFilters } from './use-folder-filters';
import './vault.css';
import { VAULT_LOADING_VIEW, vaultStatusPanel } from './vault-status';

/**
 * Properties that the view does not take out itself, such as the row menus and the open callbacks,
 * go on to the list component unchanged.
 */
export interface VaultFolderViewProps extends Omit<AssetListProps, 'rows'> {
  folderId: string | null;
  crumbs: readonly BreadcrumbItem[];
  filters: FolderFilters;
  tags: readonly TagFilterItem[];
  tabs: readonly TabItem[];
  /** What the filters have left; null while the folder is read. */
  rows: readonly VaultListRow[] | null;
  /** Empty even without a filter. */
  emptyFolder?: boolean;
  view: AssetViewMode;
  onView: (view: AssetViewMode) => void;
  /**
   * Left out, the page has no import button; `onNewFolder` works the same way for its button.
   */
  onImport?: () => void;
  onNewFolder?: () => void;
}

/** `onNavigate` also gets the folder through which the user comes up. */
export function folderCrumbs(
  path: readonly FolderCrumb[],
  onHome: () => void,
  onNavigate: (folderId: string | null, startAt?: string) => void,
): BreadcrumbItem[] {
  // The two fixed entries keep a way back even when `path` is empty, as it is while the listing is
  // still null.
  return [
    { key: 'home', label: <VaultModuleIcon size={18} />, ariaLabel: lookup('assets.home'), onClick: onHome },
    { key: 'root', label: lookup('assets.folder.root'), onClick: () => onNavigate(null, path[0]?.id) },
    ...path.map(({ id, name }, depth) => ({
      key: id,
      label: <Verbatim>{name}</Verbatim>,
      // The next folder down the path is the one the user is leaving. With the path Docs,
      // Contracts, 2026, a click on Docs passes the id of Contracts. The last crumb has nothing
      // below it and passes undefined.
      onClick: () => onNavigate(id, path[depth + 1]?.id),
    })),
  ];
}

export function VaultFolderView({
  folderId,
  crumbs,
  filters,
  tags,
  tabs,
  rows,
  emptyFolder = false,
  view,
  onView,
  onImport,
  onNewFolder,
  ...list
}: VaultFolderViewProps) {
  const arrival = useArrival(folderId);
  // Both components take the same properties, so switching the view changes only how the rows are
  // drawn.
  const List = view === 'card' ? AssetCardGrid : AssetListTable;
  // A search of blanks alone does not count as a filter. This decides whether an empty list gets
  // the no-match line: a folder of three documents under a tab that fits none of them has `rows`
  // empty and `emptyFolder` false, so the line appears. A null `rows` is tested first below,
  // because the caller's `emptyFolder` is also true while nothing has been read.
  const filtered = filters.search.query.trim() !== '' || filters.tagIds.length > 0 || filters.tab !== ALL_TAB;
  return (
    <PageFrame
      {...arrival}
      className="cvl-vault-folder"
      title={lookup('assets.page.title')}
      crumbs={{ items: crumbs, 'aria-label': lookup('assets.folder.breadcrumb') }}
      actions={onImport && <ImportButton onClick={onImport} />}
      data-testid="vault-folder-page"
    >
      <div className="cvl-vault-stack">
        <FolderTools
          searchLabel={lookup('assets.search.placeholder')}
          search={filters.search.field}
          newFolder={onNewFolder && { label: lookup('assets.action.new-folder'), onClick: onNewFolder }}
          view={view}
          onView={onView}
        />
        <TagFilter tags={tags} value={filters.tagIds} onChange={filters.setTagIds} />
        <Tabs
          items={tabs}
          value={filters.tab}
          onChange={filters.setTab}
          aria-label={lookup('assets.kind.label')}
        />
      </div>
      {rows === null && vaultStatusPanel(VAULT_LOADING_VIEW)}
      {rows !== null && emptyFolder && (
        <EmptyFolder
          title={lookup('assets.state.folder-empty.title')}
          description={lookup('assets.state.folder-empty.desc')}
        />
      )}
      {rows !== null && !emptyFolder && (
        <div>
          <List {...list} rows={rows} />
          {rows.length === 0 && filtered && (
            <p className="cvl-vault-folder__no-match" role="status">
              {lookup('conv.file.assets.no-match')}
            </p>
          )}
        </div>
      )}
    </PageFrame>
  );
}
