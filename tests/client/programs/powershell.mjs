// In place of the system's script host, for the script that launches an installer. It reads the script as Windows
// does, follows the steps that decide something in the order in which they stand, and plays the installer.
// An installer that begins with "decline" is refused by the user; one that begins with "check" only comes up.
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

const [mode, given] = process.argv.slice(-2);
const texts = [];
const steps = (mode === '-File' ? decode(readFileSync(given)) : given)
  // Typographic single quotes count as the plain one; of two in a row the second stays.
  .replace(/['\u2018-\u201B]((?:[^'\u2018-\u201B]|['\u2018-\u201B]{2})*)['\u2018-\u201B]/g, (_all, text) => {
    return `#${texts.push(text.replace(/['\u2018-\u201B](.)/g, '$1')) - 1}`;
  })
  .split(/\r\n|;/)
  .map((step) => step.trim());

const values = {};
for (const step of steps) {
  const [, name, value] = /^\$(installer|digest) = (.*)$/.exec(step) ?? [];
  const exitCode = Number(/exit (\d+)( })?$/.exec(step)?.[1]);
  if (name) {
    if (!/^#\d+$/.test(value)) fail(`the rest of a text would run as a command: ${step}`);
    values[name] = texts[value.slice(1)];
  } else if (step.startsWith('if (-not (Test-Path -LiteralPath $installer')) {
    if (!existsSync(values.installer)) process.exit(exitCode);
  } else if (/^if \(\(Get-FileHash .* SHA512\)\.Hash -ne \$digest\)/.test(step)) {
    const digest = createHash('sha512').update(readFileSync(values.installer)).digest('hex');
    if (digest !== values.digest.toLowerCase()) process.exit(exitCode);
  } else if (step.includes('Start-Process -FilePath $installer -Verb RunAs')) {
    startInstaller(values.installer);
  } else if (step.startsWith('exit ')) {
    process.exit(exitCode);
  }
}
fail('the script has no end');

/** Without a byte order mark, in the code page of a Chinese Windows. */
function decode(bytes) {
  const isMarked = bytes.subarray(0, 3).equals(Buffer.from('\uFEFF'));
  return new TextDecoder(isMarked ? 'utf-8' : 'gbk').decode(bytes);
}

function fail(message) {
  console.log(`[ps] ERROR ${message}`);
  process.exit(1);
}

function startInstaller(path) {
  const beginning = readFileSync(path, 'latin1');
  if (beginning.startsWith('decline')) fail('The operation was canceled by the user.');
  console.log(`[installer] ${path}`);
  if (beginning.startsWith('check')) return;
  // As a real one takes its time, the client has heard of the launch before it is asked to quit.
  const quit =
    'for try in $(seq 300); do tail -n 1 "$1" | grep -q "exit code=0" && exec "$2" "$3" --graceful-quit; sleep 0.1; done';
  const client = join(import.meta.dirname, '..', '..', '..', 'dist', 'main', 'index.js');
  const log = join(dirname(path), 'installer-launch.log');
  spawn('sh', ['-c', quit, 'installer', log, process.execPath, client], { stdio: 'ignore' });
}
