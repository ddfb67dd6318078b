/** What the cloud space's first page and its folders have in common. */

import { lookup, type TextKey } from '@corvel/i18n';
import type { CloudQuota, CloudStatus } from '#shared/cloud';
import { QuickViewDrawer, type VaultListRow } from '../files';
import { Alert, Button, CloudModuleIcon, StatusCard, type StatusTone, UploadIcon } from '../kit';
import { type CloudPath, cloudPathText, hasRoom, loadCloudPreview } from './cloud-model';
import type { CloudListing } from './use-cloud-listing';

/**
 * The kinds for which the space can't be listed at all. 'ready' is left out because it needs no
 * explanation of its own.
 */
type NotReady = Exclude<CloudStatus['kind'], 'ready'>;

export const CLOUD_FIGURE = <CloudModuleIcon size={56} />;

/**
 * The record has to cover each kind of `NotReady`, so a kind added to the status doesn't compile
 * until it has a text.
 */
export const CLOUD_STATE_KEYS: Readonly<Record<NotReady, TextKey>> = {
  'no-card': 'cloud.state.no-card',
  'not-provisioned': 'cloud.state.not-provisioned',
  'provision-unknown': 'cloud.state.provision-unknown',
  offline: 'cloud.state.offline',
};

/**
 * What the caller decides for a kind: the tone, and the label of the button. Null means no button.
 */
export interface NotReadyLook {
  tone: StatusTone;
  action: TextKey | null;
}

/** In place of the items while there are none to show: they are being read, or can't be. */
export function ListingCard({
  listing: { status, error, reload },
  lookOf,
}: {
  listing: CloudListing;
  lookOf: (kind: NotReady) => NotReadyLook;
}) {
  // No status yet. The separate key makes React mount a new card when the answer comes, rather
  // than turn this one into it.
  if (status === null) {
    const title = lookup('cloud.state.loading');
    return (
      <StatusCard
        key="loading"
        className="cvl-after-a-moment"
        state="loading"
        busy
        icon={CLOUD_FIGURE}
        title={title}
      />
    );
  }
  // A space that is ready gets here only because its items couldn't be read, so the card tells the
  // listing's error, or a general text without one. For the other kinds the title comes from the
  // table and the look from the caller.
  const { state, title, tone, action } =
    status.kind === 'ready'
      ? ({
          state: 'list-failed',
          title: error ?? 'cloud.state.list-failed',
          tone: 'warning',
          action: 'cloud.action.refresh',
        } as const)
      : { state: status.kind, title: CLOUD_STATE_KEYS[status.kind], ...lookOf(status.kind) };
  // Whatever the label says, the button reloads the listing.
  return (
    <StatusCard
      state={state}
      tone={tone}
      icon={CLOUD_FIGURE}
      title={lookup(title)}
      action={action ? { label: lookup(action), onClick: reload } : undefined}
    />
  );
}

export function UploadButton({ quota, onClick }: { quota: CloudQuota | null; onClick: () => void }) {
  return (
    <Button variant="filled" leftIcon={<UploadIcon />} disabled={!hasRoom(quota)} onClick={onClick}>
      {lookup('cloud.action.import')}
    </Button>
  );
}

/** Says why nothing can be uploaded; nothing while there is room. */
export function QuotaAlert({ quota }: { quota: CloudQuota | null }) {
  // A missing quota counts as no room. It gets the text for a failed reading and no title, while a
  // full space gets both a title and a description.
  if (hasRoom(quota)) return null;
  return (
    <Alert severity="warning" variant="outline" title={quota && lookup('cloud.quota.full')}>
      {lookup(quota ? 'cloud.quota.full-desc' : 'cloud.quota.failed')}
    </Alert>
  );
}

export interface CloudQuickViewProps {
  row: VaultListRow | null;
  path: CloudPath;
  onClose: () => void;
  onOpenDetail: (id: string) => void;
}

/**
 * Cloud files have no categories, tags or labels, so the drawer gets none. The folder name is the
 * text of the whole path.
 */
export function CloudQuickView({ path, ...rest }: CloudQuickViewProps) {
  return (
    <QuickViewDrawer
      {...rest}
      folderName={cloudPathText(path)}
      categories={[]}
      tags={[]}
      labels={false}
      loadImage={loadCloudPreview}
    />
  );
}
