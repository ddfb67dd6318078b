/*
 * Connects the vault's status, overview and storage figures to the home view, and shows a recent
 * asset in the quick view drawer. The status atom leads: it decides when the figures are read,
 * which view is drawn and whether the drawer exists. The page holds the id of the selected asset
 * and looks the asset up in the current overview, while `RecentQuickView` fetches the folder name
 * and labels that the overview lacks.
 */
import { lookup } from '@corvel/i18n';
import { useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import { useEffect, useState } from 'react';
import type { AssetWire, VaultLabels, VaultStatus } from '#shared/vault';
import { assetToRow, QuickViewDrawer } from '../files';
import { useAnswer } from '../lib/use-answer';
import { loadImage, NO_LABELS, NOT_READY, readLabels } from './requests';
import { VaultHomeView } from './vault-home-view';
import { useVaultStatusActions, vaultStatusView } from './vault-status';
import { vaultStorageView } from './vault-storage-view';

export interface VaultHomePageProps {
  onViewAll?: () => void;
  onOpenFolder?: (folderId: string) => void;
  onImport?: () => void;
  onOpenAsset?: (assetId: string) => void;
}

export function VaultHomePage({ onOpenAsset, ...ways }: VaultHomePageProps) {
  const status = useAtomValue(useRuntime().atoms.get('vault.status'));
  const { overview, storage } = useOverview(status);
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const ready = status.kind === 'ready';
  // Without this, a selection made before the vault stopped being ready would reopen the drawer
  // once it is ready again.
  if (!ready && selectedId !== null) setSelectedId(null);
  // An id that is no longer among the recent assets gives null, which leaves the drawer without a
  // row.
  const selected = overview?.recent.find(({ id }) => id === selectedId) ?? null;

  const { onAction, busy, pinDialog } = useVaultStatusActions(status, 'view-assets');

  return (
    <>
      <VaultHomeView
        {...ways}
        view={vaultStatusView(status)}
        overview={overview}
        storage={vaultStorageView(storage)}
        onAction={onAction}
        actionBusy={busy}
        selectedId={selectedId}
        onSelectRecent={({ id }) => setSelectedId(id)}
      />
      {ready && (
        <RecentQuickView asset={selected} onClose={() => setSelectedId(null)} onOpenDetail={onOpenAsset} />
      )}
      {pinDialog}
    </>
  );
}

/** Read when the page opens, and when the vault becomes ready or gets its first content. */
function useOverview(status: VaultStatus) {
  // Null until ready, then 1 for an empty vault and 0 for one with content. The first import turns
  // 1 into 0 and so causes a new read; further imports keep it at 0.
  const occasion = status.kind === 'ready' ? Number(status.empty) : null;
  const overview = useAnswer(occasion, cvlClient.vault.overview);
  const storage = useAnswer(occasion, cvlClient.vault.storage);
  return {
    overview: overview !== 'failed' && overview?.ok ? overview.overview : null,
    storage: storage === 'failed' ? null : storage,
  };
}

interface RecentQuickViewProps {
  asset: AssetWire | null;
  onClose: () => void;
  onOpenDetail?: (assetId: string) => void;
}

/** The overview names neither folders nor labels: they are read once an asset is looked at. */
function RecentQuickView({ asset, ...rest }: RecentQuickViewProps) {
  const [labels, setLabels] = useState<VaultLabels | null>(null);
  const folderId = asset?.folderId ?? null;

  useEffect(() => {
    // Labels are read once and kept while this component is mounted. A lost answer leaves them
    // null, so looking at another asset tries again.
    if (asset === null || labels !== null) return;
    let wanted = true;
    void readLabels().then((read) => wanted && setLabels(read));
    return () => {
      wanted = false;
    };
  }, [asset, labels]);

  // The id is returned with the name, so that the check below can tell which folder an answer
  // belongs to.
  const folder = useAnswer(folderId, async () => {
    const answer = await cvlClient.vault.list({ folderId }).catch(() => NOT_READY);
    // An empty path is the root. A refused or lost answer shows a dash in place of the name.
    const name = answer.ok ? (answer.listing.path.at(-1)?.name ?? lookup('assets.folder.root')) : '—';
    return { id: folderId, name };
  });
  // Until the answer for this asset's folder is in, the name stays blank and does not show the
  // previous asset's folder.
  const folderName = folder !== 'failed' && folder?.id === folderId ? folder.name : '';
  return (
    <QuickViewDrawer
      {...rest}
      {...(labels ?? NO_LABELS)}
      row={asset && assetToRow(asset)}
      folderName={folderId === null ? lookup('assets.folder.root') : folderName}
      loadImage={loadImage}
    />
  );
}
