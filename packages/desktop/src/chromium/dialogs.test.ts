/*
 * Runs createDialogs against small shell scripts that play the dialog programs, written into a
 * fresh temporary folder for each test. A script is either named by CVL_DIALOG_PROGRAM or lies
 * under the name zenity where the search through PATH finds it. The tests compare what the caller
 * receives, in Windows form, with what the program printed as a native path, and some read back
 * the question that it was given. The scripts need /bin/sh, so the cases are skipped on Windows.
 */
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { toWindows } from '@corvel/windows-files';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createDialogs } from './dialogs';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'dialogs-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Dialogs through a program that notes the question and gives one answer. */
function dialogs(answer: string) {
  const program = join(folder, 'program');
  // The answer stands between the shell's single quotes: JSON's double quotes pass, a single quote
  // would end the text early.
  writeFileSync(program, `#!/bin/sh\ncat > ${folder}/question\nprintf '%s' '${answer}'\n`);
  chmodSync(program, 0o700);
  const asked = () => JSON.parse(readFileSync(join(folder, 'question'), 'utf8'));
  // Rejects, so that a question which goes past the named program fails the test.
  const owner = { window: () => null, askInWindow: () => Promise.reject(new Error('passed over')) };
  return { asked, ...createDialogs({ CVL_DIALOG_PROGRAM: program }, owner) };
}

/**
 * Button 0 is both the default and the way out, so a result of 1 can only come from the program.
 */
const BOX = {
  kind: 'warning',
  title: 't',
  message: 'm',
  buttons: ['no', 'yes'],
  defaultButton: 0,
  cancelButton: 0,
} as const;

// Button 7 is not among the two, and empty output gives no button at all; both end at
// cancelButton, 0.
it.skipIf(process.platform === 'win32').each([
  ['{"button":1}', 1],
  ['{"button":7}', 0],
  ['', 0],
])('takes %j for button %i', async (answer, button) => {
  expect(await dialogs(answer).message(BOX)).toBe(button);
});

it.skipIf(process.platform === 'win32')('closes a message that nobody needs any more', async () => {
  const program = join(folder, 'program');
  // With exec the sleep takes the shell's place, so ending the started process leaves no child
  // behind that holds the output open.
  writeFileSync(program, '#!/bin/sh\nexec sleep 60\n');
  chmodSync(program, 0o700);
  const owner = { window: () => null, askInWindow: () => Promise.reject(new Error('passed over')) };
  const until = AbortSignal.timeout(100);
  const { message } = createDialogs({ CVL_DIALOG_PROGRAM: program }, owner);
  expect(await message({ ...BOX, until })).toBe(BOX.cancelButton);
});

it.skipIf(process.platform === 'win32')('proposes a name that can be, in the folder asked for', async () => {
  const { asked, openFile, saveFile } = dialogs(JSON.stringify({ path: `${folder}/报告.pdf` }));
  expect(await saveFile({ defaultPath: `${toWindows(folder)}\\a<b>?.pdf` })).toBe(
    toWindows(`${folder}/报告.pdf`),
  );
  expect(asked()).toMatchObject({ kind: 'save', title: '请选择保存位置', path: `${folder}/a_b__.pdf` });
  // 86 characters of three bytes and four for the ending make 262 bytes, above the 255 that usual
  // Linux file systems take. The look for a folder of that name fails, and the name must still
  // arrive whole.
  const long = `${'报'.repeat(86)}.pdf`;
  await saveFile({ defaultPath: `${toWindows(folder)}\\${long}` });
  expect(asked().path).toBe(`${folder}/${long}`);
  // The 60,003 characters are cut to 255, and the cut falls on the dots: 252 of them stay before
  // the ending.
  await saveFile({ defaultPath: `${'.'.repeat(60_000)}pdf` });
  expect(asked().path).toBe(`${'.'.repeat(252)}pdf`);
  await saveFile({ defaultPath: 'notes' });
  expect(asked().path).toBe('notes');
  await saveFile({ defaultPath: 'Q:\\closed\\notes' });
  expect(asked().path).toBe('notes');
  mkdirSync(join(folder, 'inner'));
  await openFile({ defaultPath: `${toWindows(folder)}\\inner` });
  expect(asked()).toMatchObject({ kind: 'open', title: '选择文件', path: `${folder}/inner/` });
});

it.skipIf(process.platform === 'win32').each([
  [7, '/window 7'],
  [null, '/window '],
])('puts a dialog above the client’s window %j, not above the terminal’s', async (window, answer) => {
  const program = join(folder, 'zenity');
  writeFileSync(program, '#!/bin/sh\nprintf "/window $WINDOWID"\n');
  chmodSync(program, 0o700);
  // Terminals set this to their own window; 99 in the answer would mean that it got through to the
  // dialog.
  vi.stubEnv('WINDOWID', '99');
  const owner = { window: () => window, askInWindow: () => Promise.reject(new Error('passed over')) };
  expect(await createDialogs({ PATH: folder }, owner).openFile({})).toBe(toWindows(answer));
  vi.unstubAllEnvs();
});

it.skipIf(process.platform === 'win32').each([
  ['Noto Sans CJK SC', 'by the system'],
  ['', 'in a window of its own'],
])('asks with the Chinese fonts %j %s', async (fonts, way) => {
  writeFileSync(join(folder, 'zenity'), '#!/bin/sh\nprintf "/by the system"\n', { mode: 0o700 });
  // Success without output means no Chinese font, so zenity is passed over. There is no kdialog in
  // the folder either, which leaves the owner's window to ask.
  writeFileSync(join(folder, 'fc-list'), `#!/bin/sh\nprintf '${fonts}'\n`, { mode: 0o700 });
  const owner = { window: () => null, askInWindow: async () => ({ path: '/in a window of its own' }) };
  expect(await createDialogs({ PATH: folder }, owner).openFile({})).toBe(toWindows(`/${way}`));
});
