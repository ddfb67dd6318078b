import type { ComponentType } from 'react';
import type { AssetViewMode } from '../files';
import { VaultModule } from './vault-module';

export function isVaultPreviewLayout(flag: string): flag is AssetViewMode {
  return flag === 'list' || flag === 'card';
}

/** The vault, or the sample browser where the development flag asks for it. */
export async function loadVaultScreen(): Promise<ComponentType> {
  const layout = cvlClientDev.vaultPreview;
  if (!isVaultPreviewLayout(layout)) return VaultModule;
  const { VaultPreviewPage } = await import('./vault-preview-page');
  return () => <VaultPreviewPage layout={layout} />;
}
