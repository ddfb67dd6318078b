/*
 * Checks a chosen picture and turns it into a square WebP small enough to be a profile avatar.
 * `checkAvatarFile` is the cheap test on type and size; `normalizeAvatarImage` doesn't call it, so
 * a caller wanting both has to run it first.
 */
import type { TextKey } from '@corvel/i18n';
import { PROFILE_AVATAR_MAX_BYTES, PROFILE_AVATAR_SOURCE_MAX_BYTES } from '#shared/profile';
import { drawPicture } from '../files/draw-picture';

export const AVATAR_SOURCE_TYPES: readonly string[] = ['image/png', 'image/jpeg', 'image/webp'];
/**
 * Tried in this order, best first, until the result fits.
 */
const AVATAR_WEBP_QUALITIES = [0.9, 0.8, 0.7, 0.55];
const AVATAR_SIDE = 256;
/**
 * Each byte becomes an argument of `String.fromCharCode`, and engines limit how many a call may
 * have. So 40,000 bytes go in as 32,768 and 7,232.
 */
const BASE64_PIECE_BYTES = 32_768;

export type AvatarProblem = 'type' | 'size' | 'unreadable';

export const AVATAR_ERROR_KEYS: Readonly<Record<AvatarProblem, TextKey>> = {
  type: 'conv.profile.avatar.type',
  size: 'conv.profile.avatar.size',
  unreadable: 'conv.profile.avatar.unreadable',
};

/** What can be said against a file without decoding it. */
export function checkAvatarFile({ type, size }: Pick<Blob, 'type' | 'size'>): AvatarProblem | null {
  if (!AVATAR_SOURCE_TYPES.includes(type)) return 'type';
  return size > PROFILE_AVATAR_SOURCE_MAX_BYTES ? 'size' : null;
}

function bytesToBase64(bytes: Uint8Array): string {
  let binary = '';
  for (let at = 0; at < bytes.length; at += BASE64_PIECE_BYTES) {
    binary += String.fromCharCode(...bytes.subarray(at, at + BASE64_PIECE_BYTES));
  }
  return btoa(binary);
}

/** The picture's middle square as a small WebP, in base64. Drawn anew, it carries none of the file's metadata. */
export async function normalizeAvatarImage(source: Blob): Promise<string> {
  const drawn = await drawPicture(new Uint8Array(await source.arrayBuffer()));
  if (drawn === 'too-complex') throw new Error(drawn);
  // Of one that moves, the first picture.
  const picture = drawn === 'file' ? await createImageBitmap(source) : drawn;
  // The bitmap is released even when encoding throws or gives nothing.
  try {
    const data = await encodeSquare(picture);
    if (!data) throw new Error('unreadable');
    return data;
  } finally {
    picture.close();
  }
}

async function encodeSquare(picture: ImageBitmap): Promise<string | null> {
  const { width, height } = picture;
  const side = Math.min(width, height);
  const canvas = new OffscreenCanvas(AVATAR_SIDE, AVATAR_SIDE);
  const context = canvas.getContext('2d');
  if (side === 0 || context === null) return null;
  context.imageSmoothingQuality = 'high';
  // Centres the square: a 400 × 300 picture has a side of 300, so `left` is 50 and `top` 0.
  const [left, top] = [(width - side) / 2, (height - side) / 2];
  context.drawImage(picture, left, top, side, side, 0, 0, AVATAR_SIDE, AVATAR_SIDE);
  for (const quality of AVATAR_WEBP_QUALITIES) {
    const encoded = await canvas.convertToBlob({ type: 'image/webp', quality }).catch(() => null);
    // Browsers that can't write WebP hand back a PNG instead, so the type has to be checked. A
    // lower quality wouldn't help there, nor after a rejection, so the loop ends.
    if (encoded?.type !== 'image/webp') return null;
    if (encoded.size <= PROFILE_AVATAR_MAX_BYTES)
      return bytesToBase64(new Uint8Array(await encoded.arrayBuffer()));
  }
  return null;
}
