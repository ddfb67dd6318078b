/*
 * Checks which of status and code decides the reason for a failed request.
 */
import { expect, it } from 'vitest';
import { classifyHttpFailure } from './server-errors';

// A known code outranks the status. An unknown one, or one that is no string, leaves the decision
// to the status, except with the prefix `F50_`.
it.each([
  [404, 'KEY_WRAP_UNAVAILABLE', 'wrap-unavailable'],
  [500, 'CLOUD_UNAVAILABLE', 'network'],
  [401, 'F50_PC_BINDING_REVOKED', 'unauthenticated'],
  [403, 'F50_PC_BINDING_REVOKED', 'card-signature'],
  [401, undefined, 'unauthenticated'],
  [404, 'SOMETHING_NEW', 'not-found'],
  [429, undefined, 'rate-limited'],
  [503, 17, 'network'],
  [500, undefined, 'unknown'],
  [409, undefined, 'failed'],
  [302, undefined, 'failed'],
])('takes status %i with code %s for "%s"', (status, code, reason) => {
  expect(classifyHttpFailure(status, code)).toBe(reason);
});
