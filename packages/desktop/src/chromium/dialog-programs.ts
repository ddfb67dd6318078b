/*
 * Asks the user for a file or a choice through a program of the system: zenity, kdialog or
 * PowerShell. Each ask function turns the question into that program's arguments or environment,
 * waits for its end and reads the answer from its output or exit code. An answer without a path or
 * button means that nothing was chosen. The zenity and kdialog dialogs go through runDialog, which
 * ties them to the owner window and to the life of this process.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { windowsTool } from '@corvel/windows-files';
import type { FileFilter } from '..';
import type { DialogAnswer, DialogQuestion, FileQuestion, MessageQuestion } from './dialogs';
import { documentsFolder } from './folders';
import { type ProgramEnd, runProgram } from './run-program';
import { keepAbove } from './x11-windows';

const patterns = ({ extensions }: FileFilter, between: string) =>
  extensions.map((extension) => `*.${extension}`).join(between);

/**
 * Takes off just the one line end that the program adds, so spaces in a file name survive. Empty
 * output, as after a cancelled dialog, gives an answer without a path.
 */
function pathIn(output: string): DialogAnswer {
  const path = output.replace(/\r?\n$/, '');
  return path === '' ? {} : { path };
}

/** A bare name is proposed in the folder where people look for their files. */
function startFolder(): string {
  const documents = documentsFolder(process.env);
  return existsSync(documents) ? documents : homedir();
}

/** In the folder where people look for their files, and above the window that the dialog belongs to. */
async function runDialog(
  program: string,
  args: readonly string[],
  owner: number | null,
  signal?: AbortSignal,
): Promise<ProgramEnd> {
  // Does nothing until a start is reported, so taking the listener off below is harmless for a
  // program that never ran.
  let close: () => void = () => undefined;
  const onStart = (pid: number) => {
    // Its answer would reach nobody any more.
    close = () => process.kill(pid);
    process.once('exit', close);
    // Staying above the owner is a nicety: when it fails, the dialog can still be answered.
    if (owner !== null) keepAbove(owner, pid, process.env).catch(() => undefined);
  };
  // The variable names the window that a dialog belongs to: in a terminal, the terminal's own.
  const env = { ...process.env, WINDOWID: owner === null ? undefined : String(owner) };
  const end = await runProgram(program, args, { cwd: startFolder(), env, onStart, signal });
  process.off('exit', close);
  return end;
}

type Run = (args: readonly string[]) => Promise<ProgramEnd>;

export function askZenity(
  zenity: string,
  question: DialogQuestion,
  owner: number | null,
  until?: AbortSignal,
): Promise<DialogAnswer> {
  const run: Run = (args) => runDialog(zenity, args, owner, until);
  return question.kind === 'message' ? askZenityMessage(run, question) : askZenityFile(run, question);
}

async function askZenityFile(run: Run, { kind, title, path, filters = [] }: FileQuestion) {
  const args = ['--file-selection', `--title=${title}`];
  if (kind === 'save') args.push('--save');
  if (path) args.push(`--filename=${path}`);
  for (const filter of filters) args.push(`--file-filter=${filter.name} | ${patterns(filter, ' ')}`);
  return pathIn((await run(args)).output);
}

async function askZenityMessage(run: Run, question: MessageQuestion): Promise<DialogAnswer> {
  const { title, message, detail, buttons, defaultButton, cancelButton } = question;
  // The last button that doesn't cancel becomes zenity's OK, the others become extra buttons. With
  // three buttons and cancelButton 2, others is [0, 1]: main takes 1 and 0 stays as an extra. If
  // the cancel button is the only one, main is undefined and the box merely informs.
  const others = [...buttons.keys()].filter((index) => index !== cancelButton);
  const main = others.pop();
  const args = [
    `--title=${title}`,
    `--text=${detail ? `${message}\n\n${detail}` : message}`,
    '--no-markup',
    '--width=420',
    `--ok-label=${buttons[main ?? cancelButton]}`,
  ];
  if (main === undefined) args.push(question.style === 'warning' ? '--warning' : '--info');
  else {
    args.push('--question', '--icon-name=dialog-warning', `--cancel-label=${buttons[cancelButton]}`);
    if (defaultButton === cancelButton) args.push('--default-cancel');
    for (const index of others) args.push(`--extra-button=${buttons[index]}`);
  }
  const { code, output } = await run(args);
  if (code === 0) return { button: main ?? cancelButton };
  // Zenity ends with a code other than 0 both for an extra button and for cancelling, but prints
  // the label only for the extra one. Empty output matches no label, so cancelling gives an answer
  // without a button.
  const extra = buttons.indexOf(output.trim());
  return extra === -1 ? {} : { button: extra };
}

export async function askKdialog(
  kdialog: string,
  { kind, title, path, filters = [] }: FileQuestion,
  owner: number | null,
): Promise<DialogAnswer> {
  // An absolute path replaces the start folder, a bare name lands inside it, and no path at all
  // opens the folder itself.
  const args = [
    '--title',
    title,
    kind === 'save' ? '--getsavefilename' : '--getopenfilename',
    resolve(startFolder(), path ?? ''),
  ];
  // Patterns come before the name here, the reverse of zenity, with one filter to a line: png and
  // jpg under Images give "*.png *.jpg|Images".
  if (filters.length > 0)
    args.push(filters.map((filter) => `${patterns(filter, ' ')}|${filter.name}`).join('\n'));
  return pathIn((await runDialog(kdialog, args, owner)).output);
}

/**
 * Writes the path only after OK, so a cancelled dialog leaves the output empty for pathIn. The
 * output is set to UTF-8 so that names beyond the console's code page arrive whole.
 */
const POWERSHELL_PICKER = `
Add-Type -AssemblyName System.Windows.Forms
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$question = $env:CORVEL_QUESTION | ConvertFrom-Json
$dialog = New-Object ('Windows.Forms.' + $(if ($question.kind -eq 'save') { 'SaveFileDialog' } else { 'OpenFileDialog' }))
if ($question.kind -eq 'save') { $dialog.OverwritePrompt = $false }
$dialog.Title = $question.title
if ($question.path) {
  $folder = [IO.Path]::GetDirectoryName($question.path)
  if ($folder) { $dialog.InitialDirectory = $folder }
  $dialog.FileName = [IO.Path]::GetFileName($question.path)
}
if ($question.filters) {
  $dialog.Filter = ($question.filters | ForEach-Object {
    $_.name + '|' + (($_.extensions | ForEach-Object { '*.' + $_ }) -join ';')
  }) -join '|'
}
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
if ($dialog.ShowDialog($owner) -eq 'OK') { [Console]::Write($dialog.FileName) }
`;

const POWERSHELL_MESSAGE = `
Add-Type -AssemblyName System.Windows.Forms
$question = $env:CORVEL_QUESTION | ConvertFrom-Json
[Windows.Forms.MessageBox]::Show($question.message, $question.title, 'OK', 'Warning')
`;

/** The question goes in by the environment: unlike a command line, no other user can read that. */
function runPowerShell(script: string, question: DialogQuestion): Promise<ProgramEnd> {
  // EncodedCommand takes base64 of UTF-16LE text, which spares the script's quotes and line breaks
  // any escaping. Windows Forms dialogs need the single-threaded apartment that STA asks for.
  const args = ['-NoProfile', '-STA', '-EncodedCommand', Buffer.from(script, 'utf16le').toString('base64')];
  const env = { ...process.env, CORVEL_QUESTION: JSON.stringify(question) };
  return runProgram(windowsTool('powershell.exe'), args, { env });
}

export async function askPowerShell(question: FileQuestion): Promise<DialogAnswer> {
  return pathIn((await runPowerShell(POWERSHELL_PICKER, question)).output);
}

/** With the system's own button, so it can only tell, not ask. */
export async function tellByPowerShell(question: MessageQuestion): Promise<void> {
  await runPowerShell(POWERSHELL_MESSAGE, question);
}
