/*
 * Moves one holder through the serials null, A, B, null and A again, with `told` recording the
 * callbacks in order. The change from A to B shows the rule: the drop is told and A's keys are
 * cleared before B's ring is announced. Coming back to A gives a fresh ring.
 */
import { expect, it } from 'vitest';
import type { GmKeyring } from './key-service';
import { verifiedCardKeys } from './verified-card-keys';

it('keeps one ring while the same card stays verified, and drops it before the next begins', () => {
  const told: string[] = [];
  let serial: string | null = null;
  const create = () => {
    const owner = serial;
    return { keys: { clear: async () => void told.push(`cleared ${owner}`) } } as GmKeyring;
  };
  const keys = verifiedCardKeys(create, {
    scope: () => serial,
    onDrop: () => told.push('dropped'),
    onNew: () => told.push(`new ${serial}`),
  });
  expect([keys.ring(), told]).toEqual([null, []]);

  serial = 'A';
  const first = keys.ring();
  keys.sync();
  expect(keys.ring()).toBe(first);
  serial = 'B';
  expect(keys.ring()).not.toBe(first);
  serial = null;
  keys.sync();
  expect(told).toEqual(['new A', 'dropped', 'cleared A', 'new B', 'dropped', 'cleared B']);

  serial = 'A';
  expect(keys.ring()).not.toBe(first);
});
