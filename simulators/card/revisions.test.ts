/*
 * Takes a counter through forty changes in a real temporary folder while deletion fails for chosen
 * paths, then checks value and leftovers.
 */
import * as fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { Revisions } from './revisions';

let heldByScanner = /^$/;
vi.mock('node:fs', async (original) => {
  const real = await original<typeof fs>();
  return {
    ...real,
    rmSync: (path: string, options: fs.RmOptions) => {
      if (heldByScanner.test(path)) throw Object.assign(new Error('EBUSY'), { code: 'EBUSY' });
      real.rmSync(path, options);
    },
  };
});

it('has made a change also where Windows keeps a file that a scanner reads, and clears that away later', () => {
  const folder = fs.mkdtempSync(join(tmpdir(), 'revisions-'));
  onTestFinished(() => fs.rmSync(folder, { recursive: true }));
  const counter = new Revisions(folder, () => ({ count: 0 }));
  const add = () => counter.change((state) => ++state.count);

  // Revision 17 is the first to clear away 1.json, so these twenty changes do meet the refusal.
  heldByScanner = /\.draft$|[/\\]1\.json$/;
  for (let count = 1; count <= 20; count++) expect(add()).toBe(count);
  heldByScanner = /^$/;
  for (let count = 21; count <= 40; count++) expect(add()).toBe(count);
  expect(new Revisions(folder, () => ({ count: 0 })).read()).toEqual({ count: 40 });
  // The first value is number 1, so forty changes end at 41: names up to 25 go, held drafts
  // included, and 26 to 41 stay.
  expect(fs.readdirSync(folder)).toHaveLength(16);
});
