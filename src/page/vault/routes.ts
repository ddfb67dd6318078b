import type { AssetWire } from '#shared/vault';

export type ReplaceTarget = Pick<AssetWire, 'id' | 'name' | 'extension' | 'size' | 'folderId'>;

/** Where the user browses. Every other page leads back to one of these. */
export type VaultPlace = { kind: 'home' } | { kind: 'folder'; folderId: string | null };

export type VaultRoute =
  | VaultPlace
  | { kind: 'asset'; from: VaultPlace; assetId: string }
  | { kind: 'import'; from: VaultPlace; folderId: string | null }
  | { kind: 'replace'; from: VaultPlace; asset: ReplaceTarget }
  /** `fromList`: chosen in a row's menu, not on the asset's page. */
  | { kind: 'work' | 'export'; from: VaultPlace; assetId: string; assetName: string; fromList?: boolean };

export const VAULT_HOME_ROUTE: VaultPlace = { kind: 'home' };
