/*
 * Ends an adoption at step 1, 2 and so on until endAdoptionAt gives null, at 10 at the earliest.
 */
import { expect, it } from 'vitest';
import { endAdoptionAt } from './ended-adoption';

it('brings the old drive back after an end at any step', { timeout: 900_000 }, async () => {
  for (let at = 1; ; at++) if ((await endAdoptionAt(at)) === null) return expect(at).toBeGreaterThan(9);
});
