/*
 * Keeps the rules of the profile's text fields apart from the components: their order, starting
 * values, error texts and the test for unsaved changes. The field list drives the inputs, the
 * validation and the comparison alike, while profileFormOf names its fields one by one.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import {
  type AvatarChange,
  type MyProfileView,
  normalizeProfileText,
  PROFILE_LIMITS,
  type ProfileField,
  type ProfileTextProblem,
} from '#shared/profile';

export const PROFILE_FIELDS: readonly { field: ProfileField; label: TextKey; testId: string }[] = [
  { field: 'displayName', label: 'conv.profile.field.name', testId: 'profile-field-name' },
  { field: 'company', label: 'conv.profile.field.company', testId: 'profile-field-company' },
  { field: 'department', label: 'conv.profile.field.department', testId: 'profile-field-department' },
  { field: 'title', label: 'conv.profile.field.title', testId: 'profile-field-title' },
];

export type ProfileForm = Readonly<Record<ProfileField, string>>;
export type FieldErrors = Partial<Record<ProfileField, string>>;

/**
 * A missing profile or value becomes an empty string, so the inputs have a string from the start
 * and a null in the profile compares equal to a field left blank.
 */
export function profileFormOf(profile: MyProfileView | null): ProfileForm {
  return {
    displayName: profile?.displayName ?? '',
    company: profile?.company ?? '',
    department: profile?.department ?? '',
    title: profile?.title ?? '',
  };
}

export function profileFieldError(field: ProfileField, reason: ProfileTextProblem): string {
  if (reason === 'too-long') return lookup('conv.profile.err.too-long', { max: PROFILE_LIMITS[field] });
  return lookup(reason === 'required' ? 'conv.profile.err.required' : 'conv.profile.err.invalid');
}

export function fieldErrorsOf(form: ProfileForm): FieldErrors {
  const errors: FieldErrors = {};
  for (const { field } of PROFILE_FIELDS) {
    // Only the verdict is used. The form keeps the text as typed, and that is also what save
    // sends.
    const check = normalizeProfileText(field, form[field]);
    if (!check.ok) errors[field] = profileFieldError(field, check.reason);
  }
  return errors;
}

/**
 * Compares the raw strings, so a space added after the name already counts as a change. Any avatar
 * action but 'keep' decides it without a look at the texts.
 */
export function isChanged(profile: MyProfileView, form: ProfileForm, avatar: AvatarChange): boolean {
  const saved = profileFormOf(profile);
  return avatar.action !== 'keep' || PROFILE_FIELDS.some(({ field }) => form[field] !== saved[field]);
}
