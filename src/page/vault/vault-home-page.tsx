import { lookup } from '@corvel/i18n';
import { useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import { useEffect, useState } from 'react';
import type { AssetWire, VaultLabels, VaultOverview, VaultStatus, VaultStorage } from '#shared/vault';
import { assetToRow, QuickViewDrawer } from '../files';
import { PinVerifyDialog } from '../kit';
import { loadImage, NO_LABELS, NOT_READY, readLabels, UNCHECKED } from './requests';
import { VaultHomeView } from './vault-home-view';
import { useVaultStatusActions, vaultStatusView } from './vault-status';
import { vaultStorageView } from './vault-storage-view';

export interface VaultHomePageProps {
  onViewAll?: () => void;
  onOpenFolder?: (folderId: string) => void;
  onImport?: () => void;
  onOpenAsset?: (assetId: string) => void;
}

/** A locked card and an unknown outcome are the PIN dialog's own to tell. */
export function vaultNeedsPin(status: VaultStatus): boolean {
  if (status.kind !== 'card') return status.kind === 'pin-required';
  return status.card.kind === 'pin-locked' || status.card.kind === 'unknown';
}

export function VaultHomePage({ onOpenAsset, ...ways }: VaultHomePageProps) {
  const status = useAtomValue(useRuntime().atoms.get('vault.status'));
  const { overview, storage } = useOverview(status);
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const ready = status.kind === 'ready';
  if (!ready && selectedId !== null) setSelectedId(null);
  const selected = (ready && overview?.recent.find(({ id }) => id === selectedId)) || null;

  const { onAction, busy, pin } = useVaultStatusActions();
  const needless = pin.open && !vaultNeedsPin(status);
  useEffect(() => {
    if (needless) pin.hide();
  }, [needless, pin.hide]);

  return (
    <>
      <VaultHomeView
        {...ways}
        view={vaultStatusView(status)}
        overview={ready ? overview : null}
        storage={ready ? vaultStorageView(storage) : null}
        onAction={onAction}
        actionBusy={busy}
        selectedId={selectedId}
        onSelectRecent={({ id }) => setSelectedId(id)}
      />
      {ready && (
        <RecentQuickView asset={selected} onClose={() => setSelectedId(null)} onOpenDetail={onOpenAsset} />
      )}
      <PinVerifyDialog purpose="view-assets" {...pin.dialog} />
    </>
  );
}

function useOverview(status: VaultStatus) {
  const [overview, setOverview] = useState<VaultOverview | null>(null);
  const [storage, setStorage] = useState<VaultStorage | null>(null);
  const empty = status.kind === 'ready' ? status.empty : null;
  useEffect(() => {
    if (empty === null) return;
    let wanted = true;
    void cvlClient.vault
      .overview()
      .catch(() => NOT_READY)
      .then((answer) => wanted && setOverview(answer.ok ? answer.overview : null));
    void cvlClient.vault
      .storage()
      .catch(() => UNCHECKED)
      .then((answer) => wanted && setStorage(answer));
    return () => {
      wanted = false;
      setOverview(null);
      setStorage(null);
    };
  }, [empty]);
  return { overview, storage };
}

interface RecentQuickViewProps {
  asset: AssetWire | null;
  onClose: () => void;
  onOpenDetail?: (assetId: string) => void;
}

/** The overview names neither folders nor labels: they are read once an asset is looked at. */
function RecentQuickView({ asset, ...rest }: RecentQuickViewProps) {
  const [labels, setLabels] = useState<VaultLabels | null>(null);
  const [folder, setFolder] = useState<{ id: string; name: string } | null>(null);
  const folderId = asset?.folderId ?? null;

  useEffect(() => {
    if (asset === null || labels !== null) return;
    let wanted = true;
    void readLabels().then((read) => wanted && setLabels(read));
    return () => {
      wanted = false;
    };
  }, [asset, labels]);

  useEffect(() => {
    if (folderId === null) return;
    let wanted = true;
    void cvlClient.vault
      .list({ folderId })
      .catch(() => NOT_READY)
      .then((answer) => {
        const name = answer.ok ? (answer.listing.path.at(-1)?.name ?? lookup('assets.folder.root')) : '—';
        if (wanted) setFolder({ id: folderId, name });
      });
    return () => {
      wanted = false;
    };
  }, [folderId]);

  const folderName = folder?.id === folderId ? folder.name : '';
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
