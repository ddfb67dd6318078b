/** An honest photo has up to some 80 million. Far more keep the whole window still for a minute. */
const MAX_PIXELS = 100_000_000;
/** A 4K screen has 8 million, and a moving picture is drawn anew many times a second. */
const MAX_MOVING_PIXELS = 10_000_000;
/** By a file's first byte: its name may say something else. */
const MOVING_FORMATS = new Map([
  [0x47, 'image/gif'],
  [0x89, 'image/png'],
  [0x52, 'image/webp'],
  [0, 'image/avif'],
]);
const EXIF = new TextEncoder().encode('Exif');

/**
 * Whether the window would stand still over this picture: a few bytes can unfold into gigabytes. The browser itself
 * reads the size, without drawing, since a file can tell any other reader another one. What is no picture isn't too
 * large.
 */
export async function isTooLargeToDraw(bytes: Uint8Array<ArrayBuffer>): Promise<boolean> {
  const pixels = await pixelsOf(bytes);
  return pixels > MAX_PIXELS || (pixels > MAX_MOVING_PIXELS && (await isMoving(bytes)));
}

async function pixelsOf(bytes: Uint8Array<ArrayBuffer>): Promise<number> {
  const url = URL.createObjectURL(new Blob([withoutExif(bytes)]));
  const image = new Image();
  await new Promise((done) => {
    image.onload = image.onerror = done;
    image.src = url;
  });
  URL.revokeObjectURL(url);
  return image.naturalWidth * image.naturalHeight;
}

/** In its Exif data a photo can claim a density, by which the browser divides the size that it tells. */
function withoutExif(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  const copy = new Uint8Array(bytes);
  for (let at = copy.indexOf(EXIF[0]!); at >= 0; at = copy.indexOf(EXIF[0]!, at + 1)) {
    if (EXIF.every((letter, next) => copy[at + next] === letter)) copy[at] = 0;
  }
  return copy;
}

async function isMoving(data: Uint8Array<ArrayBuffer>): Promise<boolean> {
  const type = MOVING_FORMATS.get(data[0]!);
  if (!type) return false;
  const decoder = new ImageDecoder({ type, data });
  try {
    await decoder.tracks.ready;
    return (decoder.tracks.selectedTrack?.frameCount ?? 0) > 1;
  } catch {
    return false;
  } finally {
    decoder.close();
  }
}
