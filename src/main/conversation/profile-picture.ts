import { PROFILE_AVATAR_MAX_BYTES } from '#shared/profile';

const MAX_SIDE = 1024;

/** The chunks of a still WebP as a canvas gives it, with or without a colour profile and transparency. */
const STILL = /^(VP8X(ICCP)?(ALPH)?)?VP8[ L]$/;

/**
 * Whether the profile editor could have made this picture. Others' pictures are drawn unasked, and forty bytes can
 * unfold into a gigabyte, or move without end.
 */
export function isProfilePicture(file: Buffer): boolean {
  if (file.length > PROFILE_AVATAR_MAX_BYTES || !/^RIFF.{4}WEBP$/s.test(file.toString('latin1', 0, 12)))
    return false;
  let [at, kinds] = [12, ''];
  const sizes: number[][] = [];
  while (at + 18 <= file.length) {
    const kind = file.toString('latin1', at, at + 4);
    const length = file.readUInt32LE(at + 4);
    sizes.push(...sizesIn(kind, file.subarray(at + 8)));
    kinds += kind;
    at += 8 + length + (length % 2);
  }
  const isWhole = at === file.length && STILL.test(kinds);
  // The page's decoder would have to choose between a canvas and a picture of another size.
  const hasOneSize = new Set(sizes.map(String)).size === 1;
  return isWhole && hasOneSize && sizes.flat().every((side) => side <= MAX_SIDE);
}

/** Width and height, where a chunk states them: the canvas does, and the picture on it. */
function sizesIn(kind: string, content: Buffer): number[][] {
  if (kind === 'VP8X') return [[content.readUIntLE(4, 3) + 1, content.readUIntLE(7, 3) + 1]];
  if (kind === 'VP8 ') return [[content.readUInt16LE(6) & 0x3fff, content.readUInt16LE(8) & 0x3fff]];
  if (kind !== 'VP8L') return [];
  const bits = content.readUInt32LE(1);
  return [[(bits & 0x3fff) + 1, ((bits >>> 14) & 0x3fff) + 1]];
}
