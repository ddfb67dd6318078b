import { lookup, type TextKey } from '@corvel/i18n';
import { FILE_KIND_LABEL_KEYS, FILE_KINDS } from '#shared/asset-kind';
import { PRESET_TAG_IDS, PRESET_TAG_KEYS, presetCategoryId } from '#shared/vault-presets';
import { VAULT_SCHEMA_VERSION, type VaultMeta } from './schema';

/** A new vault: nothing but the preset labels, whose names are the user's own from now on. */
export function firstMeta(libraryId: string, createdAt: string): VaultMeta {
  const label = (id: string, key: TextKey) => [id, { id, name: lookup(key), createdAt }] as const;
  return {
    schemaVersion: VAULT_SCHEMA_VERSION,
    libraryId,
    journalSeq: 0,
    folders: {},
    assets: {},
    categories: Object.fromEntries(
      FILE_KINDS.map((kind) => label(presetCategoryId(kind), FILE_KIND_LABEL_KEYS[kind])),
    ),
    tags: Object.fromEntries(PRESET_TAG_IDS.map((id) => label(id, PRESET_TAG_KEYS[id]))),
  };
}
