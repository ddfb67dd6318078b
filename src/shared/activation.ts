import type { Request } from './requests';

/** Why a card that was recognised may not be used. "retired": lost, and a replacement has taken its place. */
export type BlockedReason = 'locked' | 'unbinding' | 'lost' | 'retired' | 'loss-unverifiable';

/**
 * What the inserted card is to the signed-in account. `cardTail`, four characters, is all of a serial that setup
 * shows. `partial`: the card is the account's already, but its setup didn't finish.
 */
export type ActivationDetectResult =
  | { outcome: 'no-card' }
  | { outcome: 'multiple-cards' }
  /** Unreadable; with "needs-reset" activated by somebody else, and of use only after a factory reset. */
  | { outcome: 'unrecognized'; cardTail?: string; unrecognizedReason?: 'needs-reset' }
  | { outcome: 'lost-or-blocked'; blockedReason: BlockedReason; cardTail?: string }
  /** Nobody is signed in, or the service couldn't be asked. */
  | { outcome: 'unknown'; cardTail?: string }
  | { outcome: 'belongs-to-another-user'; cardTail?: string }
  | { outcome: 'already-current-account'; cardTail: string }
  | { outcome: 'not-activated'; partial: boolean; cardTail: string }
  /** `notReplacement`: a data recovery is under way, and this is not the card that was sent for it. */
  | { outcome: 'account-has-other-card'; notReplacement?: true; cardTail: string }
  | {
      outcome: 'replacement-card';
      /** "delivery-verification": the SMS code that confirms the card's arrival is still due. */
      replacementStage: 'ready' | 'delivery-verification';
      partial: boolean;
      cardTail: string;
    };

/** Whether setup may go on with this card. */
export function isContinuable(result: ActivationDetectResult): boolean {
  if (result.outcome === 'replacement-card') return result.replacementStage === 'ready';
  return result.outcome === 'already-current-account' || result.outcome === 'not-activated';
}

export type PreparePinResult =
  | { ok: true; mode: 'set' }
  /** `attemptUsed`: looking for the factory PIN has just spent one of the card's tries. */
  | { ok: true; mode: 'verify'; attemptUsed?: true }
  | { ok: false; reason: 'card-changed' | 'locked' | 'unknown' };

export type PinEntryResult =
  | { ok: true }
  /** The tries are named only once few are left. */
  | { ok: false; reason: 'wrong'; remainingAttempts?: number }
  /** Only when a PIN is set: "not-factory", the card has one already; "unknown", it may have taken the new one. */
  | { ok: false; reason: 'invalid' | 'card-changed' | 'not-factory' | 'locked' | 'unknown' | 'failed' };

export interface ActivationSummary {
  /** The masked phone number. */
  accountLabel: string | null;
  /** Four bullets and the detected card's tail. */
  cardLabel: string | null;
  computerLabel: string | null;
}

export type ActivateFailure =
  | {
      ok: false;
      reason: 'card-changed' | 'consent-required' | 'pin-expired' | 'locked' | 'computer-limit' | 'unknown';
    }
  | { ok: false; reason: 'blocked'; detect: ActivationDetectResult }
  | { ok: false; reason: 'failed'; retryable: boolean };

/**
 * "adoptable": this computer holds data of a card that this one replaced, and the user may take it over. "adopted": the
 * drive of that card is this one's now.
 */
export type ActivateResult = { ok: true; localData?: 'adoptable' | 'adopted' } | ActivateFailure;

export type OnboardStep = 'account' | 'computer' | 'activate' | 'register';

export interface ActivationProgress {
  /** Null while no card is being put into service. */
  step: OnboardStep | null;
}

/** The size of an encrypted space in GiB, and its drive. */
export interface SpaceProposal {
  capacityGb: number;
  drive: string;
}

export type ActivationSpacePrecheck =
  /** `existing`: the card has it here already, and it only needs to be opened. */
  | ({ kind: 'ok'; existing?: true } & SpaceProposal)
  /** A space file of this card lies here that no registry knows. */
  | { kind: 'conflict' }
  | { kind: 'too-small' }
  /** No card was activated in this run of setup. */
  | { kind: 'card-changed' };

/** Drives are a letter and a colon. */
export type BuildSpaceResult =
  | { ok: true; workspace: SpaceProposal }
  | { ok: false; reason: 'card-changed' | 'too-small' | 'disk-full' | 'conflict' | 'unknown' }
  /** Nothing was built: this is what can be had now. */
  | ({ ok: false; reason: 'changed' } & SpaceProposal)
  | { ok: false; reason: 'failed'; retryable: boolean };

export interface AdoptStatus {
  /** Null: it couldn't be found out. */
  available: boolean | null;
}

export type AdoptLocalDataResult = { ok: true } | { ok: false; reason: 'failed' | 'unknown' };

export interface RecoveryDisclosureState {
  state: 'confirmed' | 'required' | 'unknown';
}

export type RecoveryReadinessView =
  | { state: 'ready' }
  /** `missing` in the service's words. */
  | { state: 'not-ready'; missing: string[] }
  | { state: 'unknown' };

export type RecoveryStepResult = { ok: true } | { ok: false; reason: 'network' | 'unknown' | 'failed' };

/** "invalid": the SMS code. */
export type DeliveryVerifyResult = RecoveryStepResult | { ok: false; reason: 'invalid' };

export interface ActivationRequests {
  'activation.detect': Request<undefined, ActivationDetectResult>;
  'activation.preparePin': Request<undefined, PreparePinResult>;
  'activation.reset': Request<undefined, undefined>;
  'activation.summary': Request<undefined, ActivationSummary>;
  'activation.recoveryDisclosure': Request<undefined, RecoveryDisclosureState>;
  'activation.confirmRecoveryDisclosure': Request<undefined, RecoveryStepResult>;
  'activation.recoveryReadiness': Request<undefined, RecoveryReadinessView>;
  'activation.recoverySendSms': Request<undefined, RecoveryStepResult>;
  'activation.adoptLocalData': Request<undefined, AdoptLocalDataResult>;
  'activation.adoptStatus': Request<undefined, AdoptStatus>;
  'activation.activate': Request<undefined, ActivateResult>;
  'activation.progress': Request<undefined, ActivationProgress>;
  'activation.precheckSpace': Request<undefined, ActivationSpacePrecheck>;
  'activation.setPin': Request<{ pin: string }, PinEntryResult>;
  'activation.verifyPin': Request<{ pin: string }, PinEntryResult>;
  'activation.recoveryVerifyDelivery': Request<{ smsCode: string }, DeliveryVerifyResult>;
  'activation.buildSpace': Request<SpaceProposal, BuildSpaceResult>;
}
