import { mkdirSync } from 'node:fs';
import { driveEntry, mapDrive, unmapDrive } from '@corvel/windows-files';

/** The drive letters of one client's computer. Letters are bare: "M". */
export interface Drives {
  /** The native folder behind the letter; null while no drive stands there. Each opening of the space has another. */
  folder(letter: string): string | null;
  /** Makes the folder, and a drive of it. */
  map(letter: string, folder: string, totalBytes?: number): void;
  unmap(letter: string): void;
}

/** Of the computer whose table of drives lies in that folder. */
export function drivesIn(table: string): Drives {
  function there<Result>(work: () => Result): Result {
    const own = process.env.CVL_DRIVES;
    process.env.CVL_DRIVES = table;
    try {
      return work();
    } finally {
      if (own === undefined) delete process.env.CVL_DRIVES;
      else process.env.CVL_DRIVES = own;
    }
  }
  return {
    folder: (letter) => there(() => driveEntry(letter)?.folder ?? null),
    map: (letter, folder, totalBytes) => {
      mkdirSync(folder, { recursive: true });
      there(() => mapDrive(letter, folder, totalBytes));
    },
    unmap: (letter) => there(() => unmapDrive(letter)),
  };
}
