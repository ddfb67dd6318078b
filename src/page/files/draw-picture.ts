import type { PictureOrder } from './picture-worker';

/** By a file's first byte: its name may say something else. */
const FORMATS = new Map([
  [0xff, 'image/jpeg'],
  [0x47, 'image/gif'],
  [0x89, 'image/png'],
  [0x52, 'image/webp'],
  [0x42, 'image/bmp'],
  [0, 'image/avif'],
]);
/** An honest photo has up to 200 million. It is read at about the size that it is shown at. */
const MAX_JPEG_PIXELS = 250_000_000;
/** These unfold whole, to four bytes each. */
const MAX_PIXELS = 100_000_000;
/** A 4K screen has 8 million, and a moving picture is drawn anew many times a second. */
const MAX_MOVING_PIXELS = 10_000_000;
/** A JPEG may go over its pixels as often as it likes; honest ones do so a dozen times. Nothing stops the reading. */
const MAX_SCANNED_PIXELS = 5_000_000_000;
/** Of a damaged one, for which the window waits: a phone's photo, in any kind of JPEG. */
const MAX_DAMAGED_SCANNED_PIXELS = 150_000_000;
/** The largest honest photo takes a slow computer half of it. */
const PATIENCE_MS = 20_000;
/** The preview's room, on a screen with two and a half pixels for one. */
const ROOM = { width: 2560, height: 1440 };
/** In which nearly every picture tells its size: to read all of a photo takes as long as to draw it. */
const HEAD_BYTES = 2 ** 18;
const EXIF = new TextEncoder().encode('Exif');

/**
 * A picture ready to be shown, no larger than a screen needs it: the page never waits for it, however a few bytes
 * unfold. "file": the browser's own element shows it, because it moves, or can't be read to its end. Rejects once the
 * signal is given.
 */
export async function drawPicture(
  bytes: Uint8Array<ArrayBuffer>,
  signal?: AbortSignal,
): Promise<ImageBitmap | 'file' | 'too-complex'> {
  const type = FORMATS.get(bytes[0]!);
  const size = (await sizeOf(bytes.subarray(0, HEAD_BYTES))) ?? (await sizeOf(bytes));
  if (!size) return 'file';
  const pixels = size.width * size.height;
  const isJpeg = type === 'image/jpeg';
  if (pixels > (isJpeg ? MAX_JPEG_PIXELS : MAX_PIXELS)) return 'too-complex';
  const scanned = isJpeg ? pixels * scansIn(bytes) : 0;
  if (scanned > MAX_SCANNED_PIXELS) return 'too-complex';
  const holdsUp = isJpeg ? scanned > MAX_DAMAGED_SCANNED_PIXELS : pixels > MAX_MOVING_PIXELS;
  const fromFile = holdsUp ? 'too-complex' : 'file';
  if (!type || (!isJpeg && (await isMoving(type, bytes)))) return fromFile;
  signal?.throwIfAborted();
  return (await drawAside({ bytes, type, size, room: ROOM }, signal)) ?? fromFile;
}

type Drawn = ImageBitmap | 'too-complex';

/** Null for what can't be read. */
async function drawAside(order: PictureOrder, signal?: AbortSignal): Promise<Drawn | null> {
  const worker = new Worker(new URL('./picture-worker.ts', import.meta.url), { type: 'module' });
  let patience: ReturnType<typeof setTimeout> | undefined;
  try {
    return await new Promise<Drawn | null>((settle, fail) => {
      worker.onmessage = ({ data }) => settle(data);
      worker.onerror = () => settle(null);
      patience = setTimeout(() => settle('too-complex'), PATIENCE_MS);
      signal?.addEventListener('abort', () => fail(signal.reason));
      worker.postMessage(order);
    });
  } finally {
    clearTimeout(patience);
    worker.terminate();
  }
}

/**
 * As the browser itself reads it, without drawing, since a file can tell any other reader another one. Null for what is
 * no picture.
 */
async function sizeOf(bytes: Uint8Array<ArrayBuffer>): Promise<{ width: number; height: number } | null> {
  const url = URL.createObjectURL(new Blob([withoutExif(bytes)]));
  const image = new Image();
  await new Promise((done) => {
    image.onload = image.onerror = done;
    image.src = url;
  });
  URL.revokeObjectURL(url);
  const { naturalWidth: width, naturalHeight: height } = image;
  return width * height > 0 ? { width, height } : null;
}

/** In its Exif data a photo can claim a density, by which the browser divides the size that it tells. */
function withoutExif(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  const copy = new Uint8Array(bytes);
  for (let at = copy.indexOf(EXIF[0]!); at >= 0; at = copy.indexOf(EXIF[0]!, at + 1)) {
    if (EXIF.every((letter, next) => copy[at + next] === letter)) copy[at] = 0;
  }
  return copy;
}

/** How often a JPEG goes over its pixels, by the marks between its parts. */
function scansIn(bytes: Uint8Array): number {
  let scans = 0;
  for (let at = bytes.indexOf(0xff); at >= 0; at = bytes.indexOf(0xff, at)) {
    const mark = bytes[at + 1] ?? 0xd9;
    if (mark === 0xd9) break;
    if (mark === 0xda) scans++;
    // Among the pixels' own bytes, and before the first part, marks have no length.
    const isBare = mark <= 1 || (mark >= 0xd0 && mark <= 0xd8);
    const length = isBare ? 0 : (bytes[at + 2] ?? 0) * 256 + (bytes[at + 3] ?? 0);
    at += mark === 0xff ? 1 : 2 + length;
  }
  return scans;
}

async function isMoving(type: string, data: Uint8Array<ArrayBuffer>): Promise<boolean> {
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
