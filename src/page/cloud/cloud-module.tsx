/*
 * Decides which cloud page is on screen from one route value held in state. Pages never change the
 * route themselves; they report through callbacks, which set the next one. A route carries what
 * its page needs, and pages that can be left backwards carry the whole route to return to, so
 * going back means setting that stored value.
 */
import { useState } from 'react';
import type { CloudItem } from '#shared/cloud';
import type { AssetViewMode } from '../files';
import { CloudFileDetail } from './cloud-file-detail';
import { CloudFolderPage } from './cloud-folder-page';
import { CloudHomePage } from './cloud-home-page';
import { type CloudPath, cloudPathText, cloudRootPath, folderIdOf, pathInto } from './cloud-model';
import { CloudRetrievePage } from './cloud-retrieve-page';
import { CloudSaveToVaultPage } from './cloud-save-page';
import { CloudUploadPage } from './cloud-upload-page';

export type CloudRoute =
  | { kind: 'home' }
  /** `startAt`: the row that the user comes back from. */
  | { kind: 'folder'; path: CloudPath; startAt?: string | null }
  | { kind: 'import'; from: CloudRoute; path: CloudPath }
  | { kind: 'file'; from: CloudRoute; item: CloudItem; path: CloudPath }
  | { kind: 'retrieve' | 'save'; back: CloudRoute; item: CloudItem };

const HOME: CloudRoute = { kind: 'home' };

/** Which of the cloud space's pages is shown. One that is left forgets everything, and reads anew when it returns. */
export function CloudModule() {
  const [route, go] = useState<CloudRoute>(HOME);
  // Kept beside the route, so the chosen view outlasts a move to another folder or page.
  const [view, setView] = useState<AssetViewMode>('list');

  switch (route.kind) {
    case 'home': {
      const path = cloudRootPath();
      return (
        <CloudHomePage
          onImport={() => go({ kind: 'import', from: route, path })}
          onViewAll={() => go({ kind: 'folder', path })}
          onOpenFolder={(folder) => go({ kind: 'folder', path: pathInto(path, folder) })}
          onOpenFile={(item) => go({ kind: 'file', from: route, item, path })}
        />
      );
    }
    case 'folder': {
      const { path } = route;
      // The present folder route with the item marked as its starting row, to be stored as the
      // place to return to.
      const at = ({ id }: CloudItem): CloudRoute => ({ ...route, startAt: id });
      // On a step up, `path[next.length]` is the folder just left: from root / a / b to root / a,
      // index 2 gives b. On a step down the index lies past the end, so no row is marked.
      return (
        <CloudFolderPage
          path={path}
          startAt={route.startAt}
          view={view}
          onView={setView}
          onNavigate={(next) => go({ kind: 'folder', path: next, startAt: path[next.length]?.id })}
          onHome={() => go(HOME)}
          onImport={() => go({ kind: 'import', from: route, path })}
          onOpenFile={(item) => go({ kind: 'file', from: at(item), item, path })}
          onRetrieve={(item) => go({ kind: 'retrieve', back: at(item), item })}
          onSave={(item) => go({ kind: 'save', back: at(item), item })}
        />
      );
    }
    // Leaving returns to where the import began, but finishing opens the target folder, even when
    // the import began on the home page.
    case 'import':
      return (
        <CloudUploadPage
          parentId={folderIdOf(route.path)}
          folderName={cloudPathText(route.path)}
          onExit={() => go(route.from)}
          onDone={() => go({ kind: 'folder', path: route.path })}
        />
      );
    // A rename replaces the item in this route, so a retrieve or save begun afterwards, and the
    // way back from it, carry the renamed item.
    case 'file':
      return (
        <CloudFileDetail
          item={route.item}
          path={route.path}
          onBack={() => go(route.from)}
          onRenamed={(item) => go({ ...route, item })}
          onRetrieve={() => go({ kind: 'retrieve', back: route, item: route.item })}
          onSave={() => go({ kind: 'save', back: route, item: route.item })}
        />
      );
    case 'retrieve':
      return <CloudRetrievePage item={route.item} onBack={() => go(route.back)} />;
    case 'save':
      return <CloudSaveToVaultPage item={route.item} onBack={() => go(route.back)} />;
  }
}
