import type { TextKey } from '@corvel/i18n';
import { useState } from 'react';
import type { AccountActionResult, AccountFailureReason } from '#shared/account';
import { useCountdown } from '../lib/use-countdown';
import { type FieldErrorControl, useFieldErrors } from '../lib/use-field-errors';
import { hasOtherCharacters, PASSWORD_PATTERN, phoneError, registerErrorKey, SMS_CODE_PATTERN } from './kit';

export type AccountField = 'phone' | 'smsCode' | 'password' | 'confirm' | 'agree';

/** Element ids of the fields, for the focus. */
export type AccountInputIds = Record<'phone' | 'smsCode' | 'password' | 'confirm', string>;

export type PhoneNotice = { kind: 'error'; key: TextKey } | { kind: 'refused' } | { kind: 'phone-changed' };
export type PasswordNotice = { kind: 'error'; key: TextKey } | { kind: 'expired' };

export interface PhoneStepsOptions {
  inputIds: AccountInputIds;
  sendSms: (phone: string) => Promise<AccountActionResult<{ cooldownSeconds: number }>>;
  verifySms: (phone: string, smsCode: string) => Promise<AccountActionResult>;
  /** The answer that this number cannot go on here: taken for a registration, unknown for a recovery. */
  refusal: AccountFailureReason;
}

export interface PhoneSteps {
  step: 0 | 1;
  fields: FieldErrorControl<AccountField>;
  phone: string;
  code: string;
  password: string;
  confirm: string;
  /** Seconds before another code may be asked for. */
  countdown: number;
  /** The whole wait that the last code came with; null when none was sent for this number. */
  requestedSeconds: number | null;
  sending: boolean;
  verifying: boolean;
  phoneNotice: PhoneNotice | null;
  passwordNotice: PasswordNotice | null;
  editPhone: (phone: string) => void;
  editCode: (code: string) => void;
  editPassword: (password: string) => void;
  editConfirm: (confirm: string) => void;
  setPasswordNotice: (notice: PasswordNotice | null) => void;
  sendCode: () => Promise<void>;
  verify: () => Promise<void>;
  /** To the first step, everything kept. */
  back: () => void;
  /** To the first step to prove the number again, its proof having run out. */
  reverify: () => void;
  /** To the first step, the number having been refused after all. */
  refuse: () => void;
}

/**
 * What registration and password recovery share: first a code proves the phone number, then a password is set. The
 * proof itself stays in the main process; here stands only for which number it was given.
 */
export function usePhoneSteps({ inputIds, sendSms, verifySms, refusal }: PhoneStepsOptions): PhoneSteps {
  const [step, setStep] = useState<0 | 1>(0);
  const [phone, setPhone] = useState('');
  const [code, setCode] = useState('');
  const [password, setPassword] = useState('');
  const [confirm, setConfirm] = useState('');
  const [verifiedPhone, setVerifiedPhone] = useState<string | null>(null);
  const [countdown, setCountdown] = useCountdown();
  const [requestedSeconds, setRequestedSeconds] = useState<number | null>(null);
  const [sending, setSending] = useState(false);
  const [verifying, setVerifying] = useState(false);
  const [phoneNotice, setPhoneNotice] = useState<PhoneNotice | null>(null);
  const [passwordNotice, setPasswordNotice] = useState<PasswordNotice | null>(null);
  const fields = useFieldErrors<AccountField>(inputIds);

  function forgetProof() {
    setVerifiedPhone(null);
    setCode('');
  }

  return {
    step,
    fields,
    phone,
    code,
    password,
    confirm,
    countdown,
    requestedSeconds,
    sending,
    verifying,
    phoneNotice,
    passwordNotice,
    setPasswordNotice,

    editPhone(next) {
      setPhone(next);
      fields.clear('phone');
      if (verifiedPhone !== null && next.trim() !== verifiedPhone) {
        forgetProof();
        setRequestedSeconds(null);
        setCountdown(0);
        setPhoneNotice({ kind: 'phone-changed' });
      } else if (phoneNotice?.kind === 'refused') {
        setPhoneNotice(null);
      }
    },
    editCode(next) {
      // Trimmed before it is cut: a code copied with a blank still fits.
      setCode(next.trim().slice(0, 6));
      fields.clear('smsCode');
    },
    editPassword(next) {
      setPassword(next);
      fields.clear('password');
    },
    editConfirm(next) {
      setConfirm(next);
      fields.clear('confirm');
    },

    async sendCode() {
      if (countdown > 0 || sending || verifying) return;
      if (fields.show({ ...fields.errors, phone: phoneError(phone) }, ['phone'])) return;
      setPhoneNotice(null);
      setSending(true);
      const answer = await sendSms(phone.trim());
      setSending(false);
      if (answer.ok) {
        fields.clear('smsCode');
        const waits = answer.cooldownSeconds > 0;
        setCountdown(waits ? answer.cooldownSeconds : 0);
        setRequestedSeconds(waits ? answer.cooldownSeconds : null);
        // The pressed button cannot keep the focus, and the code comes next; but nobody is taken out of another field.
        if (!(document.activeElement instanceof HTMLInputElement)) {
          document.getElementById(inputIds.smsCode)?.focus();
        }
      } else {
        setPhoneNotice({ kind: 'error', key: registerErrorKey(answer.reason, 'send') });
      }
    },

    async verify() {
      if (verifying) return;
      const errors = { phone: phoneError(phone), smsCode: codeError(code) };
      if (fields.show(errors, ['phone', 'smsCode'])) return;
      if (phone.trim() === verifiedPhone) {
        setStep(1);
        return;
      }
      setPhoneNotice(null);
      setVerifying(true);
      const answer = await verifySms(phone.trim(), code.trim());
      setVerifying(false);
      if (answer.ok) {
        setVerifiedPhone(phone.trim());
        setStep(1);
      } else if (answer.reason === 'code-invalid') {
        fields.show({ smsCode: 'auth.register.error.sms-code-rejected' }, ['smsCode']);
      } else if (answer.reason === refusal) {
        setPhoneNotice({ kind: 'refused' });
      } else {
        setPhoneNotice({ kind: 'error', key: registerErrorKey(answer.reason, 'verify') });
      }
    },

    back() {
      setPasswordNotice(null);
      setStep(0);
    },
    reverify() {
      forgetProof();
      setRequestedSeconds(null);
      setPassword('');
      setConfirm('');
      setPasswordNotice(null);
      fields.show({}, []);
      setStep(0);
    },
    refuse() {
      forgetProof();
      setPhoneNotice({ kind: 'refused' });
      setStep(0);
    },
  };
}

function codeError(code: string): TextKey | undefined {
  if (code.trim() === '') return 'auth.register.error.sms-code-required';
  return SMS_CODE_PATTERN.test(code) ? undefined : 'auth.register.error.sms-code-invalid';
}

/** What is wrong with a new password and its repetition; how each page calls an empty one is its own. */
export function newPasswordErrors(
  { password, confirm }: { password: string; confirm: string },
  empty: { password: TextKey; confirm: TextKey },
): { password: TextKey | undefined; confirm: TextKey | undefined } {
  return { password: passwordError(), confirm: confirmError() };

  function passwordError(): TextKey | undefined {
    if (password === '') return empty.password;
    if (hasOtherCharacters(password)) return 'auth.register.error.password-other-char';
    return PASSWORD_PATTERN.test(password) ? undefined : 'auth.register.error.password-invalid';
  }
  function confirmError(): TextKey | undefined {
    if (confirm === '') return empty.confirm;
    return confirm === password ? undefined : 'auth.register.error.password-mismatch';
  }
}
