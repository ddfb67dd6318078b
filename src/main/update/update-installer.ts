import { spawn } from 'node:child_process';
import { appendFileSync, closeSync, openSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { toNative, windowsTool } from '@corvel/windows-files';

const LAUNCHER_REVISION = '2026-08-11-r6';

/** The script's exit code when the installer is gone, or no longer the one that was verified. */
export const INSTALLER_CHANGED = 2;

export interface VerifiedInstaller {
  path: string;
  sha512: string;
}

/** One of the two is called, once. */
export interface LaunchHooks {
  launched(): void;
  /** Null when the script host could not be started, or was killed. */
  failed(exitCode: number | null): void;
}

/**
 * Starts the installer with administrator rights and tells whether it came up. False when the script host could not
 * even be asked. Two logs beside the installer tell a supporter what happened.
 */
export function spawnInstaller(installer: VerifiedInstaller, hooks: LaunchHooks, start = spawn): boolean {
  const note = (message: string) => {
    try {
      const path = join(dirname(toNative(installer.path)), 'installer-launch.log');
      appendFileSync(path, `[${new Date().toISOString()}] ${message}\n`);
    } catch {
      // The launch matters more than its log.
    }
  };

  try {
    const native = { ...installer, path: toNative(installer.path) };
    const scriptPath = join(dirname(native.path), 'elevate-install.ps1');
    const outputPath = join(dirname(native.path), 'installer-launch.ps.log');
    note(`launcher rev=${LAUNCHER_REVISION}`);
    note(`launch installer (Start-Process -Verb RunAs): ${native.path}`);
    let mode = 'file';
    let what = ['-File', scriptPath];
    try {
      writeFileSync(scriptPath, launchScript(native));
    } catch (error) {
      note(`write .ps1 failed → fallback -Command: ${error}`);
      mode = 'command';
      what = ['-Command', [STOP_ON_ERRORS, ...launchSteps(native, () => [])].join('; ')];
    }
    note(`launch mode=${mode} · script=${scriptPath} · pslog=${outputPath}`);

    const child = withOutput(outputPath, (output) =>
      start(windowsTool('powershell.exe'), ['-NoProfile', '-ExecutionPolicy', 'Bypass', ...what], {
        stdio: ['ignore', output, output],
      }),
    );
    let hasEnded = false;
    const end = (code: number | null) => {
      if (hasEnded) return;
      hasEnded = true;
      if (code === 0) hooks.launched();
      else hooks.failed(code);
    };
    child.on('error', (error) => {
      note(`spawn 'error': ${error}`);
      end(null);
    });
    child.on('exit', (code) => {
      note(`powershell exit code=${code}`);
      end(code);
    });
    child.unref();
    return true;
  } catch (error) {
    note(`spawn sync throw: ${error}`);
    return false;
  }
}

/** The file is open while `use` runs; a child started in it keeps a handle of its own. */
function withOutput<T>(path: string, use: (output: number | 'ignore') => T): T {
  let output: number;
  try {
    output = openSync(path, 'a');
  } catch {
    return use('ignore');
  }
  try {
    return use(output);
  } finally {
    closeSync(output);
  }
}

const STOP_ON_ERRORS = "$ErrorActionPreference = 'Stop'";

function launchScript(installer: VerifiedInstaller): string {
  const lines = [
    STOP_ON_ERRORS,
    'try {',
    ...launchSteps(installer, (text) => [`Write-Output (${text})`]).map((step) => `  ${step}`),
    '} catch {',
    "  Write-Output ('[ps] ERROR ' + $_.Exception.Message)",
    '  exit 1',
    '}',
  ];
  const script = `${lines.join('\r\n')}\r\n`;
  // Without the mark Windows reads it in the system's code page.
  return /^\p{ASCII}*$/u.test(script) ? script : `\uFEFF${script}`;
}

/** Without double quotes, which a command line would take for its own. */
function launchSteps({ path, sha512 }: VerifiedInstaller, print: (text: string) => string[]): string[] {
  return [
    ...print("'[ps] begin ' + (Get-Date -Format o)"),
    `$installer = ${quoted(path)}`,
    `$digest = ${quoted(sha512)}`,
    `if (-not (Test-Path -LiteralPath $installer -PathType Leaf)) { exit ${INSTALLER_CHANGED} }`,
    // Held open, nobody can alter or replace it while the user reads the system's question.
    '$held = [System.IO.File]::OpenRead($installer)',
    `if ((Get-FileHash -InputStream $held -Algorithm SHA512).Hash -ne $digest) { exit ${INSTALLER_CHANGED} }`,
    '$process = Start-Process -FilePath $installer -Verb RunAs -WindowStyle Normal -PassThru -ErrorAction Stop',
    '$held.Close()',
    "if (-not $process -or -not $process.Id) { throw 'INSTALLER_PROCESS_NOT_CREATED' }",
    ...print("'[ps] started pid=' + $process.Id"),
    'Start-Sleep -Milliseconds 800',
    // An elevated process may refuse the question; it then counts as running.
    'try { $exited = $process.HasExited } catch { $exited = $false }',
    'try { $code = if ($exited) { $process.ExitCode } } catch { $code = $null }',
    "if ($null -eq $code) { $code = 'unknown' }",
    "if ($exited) { throw ('INSTALLER_EXITED_EARLY code=' + $code) }",
    ...print("'[ps] launch confirmed'"),
    'exit 0',
  ];
}

/** The script host takes the four typographic single quotes for the plain one. */
function quoted(text: string): string {
  return `'${text.replace(/['\u2018-\u201B]/g, '$&$&')}'`;
}
