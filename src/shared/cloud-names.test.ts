/*
 * Pins down which cloud names are refused, for which reason, and where a name is split.
 */
import { expect, it } from 'vitest';
import { cloudNameProblem, splitCloudName } from './cloud-names';

// With ".xhtml" the 64-character base passes, but a folder's ".a" counts, making 66. NFC joins
// each "e" and its accent, so 128 code points become 64. The last name has 256, one over the whole
// name's limit.
it.each([
  ['report.', 'file', 'name-trailing-dot'],
  ['.profile', 'file', null],
  ['CON.txt', 'file', 'name-reserved'],
  [' .txt ', 'file', null],
  ['  ', 'folder', 'name-empty'],
  ['a.t?t', 'file', 'name-invalid'],
  ['a\tb', 'folder', 'name-control'],
  [`${'名'.repeat(64)}.xhtml`, 'file', null],
  [`${'名'.repeat(64)}.x/ml`, 'file', 'name-invalid'],
  [`${'名'.repeat(64)}.a`, 'folder', 'name-too-long'],
  ['e\u0301'.repeat(64), 'folder', null],
  [`a.${'b'.repeat(254)}`, 'file', 'name-invalid'],
] as const)('"%s" as a %s: %s', (name, kind, problem) => expect(cloudNameProblem(name, kind)).toBe(problem));

it.each([
  ['Report.PDF', 'Report', 'pdf', '.PDF'],
  ['a.tar.gz', 'a.tar', 'gz', '.gz'],
  ['.env', '.env', '', ''],
  ['notes', 'notes', '', ''],
])('splits %s', (name, base, ext, suffix) => expect(splitCloudName(name)).toEqual({ base, ext, suffix }));
