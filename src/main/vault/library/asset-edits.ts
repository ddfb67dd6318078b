/** Changes to an asset's record, and its deletion. */
import { log } from '@corvel/log';
import { checkItemName, type NameProblem } from '#shared/vault-names';
import { type Refusal, refuse } from '../../results';
import { assetNameTaken, folderExists, labelsExist } from './queries';
import type { AssetRecord } from './schema';
import type { VaultLibrary } from './vault-library';

export type AssetResult<Reason extends string> =
  | { ok: true; asset: AssetRecord }
  | Refusal<Reason | 'not-found'>;

export function renameAsset(library: VaultLibrary, assetId: string, name: string) {
  // The folder and extension come from the current record, and the name that is compared and
  // stored is the one checkItemName returned, not the raw input.
  return updateAsset<NameProblem | 'name-conflict'>(library, assetId, ({ folderId, fileExtension }) => {
    const check = checkItemName(name);
    if (!check.ok) return check.problem;
    const isTaken = assetNameTaken(library.catalog, folderId, check.name, fileExtension, assetId);
    return isTaken ? 'name-conflict' : { name: check.name };
  });
}

export function moveAsset(library: VaultLibrary, assetId: string, folderId: string | null) {
  // The name stays as it is, so a move is refused where the target folder already has that name
  // with the same extension.
  return updateAsset<'folder-not-found' | 'name-conflict'>(library, assetId, ({ name, fileExtension }) => {
    if (!folderExists(library.catalog, folderId)) return 'folder-not-found';
    const isTaken = assetNameTaken(library.catalog, folderId, name, fileExtension, assetId);
    return isTaken ? 'name-conflict' : { folderId };
  });
}

export function setAssetCategory(library: VaultLibrary, assetId: string, categoryId: string | null) {
  return updateAsset<'label-not-found'>(library, assetId, () =>
    labelsExist(library.catalog, categoryId) ? { categoryId } : 'label-not-found',
  );
}

/**
 * Replaces the whole set rather than adding to it; repeated ids are dropped, so a, b, a is stored
 * as a, b.
 */
export function setAssetTags(library: VaultLibrary, assetId: string, tagIds: readonly string[]) {
  return updateAsset<'label-not-found'>(library, assetId, () =>
    labelsExist(library.catalog, null, tagIds) ? { tagIds: [...new Set(tagIds)] } : 'label-not-found',
  );
}

/** `patch` gives the fields that change, or why they can't. A commit that fails is thrown. */
function updateAsset<Reason extends string>(
  library: VaultLibrary,
  assetId: string,
  patch: (asset: AssetRecord) => Partial<AssetRecord> | Reason,
): Promise<AssetResult<Reason>> {
  // Reading, checking and saving share one turn, so two renames to the same name can't both pass
  // the check before either is saved.
  return library.serial(async () => {
    const before = library.asset(assetId);
    if (!before) return refuse('not-found');
    const fields = patch(before);
    if (typeof fields === 'string') return refuse(fields);
    const asset = { ...before, ...fields, updatedAt: library.nowIso() };
    await library.commit(
      { table: 'assets', id: assetId, record: asset },
      { op: 'asset.meta-updated', assetId },
    );
    return { ok: true, asset };
  });
}

/** The decision is saved before any file goes: whatever stops it after that, the next opening finishes it. */
export function deleteAsset(
  library: VaultLibrary,
  assetId: string,
): Promise<{ ok: true } | Refusal<'not-found' | 'busy' | 'io-failed'>> {
  return library.serial(async () => {
    // Read straight from the catalog, because library.asset no longer returns an asset that is
    // marked as deleting, and a repeated call has to find it to finish the deletion.
    const asset = library.catalog.assets.get(assetId);
    if (!asset) return refuse('not-found');
    // Comes before the mark, so a refused deletion leaves the record as it was.
    if (library.isBeingRead(assetId)) return refuse('busy');
    try {
      // A second attempt skips the mark and goes on with the files.
      if (asset.lifecycle !== 'deleting') {
        const record: AssetRecord = { ...asset, lifecycle: 'deleting', updatedAt: library.nowIso() };
        await library.commit({ table: 'assets', id: assetId, record });
      }
      await finishDelete(library, asset);
      return { ok: true };
    } catch (error) {
      log.warn('[vault] deletion not finished', error);
      return refuse('io-failed');
    }
  });
}

/** Within the vault's turn, for an asset that is marked. Its key stays registered. */
export async function finishDelete(library: VaultLibrary, { assetId, content }: AssetRecord): Promise<void> {
  // Files go first: while the record stands, a failure here leaves something to retry from. Were
  // the record removed first, files left behind would have no entry in the catalog.
  await library.files.removeAll(assetId);
  await library.commit(
    { table: 'assets', id: assetId, record: null },
    { op: 'asset.deleted', assetId, contentVersion: content.version },
  );
  await library.releaseKey(content.key.keyId);
}

export function checkDelete(library: VaultLibrary, assetId: string): 'deleted' | 'pending' | 'present' {
  if (!library.catalog.assets.has(assetId)) return 'deleted';
  // In the catalog but not returned by library.asset means marked, with the deletion unfinished.
  return library.asset(assetId) ? 'present' : 'pending';
}
