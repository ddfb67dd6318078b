/** What a card owner shows their contacts, and the rules for it that the editor and the main process share. */

import { MIB } from './storage-sizes';

/** The most code points of each text. */
export const PROFILE_LIMITS = Object.freeze({ displayName: 32, company: 64, department: 32, title: 32 });
export type ProfileField = keyof typeof PROFILE_LIMITS;

/** Of the picture that is saved, which is WebP. */
export const PROFILE_AVATAR_MAX_BYTES = 256 * 2 ** 10;
/** Of the file from which the editor makes that picture. */
export const PROFILE_AVATAR_SOURCE_MAX_BYTES = 5 * MIB;

const CONTROL = /[\p{Cc}\u2028\u2029]/u;

export type LineCheck = { ok: true; value: string | null } | { ok: false; reason: 'invalid' | 'too-long' };

/** One line of at most `limit` code points, trimmed; an empty one gives null. */
export function normalizeLine(input: string | null | undefined, limit: number): LineCheck {
  const value = (input ?? '').trim();
  if (CONTROL.test(value)) return { ok: false, reason: 'invalid' };
  return [...value].length > limit ? { ok: false, reason: 'too-long' } : { ok: true, value: value || null };
}

export type ProfileTextProblem = 'required' | 'invalid' | 'too-long';

export function normalizeProfileText(
  field: ProfileField,
  input: string | null | undefined,
): { ok: true; value: string | null } | { ok: false; reason: ProfileTextProblem } {
  const line = normalizeLine(input, PROFILE_LIMITS[field]);
  return line.ok && line.value === null && field === 'displayName' ? { ok: false, reason: 'required' } : line;
}

export interface ProfileTexts {
  displayName: string;
  company: string | null;
  department: string | null;
  title: string | null;
}

export interface ProfileAvatar {
  rev: number;
  /** WebP in standard base64; null when the picture could not be fetched, or isn't one that a profile may have. */
  data: string | null;
}

interface ProfileView extends ProfileTexts {
  avatar: ProfileAvatar | null;
  rev: number;
}

export interface MyProfileView extends ProfileView {
  updatedAt: string | null;
}

export interface PeerProfileView extends ProfileView {
  userId: string;
}

export type MyProfileRead =
  | {
      ok: true;
      profile: MyProfileView;
      /** "pending": the first-use editor is due. */
      onboarding: string;
      /** Reading failed, and this is what was read before. */
      refreshFailed: boolean;
      /** A save waits for "conversation.checkProfileSave". */
      saveUnknown: boolean;
    }
  | { ok: false; reason: 'not-ready' | 'failed' };

export type PeerProfileRead =
  | { ok: true; profile: PeerProfileView; refreshFailed: boolean }
  | { ok: false; reason: 'not-ready' | 'not-active' | 'failed' };

/** `data`: WebP in standard base64. */
export type AvatarChange = { action: 'set'; data: string } | { action: 'remove' } | { action: 'keep' };

export interface ProfileSaveInput extends ProfileTexts {
  avatar: AvatarChange;
}

export type ProfileSaveResult =
  | { state: 'saved'; profile: MyProfileView }
  | { state: 'unknown' }
  | {
      state: 'failed';
      reason: ProfileTextProblem | 'not-ready' | 'conflict' | 'not-saved';
      field?: ProfileField | 'avatar';
    };

export type ProfileCheckResult =
  | { state: 'saved'; profile: MyProfileView }
  | { state: 'not-saved' }
  /** Somebody else has changed the profile. */
  | { state: 'conflict' }
  | { state: 'unknown' }
  | { state: 'failed'; reason: 'not-ready' | 'nothing-to-check' };

export type OnboardingResult =
  | { state: 'done'; onboarding: string }
  | { state: 'failed'; reason: 'not-ready' | 'failed' };
