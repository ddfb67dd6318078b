/*
 * Lays folders of a live run, an ended one and two from another process space side by side, and
 * checks which of them the next `newRunFolder` removes.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, readdirSync, utimesSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, it } from 'vitest';
import { newRunFolder } from './run-folders';

it('removes the folders of ended runs, but not those whose process it cannot see', () => {
  const parent = newRunFolder();
  const own = basename(newRunFolder(parent));
  // The call returns once the child has ended, so its pid belongs to a finished process.
  const { pid } = spawnSync(process.execPath, ['-e', '']);
  const ended = own.replace(`-${process.pid}-`, `-${pid}-`);
  const [elsewhere, abandoned] = [`corvel-run-other-${pid}-live`, `corvel-run-other-${pid}-old`];
  for (const name of [ended, elsewhere, abandoned]) mkdirSync(join(parent, name));
  // Dates the folder to 1970, far beyond the 24 hours granted to foreign ones.
  utimesSync(join(parent, abandoned), 0, 0);

  const next = basename(newRunFolder(parent));
  expect(readdirSync(parent).sort()).toEqual([own, next, elsewhere].sort());
});
