/*
 * Pins the folder name derived from a card's serial, and the size and letter chosen for a new
 * space.
 */
import { expect, it } from 'vitest';
import { deriveCardScopeId } from '../card-scope';
import { selectFreeDriveLetter, selectWorkspaceAllocMb } from './layout';

it("names a card's folders as every installation does", () => {
  expect(deriveCardScopeId(' CVL000000000001\n')).toBe('95e5b46d239d72664d3fbe9a9f0a0578');
  expect(() => deriveCardScopeId(' ')).toThrow('empty card SN');
});

// The 50 GB rung needs 51,200 MiB, so 51,199 falls to 40.
it.each([
  [10_239, { kind: 'too-small', freeMb: 10_239 }],
  [10_240, { kind: 'ok', allocMb: 10_240, rungGb: 10 }],
  [51_199, { kind: 'ok', allocMb: 40_960, rungGb: 40 }],
  [999_999, { kind: 'ok', allocMb: 51_200, rungGb: 50 }],
  [undefined, { kind: 'probe-failed' }],
])('with %s MiB free: %j', (freeMb, allocation) =>
  expect(selectWorkspaceAllocMb(freeMb)).toEqual(allocation),
);

// With M to Z all taken, the preferred letter comes back anyway; "3:" names no letter, so the
// search starts at M.
it.each([
  ['M:', 'MNO', 'P'],
  ['y:\\', 'Y', 'Z'],
  ['M:', 'MNOPQRSTUVWXYZ', 'M'],
  ['3:', '', 'M'],
])('from %s with "%s" taken: %s', (preferred, taken, letter) =>
  expect(selectFreeDriveLetter(preferred, (other) => taken.includes(other))).toBe(letter),
);
