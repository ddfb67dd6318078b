import type { AccountActionResult } from './account';
import type { Request } from './requests';

/** The most computers that one card can be bound to. */
export const MAX_AUTHORIZED_PCS = 5;

export interface AuthorizedPc {
  id: string;
  name: string | null;
  /** This computer. */
  current: boolean;
}

export type AuthorizedPcsView =
  | { kind: 'known'; computers: AuthorizedPc[] }
  /** Also when card and service disagree. */
  | { kind: 'unknown' }
  | { kind: 'not-verified' };

export type PinChangeResult =
  | { ok: true }
  /** "failed": a malformed PIN, or the factory PIN or the current one as the new one. "unknown": either may hold now. */
  | { ok: false; reason: 'not-ready' | 'space-open' | 'failed' | 'locked' | 'unknown' }
  /** The tries are named only once few are left. */
  | { ok: false; reason: 'wrong-pin'; remaining?: number };

export type UnbindThisPcResult =
  /** `pendingServerRevoke`: the card has forgotten this computer, the service hasn't. */
  | { ok: true; pendingServerRevoke?: true }
  | { ok: false; reason: 'not-ready' | 'space-close-failed' | 'locked' | 'failed' }
  | { ok: false; reason: 'pin-wrong'; remaining?: number };

export type PinResetFailure =
  | 'not-ready'
  | 'sms-required'
  | 'sms-invalid'
  | 'password-invalid'
  | 'locked'
  | 'not-bound'
  | 'unreachable'
  | 'pin-invalid'
  | 'unknown'
  | 'failed';

export type PinResetSmsResult = { ok: true; cooldownSec: number } | { ok: false; reason: PinResetFailure };
export type PinResetResult = { ok: true } | { ok: false; reason: PinResetFailure };

export interface CardLossView {
  /** "none": the account has no card. "present": its card is inserted, so it can't be reported. */
  kind: 'unknown' | 'none' | 'lost' | 'present' | 'reportable';
}

export type LossFailure =
  | 'not-ready'
  | 'already-lost'
  | 'sms-required'
  | 'sms-invalid'
  | 'password-invalid'
  | 'unreachable'
  | 'failed';

export type LossSmsResult = { ok: true; cooldownSec: number } | { ok: false; reason: LossFailure };
export type LossResult = { ok: true } | { ok: false; reason: LossFailure };

/** Whether the account has a card, wherever that is. */
export type AccountCardKind = 'bound' | 'none' | 'unknown';

/** What proves that it is the account's owner who asks. */
export interface OwnerProof {
  smsCode: string;
  password: string;
}

export interface SettingsRequests {
  'settings.lossState': Request<undefined, CardLossView>;
  'settings.lossReport': Request<undefined, LossResult>;
  'settings.lossRecoverSms': Request<undefined, LossSmsResult>;
  'settings.lossRecover': Request<OwnerProof, LossResult>;
  'settings.accountCard': Request<undefined, { kind: AccountCardKind }>;
  'settings.resetPinSms': Request<undefined, PinResetSmsResult>;
  'settings.authorizedPcs': Request<undefined, AuthorizedPcsView>;
  'settings.accountHandle': Request<undefined, { handle: string | null }>;
  'settings.logout': Request<undefined, AccountActionResult | { ok: false; reason: 'space-close-failed' }>;
  'settings.unbindThisPc': Request<{ pin: string }, UnbindThisPcResult>;
  'settings.resetPin': Request<OwnerProof, PinResetResult>;
  'settings.changePin': Request<{ currentPin: string; newPin: string }, PinChangeResult>;
  'settings.completeResetPin': Request<{ pin: string }, PinResetResult>;
}
