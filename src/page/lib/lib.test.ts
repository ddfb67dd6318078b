/*
 * Checks the size and handle formatters against tables of inputs and exact texts, mostly at the
 * edges where a unit, a rounding or a grouping changes.
 */
import { expect, it } from 'vitest';
import { formatBytes, formatDecimalBytes, formatGiB, formatTaskBytes } from './format-bytes';
import { formatHandle } from './format-handle';

// One byte below 1 MB is still under 1024 KB, so the unit stays, and rounding to two decimals then
// gives 1024 KB. Above TB there is no further unit.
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

// For 999,999 the cloud size cuts 999.999 down to 999, while progress rounds it to 1000. The pair
// around 5,368,709 lies on both sides of 0.005 GiB.
it.each([
  [0, '0 B', '0 B', '0 B', '0.00 GiB'],
  [999, '999 B', '999 B', '999 B', '<0.01 GiB'],
  [1536, '1.5 KB', '1.54 KB', '2 KB', '<0.01 GiB'],
  [9999, '9.76 KB', '10 KB', '10 KB', '<0.01 GiB'],
  [12_345, '12.06 KB', '12.3 KB', '12 KB', '<0.01 GiB'],
  [999_999, '976.56 KB', '999 KB', '1000 KB', '<0.01 GiB'],
  [5_368_709, '5.12 MB', '5.37 MB', '5.4 MB', '<0.01 GiB'],
  [5_368_710, '5.12 MB', '5.37 MB', '5.4 MB', '0.01 GiB'],
  [2e12, '1.82 TB', '2000 GB', '2000.00 GB', '1862.65 GiB'],
])('writes %d bytes as a file %s, in the cloud %s, as progress %s, as room %s', (bytes, ...texts) =>
  expect(
    [formatBytes, formatDecimalBytes, formatTaskBytes, formatGiB].map((format) => format(bytes)),
  ).toEqual(texts),
);
