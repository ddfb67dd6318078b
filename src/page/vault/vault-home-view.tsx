/*
 * Draws the vault's home page from properties alone. `VaultHomeView` sets up the frame and
 * `Content` picks the body: a status panel, the invitation to import, a loading panel, or the
 * figures with the folder and recent file sections. `VaultStats` and `StorageNote` draw the
 * figures at the top of the filled page. Clicks go back to the caller through callbacks, and a
 * missing callback removes its button or leaves its entry without an action.
 */
import { lookup } from '@corvel/i18n';
import type { AssetWire, VaultOverview } from '#shared/vault';
import {
  assetToRow,
  folderToRow,
  HomeFigures,
  HomeFolderCard,
  HomeSection,
  ImportTile,
  RecentAssetRow,
} from '../files';
import { Alert, PageFrame, VaultModuleIcon } from '../kit';
import { formatBytes } from '../lib/format-bytes';
import { formatAssetDate } from '../lib/format-date';
import { useArrival } from '../lib/use-arrival';
import { ImportButton } from './import-button';
import './vault.css';
import {
  VAULT_EMPTY_VIEW,
  VAULT_LOADING_VIEW,
  type VaultStatusAction,
  type VaultStatusView,
  vaultStatusPanel,
} from './vault-status';
import type { VaultStorageView } from './vault-storage-view';

export interface VaultHomeViewProps {
  view: VaultStatusView;
  overview: VaultOverview | null;
  /**
   * Null as long as there are no figures; the rest of the page does not wait for them.
   */
  storage: VaultStorageView | null;
  onAction: (action: VaultStatusAction) => void;
  actionBusy: boolean;
  selectedId: string | null;
  onImport?: () => void;
  onViewAll?: () => void;
  onOpenFolder?: (folderId: string) => void;
  onSelectRecent?: (asset: AssetWire) => void;
}

export function VaultHomeView(props: VaultHomeViewProps) {
  const { view, onImport } = props;
  // True only for a ready vault with content. The frame offers its import button in that case
  // alone, as an empty vault has the import tile in the body.
  const filled = view.kind === 'ready' && !view.empty;
  // A status view passes its own state through. A ready view gives `ready` or `empty`, so a vault
  // that gets its first file goes from `empty` to `ready`, and both `useArrival` and `data-state`
  // see the change.
  const state = view.kind === 'status' ? view.status.state : filled ? 'ready' : 'empty';
  const arrival = useArrival(state);
  return (
    <PageFrame
      {...arrival}
      className="cvl-vault-home"
      title={lookup('assets.page.title')}
      subtitle={lookup('assets.page.subtitle')}
      actions={filled && onImport && <ImportButton onClick={onImport} />}
      data-state={state}
      data-testid="vault-home-page"
    >
      <Content {...props} />
    </PageFrame>
  );
}

function Content({
  view,
  overview,
  storage,
  onAction,
  actionBusy,
  selectedId,
  onImport,
  onViewAll,
  onOpenFolder,
  onSelectRecent,
}: VaultHomeViewProps) {
  // The order of these checks matters: a status comes before everything else, and only after it is
  // `view` known to be the ready kind that has `empty`.
  if (view.kind === 'status') return vaultStatusPanel(view.status, onAction, actionBusy);
  // Tested before the overview, so an empty vault shows its import tile without waiting for
  // figures.
  if (view.empty) {
    return (
      <>
        {vaultStatusPanel(VAULT_EMPTY_VIEW)}
        <ImportTile label={lookup('assets.action.import')} onClick={onImport} />
      </>
    );
  }
  // The frame already says `ready` at this point; just the body waits for the overview.
  if (overview === null) return vaultStatusPanel(VAULT_LOADING_VIEW);

  // Shared by both sections. Without `onViewAll` it is undefined, and the sections get no such
  // link.
  const viewAll = onViewAll && {
    label: lookup('assets.home.view-all'),
    icon: <VaultModuleIcon />,
    onClick: onViewAll,
  };
  // A section with no entries is left out together with its heading: a vault whose files all lie
  // in the root, without folders, shows the recent files alone.
  return (
    <>
      <div className="cvl-vault-stack">
        <VaultStats stats={overview.stats} />
        <StorageNote storage={storage} />
      </div>
      {overview.folders.length > 0 && (
        <HomeSection of="folders" title={lookup('assets.card.folders')} viewAll={viewAll}>
          {overview.folders.map((folder) => (
            <HomeFolderCard
              key={folder.id}
              row={folderToRow(folder)}
              onOpen={onOpenFolder && (() => onOpenFolder(folder.id))}
            />
          ))}
        </HomeSection>
      )}
      {overview.recent.length > 0 && (
        <HomeSection of="files" title={lookup('assets.home.recent')} viewAll={viewAll}>
          {overview.recent.map((asset) => (
            <RecentAssetRow
              key={asset.id}
              row={assetToRow(asset)}
              size={formatBytes(asset.size)}
              pressed={asset.id === selectedId}
              onSelect={onSelectRecent && (() => onSelectRecent(asset))}
            />
          ))}
        </HomeSection>
      )}
    </>
  );
}

function VaultStats({ stats }: Pick<VaultOverview, 'stats'>) {
  // Null means that nothing has been imported, and a text stands in for the date. Otherwise only
  // the date part of the formatted result is used.
  const lastImport =
    stats.lastImportedAt === null ? lookup('assets.stats.none') : formatAssetDate(stats.lastImportedAt).date;
  return (
    <HomeFigures
      label={lookup('assets.stats.label')}
      figures={[
        { label: lookup('assets.stats.assets'), value: String(stats.assetCount) },
        { label: lookup('assets.stats.folders'), value: String(stats.folderCount) },
        { label: lookup('assets.stats.size'), value: formatBytes(stats.totalBytes) },
        { label: lookup('assets.stats.last-import'), value: lastImport },
      ]}
    />
  );
}

/** Keeps its line while the figures are read, so that nothing moves under the pointer when they come. */
function StorageNote({ storage }: { storage: VaultStorageView | null }) {
  // The outer `div` is drawn even for null storage, with nothing inside. The alert stands outside
  // it and appears only when there is one. Each line serves as its own key, so the lines have to
  // differ from each other.
  return (
    <>
      <div className="cvl-vault-storage" data-testid="vault-home-storage">
        {storage?.lines.map((line) => (
          <p key={line}>{line}</p>
        ))}
        {storage?.note && <small>{storage.note}</small>}
      </div>
      {storage?.alert && (
        <Alert variant="outline" severity={storage.alert.severity}>
          {storage.alert.text}
        </Alert>
      )}
    </>
  );
}
