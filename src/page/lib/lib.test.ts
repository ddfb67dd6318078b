import { expect, it } from 'vitest';
import { formatBytes } from './format-bytes';
import { formatHandle } from './format-handle';

it.each([
  [0, '0 B'],
  [1023, '1023 B'],
  [1024, '1 KB'],
  [1536, '1.5 KB'],
  [1024 ** 2 - 1, '1024 KB'],
  [1.25 * 1024 ** 3, '1.25 GB'],
  [5 * 1024 ** 4, '5 TB'],
  [5000 * 1024 ** 4, '5000 TB'],
])('writes %d bytes as %s', (bytes, text) => expect(formatBytes(bytes)).toBe(text));

it.each([
  ['1234567890', '123 456 7890'],
  ['123456789', '123456789'],
  ['12345678901', '12345678901'],
  ['12345 6789', '12345 6789'],
])('writes the handle %s as %s', (handle, text) => expect(formatHandle(handle)).toBe(text));
