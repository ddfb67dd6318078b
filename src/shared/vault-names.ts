/** Which names files, folders and labels may have, and when two are the same. */

import { GIB } from './storage-sizes';

export const LIMITS = Object.freeze({
  /** Top-level folders have depth 1. */
  folderDepth: 8,
  /** In code points, after trimming. */
  nameLength: 64,
  /** Of one asset's plain content. */
  maxFileBytes: 4 * GIB,
});

export type NameProblem =
  | 'empty'
  | 'too-long'
  | 'control-chars'
  | 'invalid-chars'
  | 'trailing-dot'
  | 'reserved-name';

/** `name` is trimmed. */
export type NameCheck = { ok: true; name: string } | { ok: false; problem: NameProblem };

const NAME_FAILURES = {
  empty: 'name-empty',
  'too-long': 'name-too-long',
  'invalid-chars': 'name-invalid',
  'control-chars': 'name-control',
  'reserved-name': 'name-reserved',
  'trailing-dot': 'name-trailing-dot',
} as const satisfies Record<NameProblem, string>;

/** A name problem among the other reasons for which a request fails. */
export type NameFailure = (typeof NAME_FAILURES)[NameProblem];

export function nameFailure(problem: NameProblem): NameFailure {
  return NAME_FAILURES[problem];
}

export function isNameProblem(reason: string): reason is NameProblem {
  return Object.hasOwn(NAME_FAILURES, reason);
}

const CONTROL = /\p{Cc}/u;
const WINDOWS_FORBIDDEN = /[\\/:*?"<>|]/;
const WINDOWS_RESERVED = /^(CON|PRN|AUX|NUL|COM\d|LPT\d)$/;

/** For categories and tags. */
export function checkName(raw: string): NameCheck {
  const name = raw.trim();
  if (name === '') return { ok: false, problem: 'empty' };
  if ([...name].length > LIMITS.nameLength) return { ok: false, problem: 'too-long' };
  if (CONTROL.test(name)) return { ok: false, problem: 'control-chars' };
  return { ok: true, name };
}

/** For assets and folders, whose names may become file names. */
export function checkItemName(raw: string): NameCheck {
  const check = checkName(raw);
  if (!check.ok) return check;
  const { name } = check;
  if (WINDOWS_FORBIDDEN.test(name)) return { ok: false, problem: 'invalid-chars' };
  if (name.endsWith('.')) return { ok: false, problem: 'trailing-dot' };
  const stem = name.split('.')[0]!.trim().toUpperCase();
  return WINDOWS_RESERVED.test(stem) ? { ok: false, problem: 'reserved-name' } : check;
}

/** An extension may come from a stranger's file name, and becomes part of a path. */
export function extensionProblem(ext: string): NameProblem | null {
  if (CONTROL.test(ext)) return 'control-chars';
  return WINDOWS_FORBIDDEN.test(ext) ? 'invalid-chars' : null;
}

/** Names with equal keys are the same name. */
export function nameKey(name: string): string {
  return name.trim().normalize('NFKC').toLowerCase();
}

/** At the last dot, unless that is the first or last character. `ext` is in lower case. */
export function splitFileName(fileName: string): { base: string; ext: string } {
  const dot = fileName.lastIndexOf('.');
  if (dot <= 0 || dot === fileName.length - 1) return { base: fileName, ext: '' };
  return { base: fileName.slice(0, dot), ext: fileName.slice(dot + 1).toLowerCase() };
}

export function fileNameOf(name: string, ext: string): string {
  return ext === '' ? name : `${name}.${ext}`;
}
