import type { TextKey } from '@corvel/i18n';
import type { AccountFailureReason } from '#shared/account';

/** The message for an SMS step of registration or recovery that failed, unless the step has a better place for it. */
export function registerErrorKey(reason: AccountFailureReason, phase: 'send' | 'verify'): TextKey {
  switch (reason) {
    case 'rate-limited':
      return 'auth.register.error.sms-rate-limited';
    case 'network':
      return 'auth.register.error.step1-network';
    case 'unknown':
      return phase === 'send' ? 'auth.register.error.sms-unknown' : 'auth.register.error.verify-unknown';
    default:
      return 'auth.register.error.step1-failed';
  }
}
