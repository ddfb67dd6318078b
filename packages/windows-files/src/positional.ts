import type { FileHandle } from 'node:fs/promises';

/** Gives so many bytes of the file, in the beginning of `room`; fewer only where the file ends. */
export async function readExactly(
  file: FileHandle,
  offset: number,
  length: number,
  room: Uint8Array = new Uint8Array(length),
): Promise<Uint8Array> {
  let done = 0;
  while (done < length) {
    const { bytesRead } = await file.read(room, done, length - done, offset + done);
    if (bytesRead === 0) break;
    done += bytesRead;
  }
  return done === room.length ? room : room.subarray(0, done);
}

/** Writes all bytes at a position: a single write may stop short. */
export async function writeFully(file: FileHandle, bytes: Uint8Array, position: number): Promise<void> {
  let done = 0;
  while (done < bytes.length) {
    const { bytesWritten } = await file.write(bytes, done, bytes.length - done, position + done);
    if (bytesWritten === 0) throw new Error('short write');
    done += bytesWritten;
  }
}
