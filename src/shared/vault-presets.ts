import { FILE_KINDS, type FileKind } from './asset-kind';

export function presetCategoryId(kind: FileKind): string {
  return `c-${kind}`;
}

/** The labels that every new vault has, in the order in which they are shown. */
export const PRESET_CATEGORY_IDS: readonly string[] = FILE_KINDS.map(presetCategoryId);
export const PRESET_TAG_IDS = [
  't-legal',
  't-finance',
  't-personal',
  't-engineering',
  't-certificate',
  't-contract',
  't-important',
  't-signed',
] as const;

/** The one category that can never be deleted. */
export const FALLBACK_CATEGORY_ID = presetCategoryId('other');
