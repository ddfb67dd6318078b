import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Small, so that small files have several parts too. */
export const PART_SIZE = 2 ** 20;

/** The parts of every upload, a file each. One is there whole or not at all, and stays where it is after the commit. */
export class PartFiles {
  constructor(private readonly folder: string) {}

  /** Native path. */
  pathOf(uploadId: string, n: number): string {
    return join(this.folder, uploadId, String(n));
  }

  /** In ascending order. */
  received(uploadId: string): number[] {
    const folder = join(this.folder, uploadId);
    const numbers = existsSync(folder) ? readdirSync(folder).map(Number).filter(Number.isInteger) : [];
    return numbers.sort((a, b) => a - b);
  }

  /** A part that is there already stays as it is. */
  keep(uploadId: string, n: number, bytes: Uint8Array): void {
    const path = this.pathOf(uploadId, n);
    if (existsSync(path)) return;
    mkdirSync(join(this.folder, uploadId), { recursive: true, mode: 0o700 });
    writeFileSync(`${path}.tmp`, bytes);
    renameSync(`${path}.tmp`, path);
  }

  read(uploadId: string, offset: number, length: number): Uint8Array {
    const [first, last] = [Math.floor(offset / PART_SIZE), Math.ceil((offset + length) / PART_SIZE)];
    const parts = Array.from({ length: last - first }, (_, at) =>
      readFileSync(this.pathOf(uploadId, first + at + 1)),
    );
    const start = offset - first * PART_SIZE;
    return Buffer.concat(parts).subarray(start, start + length);
  }

  remove(uploadId: string): void {
    rmSync(join(this.folder, uploadId), { recursive: true, force: true });
  }
}
