/*
 * Reads one folder and connects its listing to the view, the quick view drawer and the folder
 * dialogs. Rows pass through a chain: the listing becomes rows, search and tags narrow them to
 * `matching`, and the chosen tab narrows those to `shown`. Folder changes go through
 * `useFolderOperations`, whose `reload` makes `useListing` read again. A null listing means there
 * is nothing to show yet, and it also closes the drawer.
 */
import { lookup } from '@corvel/i18n';
import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import type { VaultListing } from '#shared/vault';
import {
  type AssetViewMode,
  categoryTabs,
  FolderDeleteDialog,
  FolderNameDialog,
  filterRowsByCategory,
  listingToRows,
  QuickViewDrawer,
  type RowMenuItem,
  rowMenuItem,
  tagFilterItems,
  type VaultListRow,
} from '../files';
import { DetailsIcon, DownloadIcon, EditIcon, TrashIcon, WorkspaceModuleIcon } from '../kit';
import { loadImage, NO_LABELS, NOT_READY, readLabels } from './requests';
import { useFolderFilters } from './use-folder-filters';
import { useFolderOperations } from './use-folder-operations';
import { folderCrumbs, VaultFolderView } from './vault-folder-view';

export interface VaultFolderPageProps {
  /**
   * Null stands for the root folder.
   */
  folderId: string | null;
  /** The row that the user comes back from. */
  startAt?: string;
  view: AssetViewMode;
  onView: (view: AssetViewMode) => void;
  onNavigate: (folderId: string | null, startAt?: string) => void;
  onHome: () => void;
  onImport?: () => void;
  onOpenAsset?: (assetId: string) => void;
  onWork?: (assetId: string, assetName: string) => void;
  onExport?: (assetId: string, assetName: string) => void;
}

export function VaultFolderPage({
  folderId,
  onNavigate,
  onHome,
  onOpenAsset,
  onWork,
  onExport,
  ...rest
}: VaultFolderPageProps) {
  // A folder that no longer exists sends the user to the root.
  const { listing, labels, reload } = useListing(folderId, () => onNavigate(null));
  const rows = useMemo(() => (listing ? listingToRows(listing) : []), [listing]);
  const filters = useFolderFilters(rows);
  const { matching, tab } = filters;
  // Counted before the tab filter applies; counted from `shown`, the other tabs would lose their
  // numbers as soon as one was chosen.
  const tabs = useMemo(() => categoryTabs(matching, labels.categories), [matching, labels]);
  const shown = useMemo(() => filterRowsByCategory(matching, tab), [matching, tab]);
  const operations = useFolderOperations(folderId, reload);

  const [quickId, setQuickId] = useState<string | null>(null);
  // Set during render, so React renders again before painting and the drawer does not return with
  // an old selection once the next folder is read.
  if (listing === null && quickId !== null) setQuickId(null);
  // Looked up in the unfiltered rows: typing in the search leaves the drawer open, while a reload
  // without the file empties it.
  const quickRow = useMemo(() => (quickId && rows.find(({ id }) => id === quickId)) || null, [rows, quickId]);

  function menuOf(row: VaultListRow): RowMenuItem[] {
    const { id, name } = row;
    if (row.kind === 'folder') {
      return [
        rowMenuItem('assets.menu.rename', <EditIcon />, () => operations.askRename(row)),
        rowMenuItem('assets.menu.delete', <TrashIcon />, () => operations.askDelete(row), 'danger'),
      ];
    }
    // An action whose callback was not passed yields undefined and is filtered out. With
    // `onExport` alone the menu has one item.
    return [
      onOpenAsset && rowMenuItem('assets.menu.detail', <DetailsIcon />, () => onOpenAsset(id)),
      onWork && rowMenuItem('assets.work.action', <WorkspaceModuleIcon />, () => onWork(id, name)),
      onExport && rowMenuItem('assets.export.action', <DownloadIcon />, () => onExport(id, name)),
    ].filter((item) => item !== undefined);
  }

  return (
    <>
      <VaultFolderView
        {...rest}
        folderId={folderId}
        crumbs={folderCrumbs(listing?.path ?? [], onHome, onNavigate)}
        filters={filters}
        tags={tagFilterItems(labels.tags)}
        tabs={tabs}
        rows={listing && shown}
        emptyFolder={rows.length === 0}
        menus={menuOf}
        onNewFolder={operations.askCreate}
        onOpenFolder={onNavigate}
        onOpenAsset={onOpenAsset}
        onSelect={(row) => setQuickId(row.kind === 'file' ? row.id : null)}
      />
      <QuickViewDrawer
        {...labels}
        row={quickRow}
        folderName={listing?.path.at(-1)?.name ?? lookup('assets.folder.root')}
        loadImage={loadImage}
        onOpenDetail={onOpenAsset}
        onClose={() => setQuickId(null)}
      />
      <FolderNameDialog {...operations.nameDialog} />
      <FolderDeleteDialog {...operations.deleteDialog} />
    </>
  );
}

/** The listing is null while another folder is read; a reload leaves the old one in place until the new one comes. */
function useListing(folderId: string | null, onGone: () => void) {
  const [listing, setListing] = useState<VaultListing | null>(null);
  const [labels, setLabels] = useState(NO_LABELS);
  const [reloads, setReloads] = useState(0);
  // Drops the old rows in the same render that brings the new `folderId`, so they are not painted
  // under the new folder. It relies on the answer repeating the requested `folderId`; a different
  // one would be thrown away here.
  if (listing !== null && listing.folderId !== folderId) setListing(null);
  // `onGone` is a new function on each render. As a dependency of the effect it would start a new
  // read every time; the effect event calls the latest one without that.
  const gone = useEffectEvent(onGone);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each reload reads again
  useEffect(() => {
    let wanted = true;
    // Neither part rejects, as both turn a lost answer into a value, so `then` is enough. Waiting
    // for both lets rows and labels arrive together.
    void Promise.all([cvlClient.vault.list({ folderId }).catch(() => NOT_READY), readLabels()]).then(
      ([answer, read]) => {
        // When the user goes from one folder to another before the first answer is in, that late
        // answer is dropped and can't replace the second folder's rows or navigate away.
        if (!wanted) return;
        if (!answer.ok && answer.reason === 'folder-not-found') return gone();
        setListing(answer.ok ? answer.listing : null);
        setLabels(read ?? NO_LABELS);
      },
    );
    return () => {
      wanted = false;
    };
  }, [folderId, reloads]);

  // A new count reruns the effect, whose cleanup first discards a read still under way.
  return { listing, labels, reload: () => setReloads((count) => count + 1) };
}
