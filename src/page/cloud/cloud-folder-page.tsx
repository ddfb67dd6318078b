/*
 * Lists one cloud folder and starts whatever is done to its items. The path decides the folder;
 * useCloudListing supplies its items, which become rows, pass the search and go to a table or a
 * grid. Rows carry only an id back, so opening and menus look the item up in byId. Renaming,
 * deleting and making a folder go through change and one dialog, after which the listing is loaded
 * again. Moving between folders, opening files and transfers are left to the caller.
 */
import { lookup } from '@corvel/i18n';
import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import type { CloudItem } from '#shared/cloud';
import {
  AssetCardGrid,
  AssetListTable,
  type AssetViewMode,
  EmptyFolder,
  FolderTools,
  type RowMenuItem,
  rowMenuItem,
  searchRows,
  type VaultListRow,
} from '../files';
import {
  type BreadcrumbItem,
  CloudModuleIcon,
  DetailsIcon,
  DownloadIcon,
  EditIcon,
  PageFrame,
  TrashIcon,
  VaultModuleIcon,
  Verbatim,
} from '../kit';
import { useArrival } from '../lib/use-arrival';
import { useSearchText } from '../lib/use-search-text';
import { type CloudChange, CloudChangeDialog } from './cloud-dialogs';
import { type CloudPath, cloudItemsToRows, folderIdOf, pathInto, readyQuota } from './cloud-model';
import { CloudQuickView, ListingCard, QuotaAlert, UploadButton } from './listing-parts';
import { useCloudListing } from './use-cloud-listing';

export interface CloudFolderPageProps {
  path: CloudPath;
  /** The row at which the list opens. */
  startAt?: string | null;
  /**
   * Held by the caller, so the choice of list or grid is not tied to one folder.
   */
  view: AssetViewMode;
  onView: (view: AssetViewMode) => void;
  onNavigate: (path: CloudPath) => void;
  onHome: () => void;
  onImport: () => void;
  onOpenFile: (item: CloudItem) => void;
  onRetrieve: (item: CloudItem) => void;
  onSave: (item: CloudItem) => void;
}

/** One folder of the cloud space, and all that can be done to what it holds. */
export function CloudFolderPage(props: CloudFolderPageProps) {
  const { path, view, onNavigate } = props;
  const folderId = folderIdOf(path);
  const listing = useCloudListing(folderId);
  const { items, gone } = listing;
  // The status counts only while there are no items. Once folder f1 has its items the text is "f1
  // false" and stays so through later status changes, so only another folder or a lost list alters
  // it.
  const arrival = useArrival(`${folderId} ${items === null && listing.status?.kind}`);
  const search = useSearchText();
  const [selected, setSelected] = useState<VaultListRow | null>(null);
  const [change, setChange] = useState<CloudChange | null>(null);
  // The row renamed last. It goes before startAt when the list is drawn, and neither is used while
  // a search is on.
  const [changedId, setChangedId] = useState<string | null>(null);

  // Resets during render and not in an effect, so React draws again before the old search or
  // selection can appear over the new folder. shownId has to be set here, or the condition would
  // hold at each render without end.
  const [shownId, setShownId] = useState(folderId);
  if (shownId !== folderId) {
    setShownId(folderId);
    search.clear();
    setSelected(null);
    setChangedId(null);
  }

  // An effect event sees the latest path without making it a dependency, so the effect runs on a
  // change of gone and not on each move. A path of three entries becomes two; at the root, with
  // one entry, nothing happens.
  const goUp = useEffectEvent(() => path.length > 1 && onNavigate(path.slice(0, -1)));
  useEffect(() => {
    if (gone) goUp();
  }, [gone]);

  // While items is null the map is empty, so open does nothing and menuOf gives no entries.
  const byId = useMemo(() => new Map(items?.map((item) => [item.id, item])), [items]);
  const allRows = useMemo(() => cloudItemsToRows(items ?? [], folderId), [items, folderId]);
  // Kept apart from allRows, so typing in the search filters the rows without building them again.
  const rows = useMemo(() => searchRows(allRows, search.query), [allRows, search.query]);

  // Serves folders and files alike, for the list, the menus and the quick view. An id that is no
  // longer in the listing is ignored.
  function open(id: string) {
    const item = byId.get(id);
    if (item?.kind === 'folder') onNavigate(pathInto(path, item));
    else if (item) props.onOpenFile(item);
  }

  // Each entry holds the item from the current listing, revision included, and the dialog sends
  // that revision with the change.
  function menuOf({ id }: VaultListRow): RowMenuItem[] {
    const item = byId.get(id);
    if (!item) return [];
    const own =
      item.kind === 'folder'
        ? [rowMenuItem('cloud.menu.open', <DetailsIcon />, () => open(id))]
        : [
            rowMenuItem('cloud.menu.detail', <DetailsIcon />, () => open(id)),
            rowMenuItem('cloud.detail.retrieve', <DownloadIcon />, () => props.onRetrieve(item)),
            rowMenuItem('cloud.menu.save-assets', <VaultModuleIcon size={20} />, () => props.onSave(item)),
          ];
    return [
      ...own,
      rowMenuItem('cloud.menu.rename', <EditIcon />, () => setChange({ kind: 'rename', item })),
      rowMenuItem('cloud.menu.delete', <TrashIcon />, () => setChange({ kind: 'delete', item }), 'danger'),
    ];
  }

  // Only a rename leaves a row to return to: a deleted one is gone, and for a new folder the
  // dialog reports a name but no id. The selection is dropped because its row shows the old state,
  // and the reload brings the new names and revisions.
  function changed() {
    setChangedId(change?.kind === 'rename' ? change.item.id : null);
    setChange(null);
    setSelected(null);
    listing.reload();
  }

  const quota = readyQuota(listing.status);
  const List = view === 'list' ? AssetListTable : AssetCardGrid;
  return (
    <>
      <PageFrame
        {...arrival}
        title={lookup('nav.v12.cloud')}
        crumbs={{ 'aria-label': lookup('cloud.root'), items: crumbsOf(props) }}
        actions={<UploadButton quota={quota} onClick={props.onImport} />}
        data-testid="cloud-folder"
      >
        {items !== null && <QuotaAlert quota={quota} />}
        <div className="cvl-page-section__body">
          <FolderTools
            searchLabel={lookup('cloud.search.placeholder')}
            search={search.field}
            newFolder={{
              label: lookup('cloud.action.new-folder'),
              // At the root folderId is null, and the folder is then made with a null parent.
              onClick: () => setChange({ kind: 'folder', parentId: folderId }),
            }}
            view={view}
            onView={props.onView}
          />
          {items === null && (
            <ListingCard
              listing={listing}
              lookOf={() => ({ tone: 'neutral', action: 'cloud.action.refresh' })}
            />
          )}
          {items !== null && rows.length === 0 && (
            <NoRows isRoot={folderId === null} isSearch={search.query.trim() !== ''} />
          )}
          {rows.length > 0 && (
            <List
              rows={rows}
              menus={menuOf}
              startAt={search.query === '' ? (changedId ?? props.startAt) : null}
              onSelect={(row) => setSelected(row.kind === 'file' ? row : null)}
              onOpenFolder={open}
              onOpenAsset={open}
            />
          )}
        </div>
      </PageFrame>
      <CloudQuickView row={selected} path={path} onClose={() => setSelected(null)} onOpenDetail={open} />
      <CloudChangeDialog change={change} onDone={changed} onClose={() => setChange(null)} />
    </>
  );
}

/**
 * The first crumb leaves the folders for the cloud's home; the others cut the path after
 * themselves. In root, A, B a click on A, at index 1, takes slice(0, 2) and opens root, A.
 */
function crumbsOf({ path, onHome, onNavigate }: CloudFolderPageProps): BreadcrumbItem[] {
  return [
    {
      key: 'home',
      label: <CloudModuleIcon size={20} />,
      ariaLabel: lookup('cloud.home.crumb'),
      onClick: onHome,
    },
    ...path.map(({ id, name }, at) => ({
      key: id ?? 'root',
      label: <Verbatim>{name}</Verbatim>,
      // Copies the path up to this crumb, so the one in use is not changed.
      onClick: () => onNavigate(path.slice(0, at + 1)),
    })),
  ];
}

/**
 * A search without hits outranks an empty folder in the title, and the extra description appears
 * only for an empty root with no search.
 */
function NoRows({ isRoot, isSearch }: { isRoot: boolean; isSearch: boolean }) {
  const empty = isRoot ? 'cloud.state.root-empty' : 'cloud.state.folder-empty';
  return (
    <EmptyFolder
      title={lookup(isSearch ? 'cloud.search.empty' : empty)}
      description={isRoot && !isSearch ? lookup('cloud.state.root-empty-desc') : undefined}
    />
  );
}
