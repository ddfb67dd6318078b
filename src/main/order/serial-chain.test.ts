/*
 * Checks that operations in a serial chain don't overlap, and that one's failure stays its own.
 */
import { expect, it } from 'vitest';
import { serialChain } from './serial-chain';

it('runs one operation after the other, each with its own outcome', async () => {
  const run = serialChain();
  const doings: string[] = [];
  const operation =
    (name: string, fails = false) =>
    async () => {
      doings.push(`${name} begins`);
      await new Promise((done) => setTimeout(done, 1));
      doings.push(`${name} ends`);
      // Fails only after its end is noted, so the list shows that 'mount' waited for a failing
      // operation and still ran.
      if (fails) throw new Error(name);
      return name;
    };
  const outcomes = await Promise.allSettled([run(operation('format', true)), run(operation('mount'))]);
  expect(doings).toEqual(['format begins', 'format ends', 'mount begins', 'mount ends']);
  expect(outcomes).toMatchObject([{ reason: { message: 'format' } }, { value: 'mount' }]);
});
