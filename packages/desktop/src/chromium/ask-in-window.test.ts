/*
 * Checks how a path typed into the save window becomes the answer.
 */
import { resolve } from 'node:path';
import { expect, it } from 'vitest';
import { askInWindow } from './ask-in-window';

// Spaces around the path are dropped, and an absolute path ignores the documents folder.
it.each([
  ['notes.txt', 'notes.txt'],
  [` ${resolve('/other/notes.txt')} `, '/other/notes.txt'],
])('takes the typed path %j from the documents folder', async (text, expected) => {
  const documents = resolve('/documents');
  // Button 1 is the confirming one; 0 would be Cancel.
  const ask = async () => ({ button: 1, text });
  const answer = await askInWindow({ kind: 'save', path: 'draft.txt' }, ask, documents);
  expect(answer).toEqual({ path: resolve(documents, expected) });
});
