/** Draws one picture beside the page: to make a large one smaller would hold up all else in the window. */

interface Size {
  width: number;
  height: number;
}

export interface PictureOrder {
  bytes: Uint8Array<ArrayBuffer>;
  type: string;
  /** As the file has it. */
  size: Size;
  /** Which the picture shall fit into. */
  room: Size;
}

addEventListener('message', async ({ data }: MessageEvent<PictureOrder>) => {
  const picture = await draw(data).catch(() => null);
  postMessage(picture, { transfer: picture ? [picture] : [] });
});

const scaleOf = ({ width, height }: Size, room: Size) =>
  Math.min(1, room.width / width, room.height / height);

async function draw({ bytes, type, size, room }: PictureOrder): Promise<ImageBitmap> {
  const isJpeg = type === 'image/jpeg';
  // A half, a quarter or an eighth of a JPEG is read faster than all of it, and needs little memory.
  const part = 2 ** Math.ceil(Math.log2(scaleOf(size, room)));
  const decoder = new ImageDecoder({
    type,
    // With an end of its own, a photo that was cut off shows as far as it goes.
    data: isJpeg ? new Blob([bytes, new Uint8Array([0xff, 0xd9])]).stream() : bytes,
    desiredWidth: Math.ceil(size.width * part),
    desiredHeight: Math.ceil(size.height * part),
  });
  const { image } = await decoder.decode();
  const { displayWidth: width, displayHeight: height } = image;
  const scale = scaleOf({ width, height }, room);
  const canvas = new OffscreenCanvas(
    Math.max(1, Math.round(width * scale)),
    Math.max(1, Math.round(height * scale)),
  );
  // Kept out of the graphics card's memory, which is lost when its driver starts anew.
  const context = canvas.getContext('2d', { willReadFrequently: true })!;
  context.imageSmoothingQuality = 'high';
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  image.close();
  return canvas.transferToImageBitmap();
}
