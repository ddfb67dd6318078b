/** Pictures of a few bytes that unfold into as many pixels as one likes. */

const u16 = (value: number) => [value & 255, value >> 8];
const u16be = (value: number) => [value >> 8, value & 255];
const u32be = (value: number) => [...u16be(value >>> 16), ...u16be(value & 0xffff)];
const ascii = (text: string) => [...Buffer.from(text, 'latin1')];
/** Of a JPEG. */
const segment = (kind: number, content: number[]) => [0xff, kind, ...u16be(content.length + 2), ...content];

/** In one colour. */
export function webpOf(width: number, height: number): Buffer {
  const file = Buffer.from('524946461a000000574542505650384c0d0000002f3fc00f002840010ad0ff020000', 'hex');
  file.writeUInt32LE(width - 1 + (height - 1) * 2 ** 14, 21);
  return file;
}

/** Its head claims a single pixel. */
export function gifOf(side: number, frames: number): Buffer {
  const frame = [0x2c, ...u16(0), ...u16(0), ...u16(side), ...u16(side), 0, 2, 1, 4, 0];
  return Buffer.from([
    ...[...ascii('GIF89a'), ...u16(1), ...u16(1), 0, 0, 0],
    ...Array(frames).fill(frame).flat(),
    0x3b,
  ]);
}

/** Its Exif data claims a hundredth of its width and height. Each comment is 64 KiB long, and stands before the size. */
export function jpegOf(side: number, comments = 0): Buffer {
  const entry = (tag: number, type: number, value: number[]) => [
    ...u16be(tag),
    ...u16be(type),
    ...u32be(1),
    ...value,
  ];
  const claimed = u32be(Math.floor(side / 100));
  const exif = [
    ...[...ascii('Exif\0\0MM\0*'), ...u32be(8), ...u16be(4)],
    ...[...entry(0x11a, 5, u32be(62)), ...entry(0x11b, 5, u32be(62)), ...entry(0x128, 3, [0, 2, 0, 0])],
    ...[...entry(0x8769, 4, u32be(70)), ...u32be(0), ...u32be(7200), ...u32be(1)],
    ...[...u16be(2), ...entry(0xa002, 4, claimed), ...entry(0xa003, 4, claimed), ...u32be(0)],
  ];
  return Buffer.from([
    ...[0xff, 0xd8, ...segment(0xe1, exif)],
    ...Array(comments)
      .fill(segment(0xfe, Array(65_533).fill(0x20)))
      .flat(),
    ...segment(0xc0, [8, ...u16be(side), ...u16be(side), 1, 1, 0x11, 0]),
    ...[...segment(0xda, [1, 1, 0, 0, 63, 0]), 0, 0],
  ]);
}

/** In grey. It goes over its pixels so many times, for which it needs a few bytes each. */
export function scannedJpegOf(side: number, scans: number): Buffer {
  const blocks = Math.ceil(side / 8) ** 2;
  const codes = (table: number, ofLength: number[], value: number) =>
    segment(0xc4, [table, ...ofLength, ...Array(16 - ofLength.length).fill(0), value]);
  const head = [
    ...[0xff, 0xd8, ...segment(0xdb, [0, ...Array(64).fill(1)])],
    ...segment(0xc2, [8, ...u16be(side), ...u16be(side), 1, 1, 0x11, 0]),
    ...[...codes(0, [1], 0), ...codes(0x10, [0, 1], 0xe0)],
  ];
  const first = [Buffer.from(segment(0xda, [1, 1, 0, 0, 0, 0])), Buffer.alloc(Math.ceil(blocks / 8))];
  // Two bytes say of 16,384 blocks that nothing is new in them.
  const empty = Array(Math.ceil(blocks / 2 ** 14) * 2).fill(0);
  const next = Buffer.from([...segment(0xda, [1, 1, 0, 1, 63, 0]), ...empty]);
  return Buffer.concat([
    Buffer.from(head),
    ...first,
    ...Array(scans - 1).fill(next),
    Buffer.from([0xff, 0xd9]),
  ]);
}
