/*
 * Checks that a tool's path starts from SystemRoot only where that begins with a drive letter and
 * a backslash, and otherwise from C:\Windows.
 */
import { expect, it } from 'vitest';
import { windowsTool } from './tools';

it.each([
  ['D:\\Win', 'D:\\Win\\System32\\reg.exe'],
  [undefined, 'C:\\Windows\\System32\\reg.exe'],
  ['.', 'C:\\Windows\\System32\\reg.exe'],
  ['\\\\server\\share', 'C:\\Windows\\System32\\reg.exe'],
])('never leaves the search for a tool to Windows: system folder %s', (SystemRoot, path) =>
  expect(windowsTool('reg.exe', { platform: 'win32', env: { SystemRoot } })).toBe(path),
);
