import type { CloudItemKind } from './cloud';
import { checkItemName, type NameFailure, nameFailure } from './vault-names';

/** In code points, with the extension. */
const NAME_MAX = 255;
const BAD_NAME = /[\\/\p{Cc}]/u;

export function normalizeCloudName(name: string): string {
  return name.normalize('NFC').trim();
}

/** The same for names that can't stand side by side in a folder. */
export function foldCloudName(name: string): string {
  return normalizeCloudName(name).toLowerCase();
}

/** At the last dot, unless the name begins with it. `suffix` has the dot and the letters as they are. */
export function splitCloudName(name: string): { base: string; ext: string; suffix: string } {
  const dot = name.lastIndexOf('.');
  if (dot <= 0) return { base: name, ext: '', suffix: '' };
  return { base: name.slice(0, dot), ext: name.slice(dot + 1).toLowerCase(), suffix: name.slice(dot) };
}

/** Null for a name that may be used. A file's extension doesn't count towards the limit of an item's name. */
export function cloudNameProblem(raw: string, kind: CloudItemKind): NameFailure | null {
  const name = normalizeCloudName(raw);
  const stem = checkItemName(kind === 'file' ? splitCloudName(name).base : name);
  if (!stem.ok) return nameFailure(stem.problem);
  const whole = checkItemName(name);
  if (!whole.ok && whole.problem !== 'too-long') return nameFailure(whole.problem);
  return [...name].length > NAME_MAX || BAD_NAME.test(name) ? 'name-invalid' : null;
}
