/*
 * Checks that the three locating functions judge a path by where it resolves, not by how it looks.
 * The picked path is the same in each case, and a stub supplies the real one.
 */
import { expect, it } from 'vitest';
import { detectSource, locateFolder, locateTarget } from './import-source';

// Columns: real path (null means it can't be resolved), drive, then the results of `locateTarget`,
// `locateFolder` and `detectSource`.
it.each([
  ['x:\\a', 'X:', 'in-space', 'in-space', { kind: 'encrypted-space', realPath: 'x:\\a' }],
  ['\\\\?\\X:\\a', 'x:', 'in-space', 'in-space', { kind: 'encrypted-space', realPath: 'X:\\a' }],
  ['C:\\a', 'X:', 'outside', 'outside', { kind: 'local-file', realPath: 'C:\\a' }],
  ['\\\\?\\UNC\\host\\a', 'X:', 'outside', 'outside', { kind: 'local-file', realPath: '\\\\host\\a' }],
  ['\\\\host\\a', null, 'outside', 'space-not-open', { kind: 'local-file', realPath: '\\\\host\\a' }],
  ['X:\\a', 'uncertain', 'uncertain', 'uncertain', { kind: 'uncertain' }],
  [null, 'uncertain', 'unreadable', 'uncertain', { kind: 'unreadable' }],
  [null, 'X:', 'unreadable', 'unreadable', { kind: 'unreadable' }],
] as const)('a path on the drive that leads to %s, with the drive %s', async (real, space, ...expected) => {
  const resolve = async () => real ?? Promise.reject(new Error('gone'));
  const checks = [locateTarget, locateFolder, detectSource].map((check) =>
    check('X:\\link\\a', space, resolve),
  );
  expect(await Promise.all(checks)).toEqual(expected);
});
