/*
 * Shows the folder list, the quick view and the asset detail over sample rows, with local state in
 * place of requests. The chosen folder gives `rows`, the filters narrow these to
 * `filters.matching`, and the chosen tab narrows them once more to `shown`. Home and the detail
 * replace the list through early returns, while the quick view is drawn next to it. Importing and
 * making a folder change no rows; they just show messages.
 */
import { lookup } from '@corvel/i18n';
import { useMemo, useState } from 'react';
import {
  AssetDetailView,
  type AssetViewMode,
  filterRowsByKind,
  folderTrail,
  kindTabs,
  NO_PREVIEW,
  QuickViewDrawer,
  rowsInFolder,
} from '../files';
import { Button, PageFrame, useTell } from '../kit';
import { VAULT_PREVIEW_SAMPLES, VAULT_PREVIEW_TAG_LABELS, VAULT_PREVIEW_TAGS } from './samples';
import { useFolderFilters } from './use-folder-filters';
import { folderCrumbs, VaultFolderView } from './vault-folder-view';

/**
 * One click on import sends these four in this order, so that the severities can be seen side by
 * side.
 */
const IMPORT_MESSAGES = [
  ['info', 'assets.import.running'],
  ['success', 'assets.import.done.title'],
  ['warning', 'assets.import.unknown.title'],
  ['error', 'assets.import.failed.title'],
] as const;

/** The vault's lists, quick view and detail over samples. It asks the main process nothing. */
export function VaultPreviewPage({ layout = 'list' }: { layout?: AssetViewMode }) {
  const tell = useTell();
  const [atHome, setAtHome] = useState(false);
  const [view, setView] = useState(layout);
  const [folderId, setFolderId] = useState<string | null>(null);
  const [quickId, setQuickId] = useState<string | null>(null);
  const [detailId, setDetailId] = useState<string | null>(null);

  // `childCount` is worked out from the samples: a folder for which `rowsInFolder` gives three
  // rows gets 3. The memo keeps the same array until the folder changes, so the filters don't
  // receive new rows on every render.
  const rows = useMemo(
    () =>
      rowsInFolder(VAULT_PREVIEW_SAMPLES, folderId).map((row) =>
        row.kind === 'folder'
          ? { ...row, childCount: rowsInFolder(VAULT_PREVIEW_SAMPLES, row.id).length }
          : row,
      ),
    [folderId],
  );
  const filters = useFolderFilters(rows);
  const shown = useMemo(
    () => filterRowsByKind(filters.matching, filters.tab),
    [filters.matching, filters.tab],
  );
  const trail = folderTrail(VAULT_PREVIEW_SAMPLES, folderId);

  // Coming in from home starts at the root, whichever folder was open before.
  function enter() {
    setFolderId(null);
    setAtHome(false);
  }

  // This return has to stay below the hooks, because React needs the same hooks in the same order
  // on every render.
  if (atHome) return <VaultPreviewHome onEnter={enter} />;

  // Searched in `rows` and not in `shown`, so a filter or tab can't close an open detail. An id
  // that the current folder doesn't have finds nothing, and the list is drawn.
  const detail = rows.find(({ id }) => id === detailId);
  if (detail) {
    return (
      <AssetDetailView
        asset={{
          ...detail,
          size: detail.size ?? 0,
          categoryId: null,
          tagIds: detail.tagIds ?? [],
          source: 'local-file',
          folderPath: trail,
          content: 'present',
        }}
        preview={NO_PREVIEW}
        categories={[]}
        tags={VAULT_PREVIEW_TAG_LABELS}
        onBack={() => setDetailId(null)}
      />
    );
  }

  return (
    <>
      <VaultFolderView
        folderId={folderId}
        crumbs={folderCrumbs(
          trail,
          () => setAtHome(true),
          (id) => setFolderId(id),
        )}
        filters={filters}
        tags={VAULT_PREVIEW_TAGS}
        tabs={kindTabs(filters.matching)}
        rows={shown}
        view={view}
        onView={setView}
        onImport={() => {
          for (const [severity, text] of IMPORT_MESSAGES) tell(severity, text);
        }}
        onNewFolder={() => tell('success', 'assets.folder.created')}
        onOpenFolder={setFolderId}
        onOpenAsset={setDetailId}
        onSelect={(row) => setQuickId(row.kind === 'file' ? row.id : null)}
      />
      <QuickViewDrawer
        row={rows.find(({ id }) => id === quickId) ?? null}
        folderName={trail.at(-1)?.name ?? lookup('assets.folder.root')}
        categories={[]}
        tags={VAULT_PREVIEW_TAG_LABELS}
        onOpenDetail={setDetailId}
        onClose={() => setQuickId(null)}
      />
    </>
  );
}

function VaultPreviewHome({ onEnter }: { onEnter: () => void }) {
  return (
    <PageFrame title={lookup('assets.page.title')} subtitle={lookup('assets.page.subtitle')}>
      <Button variant="outline" onClick={onEnter}>
        {lookup('assets.folder.root')}
      </Button>
    </PageFrame>
  );
}
