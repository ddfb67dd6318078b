/*
 * Tries openChooser and follow on real files, the first for what is shown at the start, the second
 * for where a typed text leads. One temporary folder, filled as the module loads and removed at
 * the end, serves all the cases; they can share it because neither function writes.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { toWindows } from '@corvel/windows-files';
import { afterAll, expect, it } from 'vitest';
import { follow, openChooser } from './file-chooser';

const documents = mkdtempSync(join(tmpdir(), 'chooser-'));
const at = (name: string) => join(documents, name);
mkdirSync(at('work'));
for (const name of ['10.txt', '9.txt', '.hidden', 'work/plan.txt']) writeFileSync(at(name), '');
afterAll(() => rmSync(documents, { recursive: true }));

it('lists folders first, numbers by their value, and nothing hidden', async () => {
  const { folder } = await openChooser({ kind: 'open' }, documents);
  expect(folder.entries).toEqual([
    { name: 'work', isFolder: true },
    { name: '9.txt', isFolder: false },
    { name: '10.txt', isFolder: false },
  ]);
});

// The slash that join keeps makes the second proposal a folder, so no name is left. In the third,
// work/gone is missing: the view climbs to work and the name stays.
it.each([
  ['draft.txt', documents, 'draft.txt'],
  [at('work/'), at('work'), ''],
  [at('work/gone/draft.txt'), at('work'), 'draft.txt'],
])('begins with the proposal %s', async (path, folder, name) => {
  expect(await openChooser({ kind: 'save', path }, documents)).toMatchObject({
    folder: { path: folder },
    name,
  });
});

// A name that isn't there is refused for opening but is a new file for saving, provided that its
// folder exists.
it.each([
  ['open', 'work', { kind: 'folder', folder: { path: at('work') } }],
  ['open', 'work/plan.txt', { kind: 'file', path: at('work/plan.txt') }],
  ['open', at('9.txt'), { kind: 'file', path: at('9.txt') }],
  ['open', toWindows(at('9.txt')), { kind: 'file', path: at('9.txt') }],
  ['open', 'new.txt', { kind: 'refused' }],
  ['save', 'new.txt', { kind: 'file', path: at('new.txt') }],
  ['save', 'gone/new.txt', { kind: 'refused' }],
  ['save', 'gone/', { kind: 'refused' }],
] as const)('to %s, follows %s', async (kind, text, step) => {
  expect(await follow(kind, documents, text)).toMatchObject(step);
});
