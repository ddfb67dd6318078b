/**
 * Files and folders that the user picks. Whether one lies on the encrypted drive goes by the drive letter of its real
 * path, never by a prefix.
 */
import { log } from '@corvel/log';
import { windowsFiles, windowsPath } from '@corvel/windows-files';
import type { Drive } from '#shared/space';
import type { FileOrigin, SourceFailure } from '#shared/vault';
import { type Refusal, refuse } from '../results';
import { errorCode } from './file-errors';
import { isSameStamp, type SourceStamp, stampOf } from './source-stamp';

/** The encrypted drive, such as "X:"; "uncertain" while it may be opening; null when it is closed. */
export type SpaceLocation = Drive | 'uncertain' | null;

type RealPath = (path: string) => Promise<string>;

export type DetectedSource = { kind: 'unreadable' | 'uncertain' } | { kind: FileOrigin; realPath: string };

/** Where a file that is to be written would lie. */
export async function locateTarget(
  path: string,
  space: SpaceLocation,
  realPath: RealPath = windowsFiles.realpath,
): Promise<'unreadable' | 'uncertain' | 'in-space' | 'outside'> {
  const folder = await realPath(windowsPath.dirname(path)).catch(() => null);
  if (folder === null) return 'unreadable';
  if (space === 'uncertain') return 'uncertain';
  return liesOn(folder, space) ? 'in-space' : 'outside';
}

export async function locateFolder(
  folder: string,
  space: SpaceLocation,
  realPath: RealPath = windowsFiles.realpath,
): Promise<'uncertain' | 'space-not-open' | 'unreadable' | 'in-space' | 'outside'> {
  if (space === 'uncertain') return 'uncertain';
  if (space === null) return 'space-not-open';
  try {
    return liesOn(await realPath(folder), space) ? 'in-space' : 'outside';
  } catch (error) {
    log.warn(`[vault] folder not resolved · ${errorCode(error) ?? 'unknown'}`);
    return 'unreadable';
  }
}

/** Where an existing file lies. */
export async function detectSource(
  path: string,
  space: SpaceLocation,
  realPath: RealPath = windowsFiles.realpath,
): Promise<DetectedSource> {
  const real = await realPath(path).then(stripLongPrefix, () => null);
  if (real === null) return { kind: 'unreadable' };
  if (space === 'uncertain') return { kind: 'uncertain' };
  return { kind: liesOn(real, space) ? 'encrypted-space' : 'local-file', realPath: real };
}

export function stripLongPrefix(path: string): string {
  return path.replace(/^\\\\\?\\(UNC\\)?/, (_prefix, share) => (share ? '\\\\' : ''));
}

/** As "C:"; null for a network share or a relative path. */
export function driveOf(path: string): Drive | null {
  const letter = /^([a-z]):/i.exec(stripLongPrefix(path))?.[1];
  return letter === undefined ? null : `${letter.toUpperCase()}:`;
}

function liesOn(realPath: string, drive: string | null): boolean {
  return drive !== null && driveOf(realPath) === drive.toUpperCase();
}

export interface PickedSource extends SourceStamp {
  /** As the dialog gave it. */
  path: string;
  realPath: string;
  source: FileOrigin;
}

/** How a file that the user has picked stands now, and where it really lies. */
export async function inspectSource(
  path: string,
  space: SpaceLocation,
  maxBytes: number,
): Promise<{ ok: true; file: PickedSource } | Refusal<SourceFailure>> {
  const stamp = await stampOf(path);
  if (!stamp) return refuse('source-unreadable');
  if (stamp.size > maxBytes) return refuse('too-large');
  const detected = await detectSource(path, space);
  if (!('realPath' in detected)) {
    return refuse(detected.kind === 'uncertain' ? 'source-uncertain' : 'source-unreadable');
  }
  return { ok: true, file: { path, realPath: detected.realPath, source: detected.kind, ...stamp } };
}

export function isSameFile(a: Omit<PickedSource, 'source'>, b: Omit<PickedSource, 'source'>): boolean {
  return isSameStamp(a, b) && a.realPath === b.realPath;
}
