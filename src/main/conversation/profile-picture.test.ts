import { expect, it } from 'vitest';
import { PROFILE_AVATAR_MAX_BYTES } from '#shared/profile';
import { isProfilePicture } from './profile-picture';

function chunk(kind: string, content: Uint8Array): Buffer {
  const head = Buffer.alloc(8);
  head.write(kind, 'latin1');
  head.writeUInt32LE(content.length, 4);
  return Buffer.concat([head, content, Buffer.alloc(content.length % 2)]);
}

function webp(...chunks: Buffer[]): Buffer {
  return Buffer.concat([Buffer.from('RIFF\0\0\0\0WEBP', 'latin1'), ...chunks]);
}

function lossy(width: number, height = width, bytes = 40): Buffer {
  const content = Buffer.alloc(bytes);
  content.writeUInt16LE(width, 6);
  content.writeUInt16LE(height, 8);
  return chunk('VP8 ', content);
}

function lossless(width: number, height = width): Buffer {
  const content = Buffer.alloc(15, 0x2f);
  content.writeUInt32LE(width - 1 + (height - 1) * 2 ** 14, 1);
  return chunk('VP8L', content);
}

function canvas(width: number, height = width, flags = 0): Buffer {
  const content = Buffer.alloc(10, flags);
  content.writeUIntLE(width - 1, 4, 3);
  content.writeUIntLE(height - 1, 7, 3);
  return chunk('VP8X', content);
}

const COLOURS = chunk('ICCP', Buffer.alloc(456));
const ALPHA = chunk('ALPH', Buffer.alloc(3));
const MOTION = chunk('ANIM', Buffer.alloc(6));
const FRAME = chunk('ANMF', Buffer.concat([Buffer.alloc(16), lossy(256)]));
const FITTING = PROFILE_AVATAR_MAX_BYTES - 20;

it.each([
  ['a lossy one', true, [lossy(256)]],
  ['a lossless one', true, [lossless(1024, 1)]],
  ['what a canvas gives', true, [canvas(256), COLOURS, lossy(256)]],
  ['what a transparent canvas gives', true, [canvas(256), COLOURS, ALPHA, lossy(256)]],
  ['as many bytes as there may be', true, [lossy(256, 256, FITTING)]],
  ['more bytes', false, [lossy(256, 256, FITTING + 2)]],
  ['a wide lossy one', false, [lossy(1025, 1)]],
  ['a high lossless one', false, [lossless(1, 16_384)]],
  ['a large canvas', false, [canvas(16_384), lossy(16_384)]],
  ['a large picture on a small canvas', false, [canvas(256), lossless(16_384)]],
  ['a canvas of another shape', false, [canvas(256, 128), lossy(256)]],
  ['a second picture behind the first', false, [lossy(256), lossless(16_384)]],
  ['a moving one', false, [canvas(256, 256, 2), MOTION, FRAME, FRAME]],
  ['one cut short', false, [canvas(256), lossy(256).subarray(0, 30)]],
  ['no picture', false, [canvas(256), COLOURS]],
  ['nothing', false, []],
])('%s: %s', (_what, may, chunks) => expect(isProfilePicture(webp(...chunks))).toBe(may));
