/*
 * Checks that a fault is described by its kind, code and place in the stack, without the path that
 * its message holds.
 */
import { readFile } from 'node:fs/promises';
import { expect, it } from 'vitest';
import { describeFault } from './faults';

it('tells what failed and where, but not whose file it was', async () => {
  const fault = await readFile('/home/li/secret.pdf').catch((error: unknown) => error);
  // Here the path stands in the message's second line and in the cause.
  const text = describeFault(Object.assign(new Error('line one\n  /home/li/secret.pdf', { cause: fault })));
  expect(describeFault(fault)).toMatch(/^Error ENOENT/);
  expect(text).toMatch(/^Error\n\s+at .*faults\.test/);
  expect(describeFault(fault) + text).not.toContain('secret');
});
