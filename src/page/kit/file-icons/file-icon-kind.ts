export type FileIconKind =
  | 'folder'
  | 'file'
  | 'word'
  | 'excel'
  | 'ppt'
  | 'pdf'
  | 'img'
  | 'audio'
  | 'video'
  | 'zip'
  | 'ai'
  | 'psd';

const EXTENSIONS: Record<Exclude<FileIconKind, 'folder' | 'file'>, string> = {
  word: 'doc docx wps rtf odt',
  excel: 'xls xlsx csv et ods',
  ppt: 'ppt pptx dps odp key',
  pdf: 'pdf',
  img: 'png jpg jpeg gif bmp webp heic tif tiff svg',
  audio: 'mp3 wav flac aac m4a ogg wma',
  video: 'mp4 mov avi mkv wmv flv webm',
  zip: 'zip rar 7z tar gz bz2 xz',
  ai: 'ai',
  psd: 'psd',
};

/** Extension, in lower case and without its dot, to the picture it is shown with. */
export const FILE_ICON_KINDS: ReadonlyMap<string, FileIconKind> = new Map(
  Object.entries(EXTENSIONS).flatMap(([kind, extensions]) =>
    extensions.split(' ').map((extension) => [extension, kind as FileIconKind]),
  ),
);

/** Chooses the picture only; which kind of asset a file is to the vault, the vault decides. */
export const fileIconKind = (extension: string | null | undefined): FileIconKind =>
  FILE_ICON_KINDS.get((extension ?? '').toLowerCase()) ?? 'file';
