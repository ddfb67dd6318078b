/*
 * Carries out edits to the open vault and turns their outcomes into answers for the page. Each
 * edit runs in one private wrapper, which asks for the library anew, hands it to the work and maps
 * whatever is thrown to a state. Folder edits pass through a second wrapper inside it, which also
 * converts the folder record. The delete check goes round both: it answers at once and sends no
 * change notice.
 */
import { log } from '@corvel/log';
import type {
  AssetChange,
  VaultDeleteCheck,
  VaultDeleteResult,
  VaultFolderFailure,
  VaultFolderResult,
  VaultUpdateResult,
} from '#shared/vault';
import type { NameProblem } from '#shared/vault-names';
import type { Refusal } from '../results';
import { failed } from '../results';
import { checkDelete, deleteAsset, renameAsset, setAssetCategory, setAssetTags } from './library/asset-edits';
import { VaultClosedError } from './library/errors';
import { createFolder, deleteFolder, renameFolder } from './library/folders';
import type { FolderRecord } from './library/schema';
import type { VaultLibrary } from './library/vault-library';
import { failureOf } from './results';
import type { OpenVault } from './vault-host';
import { assetWire, folderWire } from './vault-views';

export interface OrganizerDeps {
  vault: OpenVault;
  /** A replacement of it ended "unknown", and nobody has looked yet. */
  awaitsCheck: (assetId: string) => boolean;
}

type FolderOutcome = { ok: true; folder?: FolderRecord } | Refusal<NameProblem | VaultFolderFailure>;

/** The short changes that the page asks for: names, labels, folders, deletion. */
export class VaultOrganizer {
  constructor(private readonly deps: OrganizerDeps) {}

  updateAsset(assetId: string, change: AssetChange): Promise<VaultUpdateResult> {
    return this.change(async (library): Promise<VaultUpdateResult> => {
      const result = await applyChange(library, assetId, change);
      return result.ok
        ? { state: 'completed', asset: assetWire(result.asset) }
        : failed(failureOf(result.reason));
    });
  }

  deleteAsset(assetId: string): Promise<VaultDeleteResult> {
    return this.change(async (library): Promise<VaultDeleteResult> => {
      // Asked inside `change`, so a closed vault answers "not-ready" before "busy" can come up.
      if (this.deps.awaitsCheck(assetId)) return failed('busy');
      const result = await deleteAsset(library, assetId);
      return result.ok ? { state: 'completed' } : failed(result.reason);
    });
  }

  checkDelete(assetId: string): VaultDeleteCheck {
    const library = this.deps.vault.library();
    return { state: library ? checkDelete(library, assetId) : 'not-ready' };
  }

  createFolder(parentId: string | null, name: string): Promise<VaultFolderResult> {
    return this.folderOp((library) => createFolder(library, parentId, name));
  }

  renameFolder(folderId: string, name: string): Promise<VaultFolderResult> {
    return this.folderOp((library) => renameFolder(library, folderId, name));
  }

  deleteFolder(folderId: string): Promise<VaultFolderResult> {
    return this.folderOp((library) => deleteFolder(library, folderId));
  }

  private folderOp(op: (library: VaultLibrary) => Promise<FolderOutcome>): Promise<VaultFolderResult> {
    return this.change(async (library): Promise<VaultFolderResult> => {
      const result = await op(library);
      if (!result.ok) return failed(failureOf(result.reason));
      // Spreading undefined adds no key, so an outcome without a folder leaves `folder` out. The
      // catalog is read after `op` has settled, and so shows the committed state.
      return {
        state: 'completed',
        ...(result.folder && { folder: folderWire(library.catalog, result.folder) }),
      };
    });
  }

  private async change<Result>(work: (library: VaultLibrary) => Promise<Result>) {
    const { vault } = this.deps;
    const library = vault.library();
    if (!library) return failed('not-ready');
    try {
      // The `await` matters: without it a rejection would miss the catch, and the notice would go
      // out before the work had ended.
      return await work(library);
    } catch (error) {
      // The vault can close while a change waits its turn. `serial` then throws this before its
      // step runs, and `commit` before it writes.
      if (error instanceof VaultClosedError) return failed('not-ready');
      log.warn('[vault] change not saved', error);
      // From here nobody can tell how far the work got, so this is not reported as a failure.
      return { state: 'unknown' } as const;
    } finally {
      // Refusals and errors are followed by a notice too; only the early "not-ready" goes without.
      vault.notifyChanged();
    }
  }
}

/**
 * A kind without a case here would give undefined, from which `updateAsset` then reads `ok`.
 */
function applyChange(library: VaultLibrary, assetId: string, change: AssetChange) {
  switch (change.kind) {
    case 'rename':
      return renameAsset(library, assetId, change.name);
    case 'category':
      return setAssetCategory(library, assetId, change.categoryId);
    case 'tags':
      return setAssetTags(library, assetId, change.tagIds);
  }
}
