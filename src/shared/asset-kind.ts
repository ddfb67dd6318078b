/*
 * Sorts files into kinds by extension alone and gives each kind the text key of its label. The
 * extensions are listed by kind, then turned once, at load, into a map that the lookup reads.
 */
import type { TextKey } from '@corvel/i18n';

export const FILE_KINDS = [
  'document',
  'image',
  'video',
  'audio',
  'spreadsheet',
  'presentation',
  'archive',
  'program',
  'other',
] as const;

export type FileKind = (typeof FILE_KINDS)[number];

export const FILE_KIND_LABEL_KEYS: Record<FileKind, TextKey> = {
  document: 'assets.kind.document',
  image: 'assets.kind.image',
  video: 'assets.kind.video',
  audio: 'assets.kind.audio',
  spreadsheet: 'assets.kind.spreadsheet',
  presentation: 'assets.kind.presentation',
  archive: 'assets.kind.archive',
  program: 'assets.kind.program',
  other: 'assets.kind.other',
};

/**
 * Entries must be in lower case and without a dot, or the lookup can't match them. An extension
 * put in two groups would count for the later one.
 */
const GROUPS: Record<Exclude<FileKind, 'other'>, readonly string[]> = {
  document: ['pdf', 'docx', 'doc', 'txt', 'md', 'markdown', 'rtf', 'wps', 'odt', 'ofd'],
  image: ['jpg', 'jpeg', 'png', 'gif', 'bmp', 'webp', 'svg', 'heic', 'tif', 'tiff'],
  video: ['mp4', 'mov', 'mkv', 'avi', 'webm', 'wmv', 'flv'],
  audio: ['mp3', 'wav', 'flac', 'aac', 'm4a', 'ogg', 'wma'],
  spreadsheet: ['xlsx', 'xls', 'csv', 'et', 'ods'],
  presentation: ['pptx', 'ppt', 'dps', 'odp', 'key'],
  archive: ['zip', 'rar', '7z', 'tar', 'gz', 'bz2', 'xz'],
  program: ['exe', 'msi', 'dmg'],
};

const KIND_BY_EXT = new Map(
  Object.entries(GROUPS).flatMap(([kind, extensions]) => extensions.map((ext) => [ext, kind as FileKind])),
);

/** `ext`: without its dot, in any letter case. */
export function fileKindOf(ext: string): FileKind {
  // "PDF" is found as "pdf"; an empty or unlisted extension, or a double one such as "tar.gz",
  // falls to "other".
  return KIND_BY_EXT.get(ext.toLowerCase()) ?? 'other';
}
