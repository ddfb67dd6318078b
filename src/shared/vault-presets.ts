import type { TextKey } from '@corvel/i18n';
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

export const PRESET_TAG_KEYS: Readonly<Record<(typeof PRESET_TAG_IDS)[number], TextKey>> = {
  't-legal': 'assets.tag.legal',
  't-finance': 'assets.tag.finance',
  't-personal': 'assets.tag.personal',
  't-engineering': 'assets.tag.engineering',
  't-certificate': 'assets.tag.certificate',
  't-contract': 'assets.tag.contract',
  't-important': 'assets.tag.important',
  't-signed': 'assets.tag.signed',
};

/** The one category that can never be deleted. */
export const FALLBACK_CATEGORY_ID = presetCategoryId('other');
