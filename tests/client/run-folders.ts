/** Temporary folders of test runs. A run can be killed, so each one clears away what ended runs have left. */
import { mkdtempSync, readdirSync, readlinkSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const ABANDONED_AFTER_MS = 24 * 3_600_000;

/** Containers may share the temporary folder, and each counts its processes by itself. */
function processNumberSpace(): string {
  try {
    return Number(readlinkSync('/proc/self/ns/pid').replace(/\D/g, '')).toString(36);
  } catch {
    return '0';
  }
}

const SPACE = processNumberSpace();

/** The name is kept short: sockets lie below it, and their paths end at about a hundred characters. */
export function newRunFolder(parent = tmpdir()): string {
  removeLeftFolders(parent);
  return mkdtempSync(join(parent, `corvel-run-${SPACE}-${process.pid}-`));
}

function removeLeftFolders(parent: string): void {
  for (const name of readdirSync(parent)) {
    const [, space, owner] = /^corvel-run-(\w+)-(\d+)-/.exec(name) ?? [];
    if (owner === undefined) continue;
    const folder = join(parent, name);
    try {
      const isLeft =
        space === SPACE
          ? !isRunning(Number(owner))
          : Date.now() - statSync(folder).mtimeMs > ABANDONED_AFTER_MS;
      if (isLeft) rmSync(folder, { recursive: true, force: true });
    } catch {
      // Another user's, or another run was quicker.
    }
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
