/*
 * Ends a growth at each step in turn, with stride 1.
 */
import { it } from 'vitest';
import { endGrowthAtSteps } from './growth';

it('tells truthfully what became of a growth that was ended at any step', { timeout: 900_000 }, () =>
  endGrowthAtSteps(1),
);
