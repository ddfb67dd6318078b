/*
 * Pins the rules for names, extensions, formats and risky launches with tables of edge cases. The
 * functions take plain values and keep no state, so the rows can stand in any order.
 */
import { expect, it } from 'vitest';
import { fileKindOf } from './asset-kind';
import { sameFormat } from './vault-format';
import { isHighRisk } from './vault-launch';
import { checkItemName, checkName, extensionProblem, nameKey, splitFileName } from './vault-names';

// The emoji is one code point but two UTF-16 units, so 64 of them pass although their length is
// 128. Rows with two faults fix the order of the checks: 'a:b.' reports the colon before the dot,
// 'CON.' the dot before the reserved name.
it.each([
  ['  Report  ', 'Report', 'Report'],
  ['   ', 'empty', 'empty'],
  [` ${'😀'.repeat(64)} `, '😀'.repeat(64), '😀'.repeat(64)],
  ['😀'.repeat(65), 'too-long', 'too-long'],
  ['a\tb:', 'control-chars', 'control-chars'],
  ['a\u200bb', 'a\u200bb', 'a\u200bb'],
  ['a:b.', 'a:b.', 'invalid-chars'],
  ['CON.', 'CON.', 'trailing-dot'],
  ['Com0', 'Com0', 'reserved-name'],
  ['lpt9 .tar.gz', 'lpt9 .tar.gz', 'reserved-name'],
  ['COM10', 'COM10', 'COM10'],
  ['CONSOLE', 'CONSOLE', 'CONSOLE'],
])('%j as a label is %j, as a file %j', (raw, label, item) => {
  const outcomes = [checkName(raw), checkItemName(raw)].map((check) =>
    check.ok ? check.name : check.problem,
  );
  expect(outcomes).toEqual([label, item]);
});

it.each([
  ['report.PDF', 'report', 'pdf', null],
  ['archive.tar.gz', 'archive.tar', 'gz', null],
  ['.gitignore', '.gitignore', '', null],
  ['notes.', 'notes.', '', null],
  ['a.\\Windows\\run', 'a', '\\windows\\run', 'invalid-chars'],
  ['a.txt:stream', 'a', 'txt:stream', 'invalid-chars'],
  ['a.t\nxt', 'a', 't\nxt', 'control-chars'],
])('%j splits into %j and %j, with the problem %s', (fileName, base, ext, problem) => {
  expect(splitFileName(fileName)).toEqual({ base, ext });
  // Only the extension is judged here, not the base.
  expect(extensionProblem(ext)).toBe(problem);
});

it('takes names for the same whatever their width and case', () => {
  // NFKC turns full-width letters into ASCII ones, but lower-casing leaves ß alone.
  expect(nameKey(' ＡＢＣ ')).toBe(nameKey('abc'));
  expect(nameKey('Straße')).not.toBe(nameKey('Strasse'));
});

it('knows kinds and formats in any letter case, and nothing that every object has', () => {
  // 'constructor' is inherited by plain objects, so a careless lookup would find it.
  expect(['JPG', 'key', 'docm', '', 'constructor'].map(fileKindOf)).toEqual([
    'image',
    'presentation',
    'other',
    'other',
    'other',
  ]);
  expect([sameFormat('JPEG', 'jpg'), sameFormat('', ''), sameFormat('doc', 'docx')]).toEqual([
    true,
    true,
    false,
  ]);
});

// 'run.bat. .' splits into 'run', 'bat' and two blank parts, so 'bat' counts as the last. A lone
// 'exe' is the first part and therefore no extension.
it.each([
  ['setup', 'EXE', true],
  ['run.bat', '', true],
  ['.cmd', '', true],
  ['run', 'bat ', true],
  ['run.bat', ' ', true],
  ['run.bat. .', '', true],
  ['run.bat', 'txt', false],
  ['exe', '', false],
])('opening %j with the extension %j could run it: %s', (name, extension, isRisk) =>
  expect(isHighRisk({ name, extension })).toBe(isRisk),
);
