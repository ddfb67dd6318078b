/*
 * Checks that records without a usable kind come out as unknown and not recoverable, and which
 * text is shown for their kind.
 */
import { expect, it } from 'vitest';
import { projectContinuation } from './suspend';

// In the last row `toString` is a number, so String() throws and the fallback supplies the text.
it.each([
  [null, '(not-an-object)'],
  [{}, '(not-an-object)'],
  [{ kind: 5 }, '5'],
  [{ kind: { toString: 1 } }, '[object Object]'],
])('%j is unknown and shows the kind %s', (raw, rawKind) => {
  expect(projectContinuation(raw)).toEqual({
    continuation: { kind: 'unknown' },
    runtimeRecoverable: false,
    rawKind,
  });
});
