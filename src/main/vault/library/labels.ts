/** Changes to categories and tags; the preset ones are like any other. */
import { checkName, type NameProblem, nameKey } from '#shared/vault-names';
import { FALLBACK_CATEGORY_ID } from '#shared/vault-presets';
import { type Refusal, refuse } from '../../results';
import { type LabelKind, type LabelRecord, newId } from './schema';
import type { VaultLibrary } from './vault-library';

/**
 * Also the `table` that a commit names, so lookup and write go to the same place.
 */
const TABLE_OF = { category: 'categories', tag: 'tags' } as const;

type LabelResult = { ok: true; label: LabelRecord } | Refusal<NameProblem | 'name-conflict'>;

export function createLabel(library: VaultLibrary, kind: LabelKind, name: string): Promise<LabelResult> {
  return library.serial(() =>
    put(library, kind, { id: newId(kind === 'category' ? 'c' : 't'), name, createdAt: library.nowIso() }),
  );
}

/**
 * Only the name is replaced: id and creation time stay, so assets that refer to the label need no
 * change.
 */
export function renameLabel(
  library: VaultLibrary,
  kind: LabelKind,
  id: string,
  name: string,
): Promise<LabelResult | Refusal<'not-found'>> {
  return library.serial(async () => {
    // Looked up within the turn, so that a deletion queued earlier is already seen.
    const label = library.catalog[TABLE_OF[kind]].get(id);
    return label ? put(library, kind, { ...label, name }) : refuse('not-found');
  });
}

/** Only one that no asset uses. */
export function deleteLabel(
  library: VaultLibrary,
  kind: LabelKind,
  id: string,
): Promise<{ ok: true } | Refusal<'not-found' | 'protected' | 'in-use'>> {
  return library.serial(async () => {
    const table = TABLE_OF[kind];
    if (!library.catalog[table].has(id)) return refuse('not-found');
    if (id === FALLBACK_CATEGORY_ID) return refuse('protected');
    // Assets are not filtered by lifecycle: one that is no longer active still holds its labels.
    for (const { categoryId, tagIds } of library.catalog.assets.values()) {
      if (categoryId === id || tagIds.includes(id)) return refuse('in-use');
    }
    await library.commit({ table, id, record: null }, { op: 'label.changed', id });
    return { ok: true };
  });
}

/**
 * Creates or overwrites, depending on whether the id is in the table. Call it only inside
 * `library.serial`, or another change could take the name between the check and the commit.
 */
async function put(library: VaultLibrary, kind: LabelKind, wanted: LabelRecord): Promise<LabelResult> {
  const check = checkName(wanted.name);
  if (!check.ok) return refuse(check.problem);
  const { id } = wanted;
  const table = TABLE_OF[kind];
  for (const other of library.catalog[table].values()) {
    // Skipping its own id lets a label keep its name or change only what `nameKey` ignores. Only
    // one table is searched, so a tag may share a category's name.
    if (other.id !== id && nameKey(other.name) === nameKey(check.name)) return refuse('name-conflict');
  }
  // Stores the name as `checkName` returned it, the one just compared.
  const label = { ...wanted, name: check.name };
  await library.commit({ table, id, record: label }, { op: 'label.changed', id });
  return { ok: true, label };
}
