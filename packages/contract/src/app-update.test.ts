/*
 * Checks the order of versions and the joining of download addresses.
 */
import { expect, it } from 'vitest';
import { compareSemver, isNewerVersion, joinUrl } from './app-update';

// Lower-case letters stand above capitals, so "rc" is newer than "RC". Text with a path separator
// is no version.
it.each([
  ['1.10.0', '1.9.9', 1],
  ['2.0.0', '1.99.99', 1],
  ['1.0.1', '1.0.2', -1],
  [' 1.0.0+build.7 ', '1.0.0', 0],
  ['1.0.0', '1.0.0-rc.1', 1],
  ['1.0.0-rc.1', '1.0.0', -1],
  ['1.0.1-alpha', '1.0.0', 1],
  ['1.0.0-rc.10', '1.0.0-rc.9', -1],
  ['1.0.0-rc', '1.0.0-RC', 1],
  ['v2.0.0', '1.0.0', null],
  ['2.0', '1.0.0', null],
  ['2.0.0-..\\..\\x', '1.0.0', null],
  ['2.0.0+a/b', '1.0.0', null],
  ['2.0.0', '', null],
])('version "%s" against "%s": %s', (candidate, current, order) => {
  // The two functions take their arguments in opposite order. An order of null must count as not
  // newer.
  expect([compareSemver(candidate, current), isNewerVersion(current, candidate)]).toEqual([
    order,
    order === 1,
  ]);
});

it.each([
  ['https://a.test//', '//files/x', 'https://a.test/files/x'],
  ['https://a.test/api', 'x', 'https://a.test/api/x'],
  ['https://a.test', 'HTTP://b.test/x', 'HTTP://b.test/x'],
  ['https://a.test', 'file:///x', 'https://a.test/file:///x'],
])('%s and %s give %s', (base, path, url) => expect(joinUrl(base, path)).toBe(url));
