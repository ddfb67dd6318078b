import type { TextKey } from '@corvel/i18n';

/** A mainland mobile number, blanks around it allowed. */
export const MOBILE_PHONE_PATTERN = /^\s*1[3-9]\d{9}\s*$/;

export function phoneError(phone: string): TextKey | undefined {
  if (phone.trim() === '') return 'auth.login.error.phone-required';
  return MOBILE_PHONE_PATTERN.test(phone) ? undefined : 'auth.login.error.phone-invalid';
}

export const SMS_CODE_PATTERN = /^\s*\d{6}\s*$/;

/** Eight letters and digits, at least one of each. A password is never trimmed. */
export const PASSWORD_PATTERN = /^(?=.*[A-Za-z])(?=.*\d)[A-Za-z\d]{8}$/;

/** Asked before the pattern, since this mistake has a message of its own. */
export const hasOtherCharacters = (password: string): boolean => /[^A-Za-z\d]/.test(password);
