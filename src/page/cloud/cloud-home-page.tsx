/*
 * Draws the first page of the cloud space from a single listing of its root. The items are turned
 * into rows once, and both the folder cards and the recent files are picked from those rows. Rows
 * serve display; when a folder or file is to be opened, its id is traced back to the full item,
 * which goes to the parent's callback. While there are no items yet, the listing card says why,
 * and an empty root gets an invitation to import instead of figures.
 */
import { lookup } from '@corvel/i18n';
import { useState } from 'react';
import type { CloudItem, CloudQuota } from '#shared/cloud';
import {
  HomeFigures,
  HomeFolderCard,
  HomeSection,
  ImportTile,
  RecentAssetRow,
  type VaultListRow,
} from '../files';
import { CloudModuleIcon, PageFrame, StatusCard } from '../kit';
import { formatAssetDate } from '../lib/format-date';
import { useArrival } from '../lib/use-arrival';
import { cloudItemsToRows, cloudRootPath, readyQuota, recentFiles, sizeText } from './cloud-model';
import {
  CLOUD_FIGURE,
  CloudQuickView,
  ListingCard,
  type NotReadyLook,
  QuotaAlert,
  UploadButton,
} from './listing-parts';
import { useCloudListing } from './use-cloud-listing';

export interface CloudHomePageProps {
  onImport: () => void;
  onViewAll: () => void;
  onOpenFolder: (item: CloudItem) => void;
  onOpenFile: (item: CloudItem) => void;
}

/**
 * `satisfies` checks each look against NotReadyLook, while `as const` keeps the exact keys. An
 * index by a kind that has no entry is then caught by strict type checking rather than giving
 * undefined on the page.
 */
const NOT_READY_LOOKS = {
  'no-card': { tone: 'neutral', action: null },
  offline: { tone: 'warning', action: 'cloud.action.refresh' },
  'not-provisioned': { tone: 'neutral', action: 'cloud.action.recheck' },
  'provision-unknown': { tone: 'neutral', action: 'cloud.action.recheck' },
} as const satisfies Record<string, NotReadyLook>;

/** The capacity, and what lies at the top of the cloud space. */
export function CloudHomePage({ onImport, onViewAll, onOpenFolder, onOpenFile }: CloudHomePageProps) {
  const listing = useCloudListing(null);
  const arrival = useArrival(listing.status?.kind);
  // Holds the row itself and not its id, so the quick view keeps what was clicked even when the
  // listing is read anew. Null means that no row is chosen.
  const [selected, setSelected] = useState<VaultListRow | null>(null);
  const { items } = listing;
  // May be null although the items are there, because a ready status can come without a quota. The
  // figures then show dashes.
  const quota = readyQuota(listing.status);
  const rows = cloudItemsToRows(items ?? [], null);
  const folders = rows.filter(({ kind }) => kind === 'folder');
  const recent = recentFiles(rows);
  // Counts rows, not items: null items give no rows, and items without a name are dropped on the
  // way. The empty card therefore also needs `items !== null`, or it would show before the listing
  // is read.
  const hasContent = rows.length > 0;

  const viewAll = {
    label: lookup('cloud.home.view-all'),
    icon: <CloudModuleIcon size={20} />,
    onClick: onViewAll,
  };
  // Looks in the present items, so an id that a newer listing no longer holds does nothing.
  function open(id: string, handler: (item: CloudItem) => void) {
    const item = items?.find((each) => each.id === id);
    if (item) handler(item);
  }

  return (
    <>
      <PageFrame
        {...arrival}
        title={lookup('nav.v12.cloud')}
        subtitle={hasContent ? [lookup('cloud.desc'), lookup('cloud.home.scope')] : lookup('cloud.desc')}
        actions={hasContent && <UploadButton quota={quota} onClick={onImport} />}
        data-testid="cloud-home"
      >
        {items === null && <ListingCard listing={listing} lookOf={(kind) => NOT_READY_LOOKS[kind]} />}
        {items !== null && !hasContent && (
          <>
            <StatusCard
              state="empty"
              tone="neutral"
              icon={CLOUD_FIGURE}
              title={lookup('cloud.state.root-empty')}
              description={lookup('cloud.state.root-empty-desc')}
            />
            <ImportTile label={lookup('cloud.action.import')} onClick={onImport} />
          </>
        )}
        {hasContent && (
          <>
            <HomeFigures label={lookup('cloud.stats.label')} figures={figuresOf(quota, recent[0])} />
            <QuotaAlert quota={quota} />
          </>
        )}
        {folders.length > 0 && (
          <HomeSection title={lookup('cloud.home.folders')} of="folders" viewAll={viewAll}>
            {folders.map((row) => (
              <HomeFolderCard key={row.id} row={row} onOpen={() => open(row.id, onOpenFolder)} />
            ))}
          </HomeSection>
        )}
        {recent.length > 0 && (
          <HomeSection title={lookup('cloud.home.recent')} of="files" viewAll={viewAll}>
            {recent.map((row) => (
              <RecentAssetRow
                key={row.id}
                row={row}
                size={sizeText(row.size)}
                pressed={row.id === selected?.id}
                onSelect={() => setSelected(row)}
              />
            ))}
          </HomeSection>
        )}
      </PageFrame>
      <CloudQuickView
        row={selected}
        path={cloudRootPath()}
        onClose={() => setSelected(null)}
        onOpenDetail={(id) => open(id, onOpenFile)}
      />
    </>
  );
}

/**
 * With folders but no files at the root, `newest` is undefined and an empty text is formatted.
 */
function figuresOf(quota: CloudQuota | null, newest: VaultListRow | undefined) {
  // `||` and not `??`, since an empty date text must also give way to the no-upload text.
  const lastUpload = formatAssetDate(newest?.modifiedAt ?? '').date || lookup('cloud.stats.no-upload');
  return [
    { label: lookup('cloud.stats.used'), value: sizeText(quota?.usedBytes) },
    { label: lookup('cloud.stats.available'), value: sizeText(quota?.availableBytes) },
    { label: lookup('cloud.stats.total'), value: sizeText(quota?.totalBytes) },
    { label: lookup('cloud.stats.last-upload'), value: lastUpload },
  ];
}
