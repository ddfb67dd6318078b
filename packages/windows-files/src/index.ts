/** Joins, splits and names of Windows paths, on every system. */
export { win32 as windowsPath } from 'node:path';
export { type VolumeStats, type WindowsFiles, windowsFiles } from './files';
export { flushFolderSync, flushSync, isLost, unlessLost } from './flush';
export {
  driveEntry,
  driveExists,
  driveRoots,
  hasLetterTable,
  mapDrive,
  mappedEntry,
  toNative,
  toWindows,
  unmapDrive,
} from './mapping';
export { bareFileName, shortFileName } from './names';
export { longestScanMs, onceFree, onceFreeSync } from './once-free';
export { readExactly, writeFully } from './positional';
export { type SmallFiles, smallFiles } from './small-files';
export { type WindowsTool, windowsTool } from './tools';
