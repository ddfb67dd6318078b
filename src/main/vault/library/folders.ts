/** Changes to folders. A refusal is an answer; a commit that fails is thrown. */
import { checkItemName, LIMITS, type NameProblem, nameKey } from '#shared/vault-names';
import { type Refusal, refuse } from '../../results';
import { folderExists, folderPath, subfolders, subtreeHeight } from './queries';
import { type FolderRecord, newId } from './schema';
import type { VaultLibrary } from './vault-library';

/**
 * `name-conflict` is in every result because `put`, which the three functions end in, can refuse
 * with it.
 */
type FolderResult<Reason extends string> =
  | { ok: true; folder: FolderRecord }
  | Refusal<Reason | 'name-conflict'>;

/**
 * The checks and the commit share one `serial` job, so that what was checked still holds when
 * `put` commits.
 */
export function createFolder(
  library: VaultLibrary,
  parentId: string | null,
  name: string,
): Promise<FolderResult<NameProblem | 'parent-not-found' | 'too-deep'>> {
  return library.serial(async () => {
    const check = checkItemName(name);
    if (!check.ok) return refuse(check.problem);
    if (!folderExists(library.catalog, parentId)) return refuse('parent-not-found');
    // The new folder comes one level below its parent. With a limit of 5, a parent whose path has
    // 4 folders still takes one, and a path of 5 is refused.
    if (folderPath(library.catalog, parentId).length >= LIMITS.folderDepth) return refuse('too-deep');
    const now = library.nowIso();
    return put(library, { folderId: newId('f'), name: check.name, parentId, createdAt: now, updatedAt: now });
  });
}

export function renameFolder(
  library: VaultLibrary,
  folderId: string,
  name: string,
): Promise<FolderResult<NameProblem | 'not-found'>> {
  return library.serial(async () => {
    const folder = library.catalog.folders.get(folderId);
    if (!folder) return refuse('not-found');
    const check = checkItemName(name);
    if (!check.ok) return refuse(check.problem);
    return put(library, { ...folder, name: check.name, updatedAt: library.nowIso() });
  });
}

/**
 * Takes the whole subtree along by changing one record: the folders and assets inside refer to
 * their parent by id.
 */
export function moveFolder(
  library: VaultLibrary,
  folderId: string,
  parentId: string | null,
): Promise<FolderResult<'not-found' | 'parent-not-found' | 'cycle' | 'too-deep'>> {
  return library.serial(async () => {
    const { catalog } = library;
    const folder = catalog.folders.get(folderId);
    if (!folder) return refuse('not-found');
    if (!folderExists(catalog, parentId)) return refuse('parent-not-found');
    const above = folderPath(catalog, parentId);
    // Finds a move into the folder itself or below it, which would cut the subtree off from the
    // root. Records are compared by identity, so `folder` must be the catalog's own object.
    if (above.includes(folder)) return refuse('cycle');
    // The deepest folder of the subtree counts, not just the one moved. With a limit of 5, 3
    // levels above and a height of 2 fit; a height of 3 makes 6 and is refused.
    if (above.length + subtreeHeight(catalog, folderId) > LIMITS.folderDepth) return refuse('too-deep');
    return put(library, { ...folder, parentId, updatedAt: library.nowIso() });
  });
}

/** Only an empty one. */
export function deleteFolder(
  library: VaultLibrary,
  folderId: string,
): Promise<{ ok: true } | Refusal<'not-found' | 'not-empty'>> {
  return library.serial(async () => {
    if (!library.catalog.folders.has(folderId)) return refuse('not-found');
    const { folders, assets, deleting } = library.catalog.contentsOf(folderId);
    // An asset being deleted still has a record that names this folder, so one of them is enough
    // to refuse, even when nothing active is left.
    if (folders.size + assets.size + deleting > 0) return refuse('not-empty');
    await library.commit(
      { table: 'folders', id: folderId, record: null },
      { op: 'folder.changed', id: folderId },
    );
    return { ok: true };
  });
}

/**
 * The last step of creating, renaming and moving. `folder` already has its new parent, so a moved
 * folder is compared with its future siblings. Its own id is passed over, or a rename that changes
 * just the case would conflict with itself.
 */
async function put(library: VaultLibrary, folder: FolderRecord): Promise<FolderResult<never>> {
  const id = folder.folderId;
  const key = nameKey(folder.name);
  const siblings = subfolders(library.catalog, folder.parentId);
  if (siblings.some((other) => other.folderId !== id && nameKey(other.name) === key))
    return refuse('name-conflict');
  await library.commit({ table: 'folders', id, record: folder }, { op: 'folder.changed', id });
  return { ok: true, folder };
}
