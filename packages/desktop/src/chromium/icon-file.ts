/**
 * The bitmaps of an icon file as X11 takes them: for each its width, its height, then its pixels from the top as
 * ARGB. Pictures that are compressed, or have no transparency of their own, are left out.
 */
export function iconPixels(file: Buffer): number[] {
  const values: number[] = [];
  for (let index = 0; index < file.readUInt16LE(4); index++) {
    const bitmap = file.subarray(file.readUInt32LE(6 + index * 16 + 12));
    const headerBytes = bitmap.readUInt32LE(0);
    if (headerBytes !== 40 || bitmap.readUInt16LE(14) !== 32) continue;
    const size = bitmap.readInt32LE(4);
    values.push(size, size);
    for (let row = size - 1; row >= 0; row--) {
      for (let column = 0; column < size; column++) {
        values.push(bitmap.readUInt32LE(headerBytes + (row * size + column) * 4));
      }
    }
  }
  return values;
}
