/*
 * Holds the vault's current route in state and draws the page that belongs to it. The pages get
 * callbacks, and these end in `go`, which replaces the whole visit. There is no history stack: a
 * route that can be left again carries its way back in `from`, and `startAt` tells a folder which
 * row to begin at. When the vault stops being ready, the visit itself is put back to home.
 */
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { Fragment, useCallback, useState } from 'react';
import type { AssetViewMode } from '../files';
import { takeAssetImport, useAssetImport } from '../kit';
import { AssetDetailPage } from './asset-detail-page';
import { AssetExportPage } from './asset-export-page';
import { AssetReplacePage } from './asset-replace-page';
import { VAULT_HOME_ROUTE, type VaultRoute } from './routes';
import { VaultFolderPage } from './vault-folder-page';
import { VaultHomePage } from './vault-home-page';
import { VaultImportPage } from './vault-import-page';
import { WorkCopyPage } from './work-copy-page';

const IMPORT_FROM_HOME: VaultRoute = { kind: 'import', from: VAULT_HOME_ROUTE, folderId: null };

interface Visit {
  route: VaultRoute;
  /** Counts the fresh pages: from folder to folder it stays the same. */
  page: number;
  /** In a folder, the row that the user has just dealt with. */
  startAt?: string;
}

/** The vault's pages, and the ways between them. While the vault isn't ready there is only the first. */
export function VaultModule() {
  const ready = useAtomSelector(useRuntime().atoms.get('vault.status'), ({ kind }) => kind === 'ready');
  const [view, setView] = useState<AssetViewMode>('card');
  const [visit, setVisit] = useState<Visit>(() => ({
    route: takeAssetImport() ? IMPORT_FROM_HOME : VAULT_HOME_ROUTE,
    page: 0,
  }));
  // Opening a folder from home takes the page from 0 to 1, a subfolder keeps it at 1, and an asset
  // makes it 2. The last visit comes in as the updater's argument, so `go` needs no dependencies
  // and stays the same function. Leaving out `startAt` clears the earlier one.
  const go = useCallback((route: VaultRoute, startAt?: string) => {
    setVisit((last) => {
      const browsing = last.route.kind === 'folder' && route.kind === 'folder';
      return { route, startAt, page: browsing ? last.page : last.page + 1 };
    });
  }, []);
  useAssetImport(useCallback(() => go(IMPORT_FROM_HOME), [go]));

  // Setting state while rendering makes React render again at once with the new visit. The test
  // for home ends this after one round; without it the renders would loop. The old route isn't
  // kept, so the user starts from home once the vault is ready again.
  if (!ready && visit.route.kind !== 'home') go(VAULT_HOME_ROUTE);
  const route = ready ? visit.route : VAULT_HOME_ROUTE;
  const openFolder = (folderId: string | null, startAt?: string) => go({ kind: 'folder', folderId }, startAt);

  // Called as a function and not rendered as a component: it is a new function on every render, so
  // React would take it for a new component type and remount the page.
  function page() {
    switch (route.kind) {
      case 'home':
        return (
          <VaultHomePage
            onViewAll={() => openFolder(null)}
            onOpenFolder={openFolder}
            onImport={() => go(IMPORT_FROM_HOME)}
            onOpenAsset={(assetId) => go({ kind: 'asset', from: route, assetId })}
          />
        );
      case 'folder':
        return (
          <VaultFolderPage
            folderId={route.folderId}
            startAt={visit.startAt}
            view={view}
            onView={(mode) => {
              // The layout is kept up here so that it outlasts the folder page. Going to the same
              // folder leaves that page mounted and drops `startAt`.
              setView(mode);
              go(route);
            }}
            onNavigate={openFolder}
            onHome={() => go(VAULT_HOME_ROUTE)}
            onImport={() => go({ kind: 'import', from: route, folderId: route.folderId })}
            onOpenAsset={(assetId) => go({ kind: 'asset', from: route, assetId })}
            onWork={(assetId, assetName) =>
              go({ kind: 'work', from: route, assetId, assetName, fromList: true })
            }
            onExport={(assetId, assetName) =>
              go({ kind: 'export', from: route, assetId, assetName, fromList: true })
            }
          />
        );
      case 'asset': {
        // Going back names the asset, so a folder can start at its row. After a deletion that row
        // is gone, and none is named.
        const { from, assetId } = route;
        return (
          <AssetDetailPage
            assetId={assetId}
            onBack={() => go(from, assetId)}
            onDeleted={() => go(from)}
            onExport={(assetName) => go({ kind: 'export', from, assetId, assetName })}
            onWork={(assetName) => go({ kind: 'work', from, assetId, assetName })}
            onReplace={(asset) => go({ kind: 'replace', from, asset })}
          />
        );
      }
      case 'import':
        return (
          <VaultImportPage folderId={route.folderId} onExit={() => go(route.from)} onDone={openFolder} />
        );
      case 'replace':
        return (
          <AssetReplacePage
            asset={route.asset}
            onBack={() => go({ kind: 'asset', from: route.from, assetId: route.asset.id })}
            onSaveAsNew={(folderId) => go({ kind: 'import', from: { kind: 'folder', folderId }, folderId })}
          />
        );
      case 'work':
      case 'export': {
        // `fromList` is set when a folder's list started the copy, and back then returns to the
        // row there. From the detail page it is missing, and back opens the detail again.
        const { from, assetId, assetName, fromList } = route;
        const CopyPage = route.kind === 'work' ? WorkCopyPage : AssetExportPage;
        const back = () => (fromList ? go(from, assetId) : go({ kind: 'asset', from, assetId }));
        return <CopyPage assetId={assetId} assetName={assetName} onBack={back} />;
      }
    }
  }

  // A new key makes React drop the old page with its state, even where both routes use the same
  // component.
  return <Fragment key={visit.page}>{page()}</Fragment>;
}
