/** What the computer shows of a drive, whatever the card driver says. Letters are bare: "M". */
import type { WindowsFiles } from '@corvel/windows-files';
import type { SpaceCapacity } from '#shared/space';
import { errorCode } from '../user-files/file-errors';
import { rootOf } from './layout';
import type { WorkspaceFiles } from './stores';

const READABLE_LIMIT_MS = 3000;
const PROBE_PAUSE_MS = 300;
const REMOVAL_PAUSE_MS = 200;
const ATTEMPTS = 3;

export interface ProbeDeps {
  files: Pick<WorkspaceFiles, 'existsSync' | 'readdirSync' | 'statfsSync'>;
  log(line: string): void;
  /** A pause that fails ends the probe with that failure. */
  pause(ms: number): Promise<void>;
}

type Look<Value> = { ok: true; value: Value } | { ok: false; code: string };

function look<Value>(read: () => Value): Look<Value> {
  try {
    return { ok: true, value: read() };
  } catch (error) {
    return { ok: false, code: errorCode(error) ?? String(error) };
  }
}

/** Null when it isn't known; never 0 for that. */
export async function readCapacity(
  drive: string,
  files: Pick<WindowsFiles, 'volumeStats'>,
): Promise<SpaceCapacity | null> {
  const stats = await files.volumeStats(rootOf(drive)).catch(() => null);
  if (!stats || stats.totalBytes === 0) return null;
  return { usedBytes: stats.totalBytes - stats.freeBytes, totalBytes: stats.totalBytes };
}

/** The same without a look at what the drive holds. */
export function readTotalBytes(drive: string, files: Pick<WorkspaceFiles, 'statfsSync'>): number | null {
  const stats = look(() => files.statfsSync(rootOf(drive)));
  return stats.ok ? stats.value.blocks * stats.value.bsize || null : null;
}

/** Tells one drive at a letter from the next. Null when the root can't say which it is; "gone" without a root. */
export function rootIdentity(letter: string, files: Pick<WorkspaceFiles, 'statSync'>): string | null {
  const root = look(() => files.statSync(rootOf(letter)));
  if (!root.ok) return root.code === 'ENOENT' ? 'gone' : null;
  return root.value.isDirectory() ? `${root.value.dev}:${root.value.ino}` : null;
}

export function diagnoseMountOutcome(letter: string, { files, log }: Omit<ProbeDeps, 'pause'>): void {
  const root = rootOf(letter);
  const stats = look(() => files.statfsSync(root));
  const names = look(() => files.readdirSync(root));
  const system = stats.ok
    ? `RECOGNIZED(type=${stats.value.type} blocks=${stats.value.blocks} bsize=${stats.value.bsize})`
    : `NOT-RECOGNIZED/RAW(${stats.code})`;
  const listing = names.ok ? `readdir OK(${names.value.length} entries)` : `readdir ${names.code}`;
  log(`post-mount OS-state ${letter}: present=${files.existsSync(root)} · fs=${system} · ${listing}`);
}

/** Waits for a root that isn't there yet, but not for one that can't be listed. */
export async function probeDriveReadable(
  letter: string,
  { files, log, pause }: ProbeDeps,
  limitMs = READABLE_LIMIT_MS,
): Promise<boolean> {
  const root = rootOf(letter);
  const tell = (readable: boolean, finding: string) => {
    log(`restore readable-probe ${letter}: ${finding}`);
    return readable;
  };
  for (let waitedMs = 0; ; waitedMs += PROBE_PAUSE_MS) {
    const names = look(() => files.readdirSync(root));
    if (names.ok) return true;
    if (names.code !== 'ENOENT') return tell(false, `NOT readable (${names.code})`);
    if (files.existsSync(root)) {
      return tell(true, 'surfaced but empty (readdir ENOENT on empty volume root) → readable');
    }
    if (waitedMs >= limitMs) return tell(false, `drive not surfaced within ${limitMs}ms (${names.code})`);
    await pause(PROBE_PAUSE_MS);
  }
}

/** "raw": a volume stands there in which the system finds no file system. */
export async function classifyMountedVolume(
  letter: string,
  { files, log, pause }: ProbeDeps,
): Promise<'readable' | 'raw' | 'not-surfaced'> {
  const root = rootOf(letter);
  let seenRaw = false;
  for (let attempt = 1; ; attempt++) {
    const stats = look(() => files.statfsSync(root));
    if (stats.ok) return 'readable';
    const present = files.existsSync(root);
    seenRaw ||= present || stats.code !== 'ENOENT';
    if (attempt === ATTEMPTS) {
      if (!seenRaw) return 'not-surfaced';
      log(
        `classify ${letter}: RAW（statfs 抛 ${stats.code} · existsSync=${present} · 复核 3 次仍无可识别文件系统 · 非 ENOENT → 判 RAW · fail-closed 防蓝屏）`,
      );
      return 'raw';
    }
    await pause(PROBE_PAUSE_MS);
  }
}

export async function verifyDriveInaccessible(
  letter: string,
  { files, log, pause }: ProbeDeps,
): Promise<boolean> {
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    if (attempt > 1) await pause(REMOVAL_PAUSE_MS);
    const names = look(() => files.readdirSync(rootOf(letter)));
    if (names.ok) continue;
    log(`card-removed verify ${letter}: inaccessible (${names.code}) · INV-F03-3.1 OK`);
    return true;
  }
  log(`card-removed verify ${letter}: STILL READABLE after 3 tries (plaintext exposed!)`);
  return false;
}
