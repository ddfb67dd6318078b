/*
 * Loads the cloud status and, if that is ready, the items of one folder, as a single state for a
 * page to render. A rejected call becomes an ordinary state, so nothing here throws at the page. A
 * new parentId or a reload starts a new load, and until that one is done the hook returns LOADING.
 */
import type { TextKey } from '@corvel/i18n';
import { useEffect, useMemo, useState } from 'react';
import type { CloudItem, CloudListResult, CloudStatus } from '#shared/cloud';

export interface CloudListingState {
  /** Null while a load runs. */
  status: CloudStatus | null;
  items: readonly CloudItem[] | null;
  error: TextKey | null;
  /** The folder no longer exists. */
  gone: boolean;
}

export type CloudListing = CloudListingState & { reload: () => void };

const LOADING: CloudListingState = { status: null, items: null, error: null, gone: false };

export function askCloudStatus(): Promise<CloudStatus> {
  return cvlClient.cloud.status().catch(() => ({ kind: 'offline' }));
}

/** The cloud space's status, and then one folder's items. Never those of the folder before. */
export function useCloudListing(parentId: string | null): CloudListing {
  const [round, setRound] = useState(0);
  // A new object for each folder and round. Its identity marks which load a result belongs to, so
  // a reload of the same folder counts as new.
  const load = useMemo(() => ({ parentId, round }), [parentId, round]);
  const [loaded, setLoaded] = useState<{ load: object; state: CloudListingState } | null>(null);

  useEffect(() => {
    let wanted = true;
    void (async () => {
      const status = await askCloudStatus();
      if (!wanted) return;
      // Without a ready status no folder is asked for: items and error stay null, and the status
      // alone tells why.
      const state = status.kind === 'ready' ? await listFolder(load.parentId) : LOADING;
      if (wanted) setLoaded({ load, state: { ...state, status } });
    })();
    return () => {
      wanted = false;
    };
  }, [load]);

  return {
    ...(loaded?.load === load ? loaded.state : LOADING),
    reload: () => setRound((count) => count + 1),
  };
}

async function listFolder(parentId: string | null): Promise<Omit<CloudListingState, 'status'>> {
  const listing = await cvlClient.cloud
    .list({ parentId })
    .catch((): CloudListResult => ({ ok: false, reason: 'failed' }));
  if (listing.ok) return { items: listing.items, error: null, gone: false };
  const error = listing.reason === 'offline' ? 'cloud.state.offline' : 'cloud.state.list-failed';
  // Only a missing folder sets gone; its error text is the general one for a failed list.
  return { items: null, error, gone: listing.reason === 'not-found' };
}
