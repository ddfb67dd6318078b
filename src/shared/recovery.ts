import type { Request } from './requests';

export const RECOVERY_PROBLEM_TYPES = ['lost', 'damaged', 'pin-locked'] as const;
export type RecoveryProblemType = (typeof RECOVERY_PROBLEM_TYPES)[number];

/** The SMS codes of a data recovery. */
export const RECOVERY_SMS_CODE_RE = /^[0-9]{4,8}$/;

export interface RecoveryApplication {
  /** 8 to 64 letters, digits, "_" and "-". The same id again gives the same case, never a second one. */
  clientRequestId: string;
  smsCode: string;
  problemType: RecoveryProblemType;
}

export type RecoverySmsResult =
  | { ok: true }
  | { ok: false; reason: 'rate-limited' | 'network' | 'unknown' | 'failed' };

export type RecoverySubmitResult =
  /** "replayed": this application had arrived before. "open-exists": another one is open, and this is its case. */
  | { state: 'created' | 'replayed' | 'open-exists'; caseId: string; createdAt: string }
  /** The application may have arrived: ask for the current case. */
  | { state: 'unknown' }
  | { state: 'failed'; reason: 'sms-invalid' | 'not-submitted' };

export type RecoveryCurrentResult =
  | { state: 'found'; caseId: string; createdAt: string }
  | { state: 'none' }
  | { state: 'unknown' };

export type RecoveryCardAccess = 'verified' | 'pin-required' | 'blocked';

export type RecoveryEntryResult =
  | { state: 'unknown' }
  | { state: 'apply' }
  /**
   * The replacement card is in service, and the data waits to be verified. "pending": until then the card can't read
   * all of it.
   */
  | { state: 'verify'; access: RecoveryCardAccess; materials?: 'pending' };

/** In the order in which they are verified. */
export const RECOVERY_AREAS = ['space', 'vault', 'conversation', 'cloud'] as const;
export type RecoveryArea = (typeof RECOVERY_AREAS)[number];

/** "none": the area holds no data, which counts as verified. "incomplete": it holds some that can't be reached yet. */
export type AreaCheck = 'ok' | 'none' | 'incomplete' | 'unknown';

export interface RecoveryFindings {
  areas: Record<RecoveryArea, AreaCheck>;
  /** Whether the service has made every key ready for the replacement card. */
  materials: 'ready' | 'pending';
}

export type RecoveryVerifyResult =
  | { state: 'not-ready' }
  | ({ state: 'incomplete' | 'unknown' } & RecoveryFindings)
  | ({ state: 'completed'; record: { caseId: string; completedAt: string | null } } & RecoveryFindings);

export interface RecoveryRequests {
  'recovery.sendSms': Request<undefined, RecoverySmsResult>;
  'recovery.current': Request<undefined, RecoveryCurrentResult>;
  'recovery.entry': Request<undefined, RecoveryEntryResult>;
  'recovery.verify': Request<undefined, RecoveryVerifyResult>;
  'recovery.submit': Request<RecoveryApplication, RecoverySubmitResult>;
}
