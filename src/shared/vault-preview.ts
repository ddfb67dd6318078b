import { MIB } from './storage-sizes';

export const PREVIEW_KINDS = ['image', 'pdf', 'text'] as const;
export type PreviewKind = (typeof PREVIEW_KINDS)[number];

export interface PreviewFormat {
  kind: PreviewKind;
  mime: string;
}

const JPEG: PreviewFormat = { kind: 'image', mime: 'image/jpeg' };
const TEXT: PreviewFormat = { kind: 'text', mime: 'text/plain' };

/** By extension in lower case; any other has no preview. */
export const PREVIEW_FORMATS: ReadonlyMap<string, PreviewFormat> = new Map([
  ['jpg', JPEG],
  ['jpeg', JPEG],
  ['png', { kind: 'image', mime: 'image/png' }],
  ['gif', { kind: 'image', mime: 'image/gif' }],
  ['webp', { kind: 'image', mime: 'image/webp' }],
  ['bmp', { kind: 'image', mime: 'image/bmp' }],
  ['avif', { kind: 'image', mime: 'image/avif' }],
  ['pdf', { kind: 'pdf', mime: 'application/pdf' }],
  ['txt', TEXT],
  ['md', TEXT],
  ['markdown', TEXT],
  ['csv', TEXT],
  ['log', TEXT],
  ['json', TEXT],
  ['xml', TEXT],
  ['yaml', TEXT],
  ['yml', TEXT],
]);

/** The largest asset of each kind that the vault shows. */
export const PREVIEW_MAX_BYTES: Readonly<Record<PreviewKind, number>> = {
  image: 30 * MIB,
  pdf: 50 * MIB,
  text: 2 * MIB,
};

/** "unreadable" also stands for a preview whose job was stopped. */
export type PreviewFailure = 'not-ready' | 'not-found' | 'unsupported' | 'too-large' | 'unreadable';

/** A whole content, decrypted into memory. */
export type PreviewResult =
  | { ok: true; kind: PreviewKind; mime: string; bytes: Uint8Array }
  | { ok: false; reason: PreviewFailure };
