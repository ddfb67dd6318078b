/*
 * Reads the vault's status, asset count and storage, and derives the module state and the assets
 * summary from them. The two reads wait on the status, and the summary in turn waits on a real
 * asset count.
 */
import { useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import type { VaultStatus, VaultStorage } from '#shared/vault';
import { type Answer, useAnswer } from '../../lib/use-answer';
import { vaultStorageView } from '../../vault/vault-storage-view';
import type { ModuleState, OverviewSummary } from '../overview-model';

export interface VaultShare {
  status: VaultStatus;
  assetCount: Answer<number>;
  storage: Answer<VaultStorage>;
}

export function useVaultShare(): VaultShare {
  const status = useAtomValue(useRuntime().atoms.get('vault.status'));
  // Used as the key of both reads, so it tells apart not ready, empty and filled.
  const contents = status.kind !== 'ready' ? null : status.empty ? 'empty' : 'filled';
  const storage = useAnswer(contents, () => cvlClient.vault.storage());
  const assetCount = useAnswer<number>(contents, async () => {
    // An empty vault is known to hold 0 assets, so the overview isn't asked for.
    if (contents === 'empty') return 0;
    const read = await cvlClient.vault.overview();
    return read.ok ? read.overview.stats.assetCount : 'failed';
  });
  return { status, assetCount, storage };
}

const MODULE_STATES: Readonly<Record<VaultStatus['kind'], ModuleState>> = {
  ready: 'enter',
  loading: 'unknown',
  'read-failed': 'unavailable',
  card: 'hidden',
  'pin-required': 'hidden',
  unknown: 'hidden',
};

export const vaultModuleState = ({ status }: VaultShare): ModuleState => MODULE_STATES[status.kind];

export function vaultSummary({ assetCount, storage }: VaultShare): OverviewSummary['assets'] {
  // Drops a count that is pending or failed, but keeps 0. Failed storage costs only its own part
  // of the summary.
  if (typeof assetCount !== 'number') return undefined;
  return { count: assetCount, storage: storage === 'failed' ? null : vaultStorageView(storage) };
}
