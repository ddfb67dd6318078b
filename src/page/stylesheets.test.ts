import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';

/** A class that is a whole selector, by itself or with attributes. Another area's class may be narrowed, not restyled. */
const OWNED_CLASS = /^\s*\.([\w-]+)(?:\[[^\]]*\])*\s*[,{]/gm;

// A screen's stylesheet stays once it is loaded: a name used twice would change a screen by where the user was before.
it('styles each class in one stylesheet', () => {
  const owners = new Map<string, Set<string>>();
  for (const file of readdirSync(import.meta.dirname, { recursive: true, encoding: 'utf8' })) {
    if (!file.endsWith('.css')) continue;
    for (const [, name] of readFileSync(join(import.meta.dirname, file), 'utf8').matchAll(OWNED_CLASS)) {
      owners.set(name!, (owners.get(name!) ?? new Set<string>()).add(file));
    }
  }
  expect(owners.size).toBeGreaterThan(0);
  expect([...owners].filter(([, files]) => files.size > 1)).toEqual([]);
});
