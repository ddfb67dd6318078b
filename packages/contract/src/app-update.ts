export const APP_UPDATE_CHECK_PATH = '/v1/app/update/check';
export const APP_UPDATE_REPORT_PATH = '/v1/app/update/report';
export const APP_UPDATE_DEFAULT_CHANNEL = 'stable';
export const APP_UPDATE_DEFAULT_PLATFORM = 'win';
export const APP_UPDATE_DEFAULT_ARCH = 'x64';

/** The release that a check offers. The server decides whether there is one. */
export interface AppUpdateInfo {
  version: string;
  mandatory: boolean;
  releaseNotes?: string;
  /** Bytes; 0 when not known. */
  size: number;
  /** Whole, or a path on the server. */
  downloadUrl: string;
  /** Hexadecimal, in any letter case. */
  sha512: string;
}

export interface AppUpdateReport {
  clientId: string;
  fromVersion: string;
  toVersion: string;
  channel: string;
  phase: 'started' | 'completed' | 'failed' | 'installed';
  error?: string;
}

export function joinUrl(base: string, path: string): string {
  return /^https?:\/\//i.test(path) ? path : `${base.replace(/\/+$/, '')}/${path.replace(/^\/+/, '')}`;
}

export interface Semver {
  major: number;
  minor: number;
  patch: number;
  /** Empty for a release. */
  prerelease: string;
}

/** What it accepts can stand in a file name, once trimmed. */
export function parseSemver(text: string): Semver | null {
  const parts = /^(\d+)\.(\d+)\.(\d+)(?:-([0-9A-Za-z.-]+))?(?:\+[0-9A-Za-z.-]+)?$/.exec(text.trim());
  if (!parts) return null;
  const [, major, minor, patch, prerelease = ''] = parts;
  return { major: Number(major), minor: Number(minor), patch: Number(patch), prerelease };
}

/** Null when either is no version. Pre-releases compare as plain text: "rc.10" stands below "rc.9". */
export function compareSemver(a: string, b: string): 1 | 0 | -1 | null {
  const [left, right] = [parseSemver(a), parseSemver(b)];
  if (!left || !right) return null;
  for (const part of ['major', 'minor', 'patch'] as const) {
    if (left[part] !== right[part]) return left[part] > right[part] ? 1 : -1;
  }
  if (left.prerelease === right.prerelease) return 0;
  if (left.prerelease === '' || right.prerelease === '') return left.prerelease === '' ? 1 : -1;
  return left.prerelease > right.prerelease ? 1 : -1;
}

export function isNewerVersion(current: string, candidate: string): boolean {
  return compareSemver(candidate, current) === 1;
}
