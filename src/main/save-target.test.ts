/*
 * Checks the search for a free file name, the save dialog that asks again until no file would be
 * overwritten, and the cleaning of suggested names. The scripted desktop takes its answers from
 * one queue, for file dialogs and message boxes alike, and records what it showed. A list of taken
 * paths replaces the disk.
 */
import { ScriptedDesktop } from '@corvel/desktop/scripted';
import { expect, it } from 'vitest';
import { pickSaveNoOverwrite, uniquePath } from './save-target';
import { createPickers } from './user-files/pickers';

const among =
  (...paths: string[]) =>
  async (path: string) =>
    paths.includes(path);

// The number goes before the last extension only, and a leading dot starts a name, not an
// extension, so `.profile` gets its number at the end.
it.each([
  ['M:\\new.pdf', 'M:\\new.pdf', []],
  ['M:\\report.pdf', 'M:\\report (2).pdf', ['M:\\report.pdf', 'M:\\report (1).pdf']],
  ['M:\\a\\notes', 'M:\\a\\notes (1)', ['M:\\a\\notes']],
  ['M:\\archive.tar.gz', 'M:\\archive.tar (1).gz', ['M:\\archive.tar.gz']],
  ['M:\\.profile', 'M:\\.profile (1)', ['M:\\.profile']],
  ['bare.txt', 'bare.txt', []],
])('proposes for %s the free name %s', async (path, expected, taken) => {
  expect(await uniquePath(path, among(...taken))).toBe(expected);
});

it('gives the path back when all 999 numbers are taken', async () => {
  expect(await uniquePath('M:\\report.pdf', async () => true)).toBe('M:\\report.pdf');
});

it('never gives an existing file, however often one is chosen', async () => {
  const desktop = new ScriptedDesktop();
  const exists = among('M:\\a.txt', 'M:\\b.txt');
  // Paths answer the save dialogs and zeros the message boxes. Each taken choice becomes the base
  // of the next proposal, so picking `b.txt` leads to `b (1).txt`.
  desktop.answer('M:\\b.txt', 0, 'M:\\a.txt', 0, 'M:\\c.txt');
  expect(await pickSaveNoOverwrite(desktop.dialogs, undefined, 'M:\\a.txt', exists)).toBe('M:\\c.txt');
  const seen = desktop.shown.map((dialog) =>
    dialog.kind === 'message' ? dialog.box.title : dialog.options.defaultPath,
  );
  expect(seen).toEqual(['M:\\a (1).txt', '已有同名文件', 'M:\\b (1).txt', '已有同名文件', 'M:\\a (1).txt']);

  desktop.answer('M:\\b.txt', 0, null);
  expect(await pickSaveNoOverwrite(desktop.dialogs, undefined, 'M:\\a.txt', exists)).toBeNull();
});

// Separators, colons and the invisible direction mark become underscores, and a reserved device
// name gets one in front, so the proposal stays directly in the folder.
it.each([
  ['M:\\out', '合同 v2.pdf', 'M:\\out\\合同 v2.pdf'],
  ['M:\\out', '..\\..\\Startup\\a.bat', 'M:\\out\\.._.._Startup_a.bat'],
  ['M:\\out', '..', 'M:\\out\\_'],
  ['M:\\out', 'a.txt:hidden', 'M:\\out\\a.txt_hidden'],
  ['M:\\out', 'NUL.txt', 'M:\\out\\_NUL.txt'],
  ['M:\\out', 'a\u202efdp.exe', 'M:\\out\\a_fdp.exe'],
  [undefined, '\\\\server\\share\\a.txt', '__server_share_a.txt'],
  [undefined, 'C:/Windows/a.dll', 'C__Windows_a.dll'],
])('opens the save dialog in %s whatever the name %s says', async (folder, name, defaultPath) => {
  const desktop = new ScriptedDesktop();
  desktop.answer(null);
  await createPickers(desktop).pickSaveTarget({ folder, name });
  expect(desktop.shown).toMatchObject([{ options: { defaultPath } }]);
});
