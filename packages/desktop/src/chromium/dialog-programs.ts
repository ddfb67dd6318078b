import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import type { FileFilter } from '..';
import type { DialogAnswer, DialogQuestion, FileQuestion, MessageQuestion } from './dialogs';
import { documentsFolder } from './folders';
import { runProgram } from './run-program';

const patterns = ({ extensions }: FileFilter, between: string) =>
  extensions.map((extension) => `*.${extension}`).join(between);

function pathIn(output: string): DialogAnswer {
  const path = output.replace(/\r?\n$/, '');
  return path === '' ? {} : { path };
}

/** A bare name is proposed in the folder where people look for their files. */
function startFolder(): string {
  const documents = documentsFolder(process.env);
  return existsSync(documents) ? documents : homedir();
}

export function askZenity(zenity: string, question: DialogQuestion): Promise<DialogAnswer> {
  return question.kind === 'message' ? askZenityMessage(zenity, question) : askZenityFile(zenity, question);
}

async function askZenityFile(zenity: string, { kind, title, path, filters = [] }: FileQuestion) {
  const args = ['--file-selection'];
  if (kind === 'save') args.push('--save');
  if (title) args.push(`--title=${title}`);
  if (path) args.push(`--filename=${path}`);
  for (const filter of filters) args.push(`--file-filter=${filter.name} | ${patterns(filter, ' ')}`);
  return pathIn((await runProgram(zenity, args, { cwd: startFolder() })).output);
}

async function askZenityMessage(zenity: string, question: MessageQuestion): Promise<DialogAnswer> {
  const { title, message, detail, buttons, defaultButton, cancelButton } = question;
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
  const { code, output } = await runProgram(zenity, args);
  if (code === 0) return { button: main ?? cancelButton };
  const extra = buttons.indexOf(output.trim());
  return extra === -1 ? {} : { button: extra };
}

export async function askKdialog(kdialog: string, { kind, title, path, filters = [] }: FileQuestion) {
  const args = [
    kind === 'save' ? '--getsavefilename' : '--getopenfilename',
    resolve(startFolder(), path ?? ''),
  ];
  if (filters.length > 0)
    args.push(filters.map((filter) => `${patterns(filter, ' ')}|${filter.name}`).join('\n'));
  if (title) args.push('--title', title);
  return pathIn((await runProgram(kdialog, args)).output);
}

const POWERSHELL_PICKER = `
Add-Type -AssemblyName System.Windows.Forms
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$question = $env:CORVEL_QUESTION | ConvertFrom-Json
$dialog = New-Object ('Windows.Forms.' + $(if ($question.kind -eq 'save') { 'SaveFileDialog' } else { 'OpenFileDialog' }))
if ($question.kind -eq 'save') { $dialog.OverwritePrompt = $false }
if ($question.title) { $dialog.Title = $question.title }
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

/** The question goes in by the environment: unlike a command line, no other user can read that. */
export async function askPowerShell(question: FileQuestion): Promise<DialogAnswer> {
  const script = Buffer.from(POWERSHELL_PICKER, 'utf16le').toString('base64');
  const env = { ...process.env, CORVEL_QUESTION: JSON.stringify(question) };
  const { output } = await runProgram('powershell.exe', ['-NoProfile', '-STA', '-EncodedCommand', script], {
    env,
  });
  return pathIn(output);
}
