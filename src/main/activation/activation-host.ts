import type {
  ActivateResult,
  ActivationDetectResult,
  ActivationProgress,
  ActivationSpacePrecheck,
  ActivationSummary,
  AdoptLocalDataResult,
  AdoptStatus,
  BuildSpaceResult,
  DeliveryVerifyResult,
  PinEntryResult,
  PreparePinResult,
  RecoveryDisclosureState,
  RecoveryReadinessView,
  RecoveryStepResult,
  SpaceProposal,
} from '#shared/activation';
import type {
  AccountCardKind,
  AuthorizedPcsView,
  CardLossView,
  LossResult,
  LossSmsResult,
  PinChangeResult,
  PinResetResult,
  PinResetSmsResult,
  UnbindThisPcResult,
} from '#shared/settings';

export interface DetectInspection {
  result: ActivationDetectResult;
  /** Of the card that was classified. */
  cardSn?: string;
}

export type CardPinCheck =
  | { kind: 'ok' }
  | { kind: 'wrong'; leftRetryCnt?: number }
  | { kind: 'locked' }
  | { kind: 'card-changed' }
  /** `untried`: the PIN never reached the card, so a login that it holds is an older one. */
  | { kind: 'error'; untried?: true };

export type PcBoundCheck = 'bound' | 'not-bound' | 'card-changed' | 'unknown';

/** What other areas ask about the inserted card. None of it touches a setup that is under way. */
export interface CardChecks {
  /** Whose card it is, and whether it may be used. Never fails. */
  inspect(): Promise<DetectInspection>;
  /** It may have the factory PIN since a reset, and is to be given no other than that or a new one. */
  newPinDue(cardSn: string | null): boolean;
  /** After "ok" the card stays logged in. */
  verifyPinForSpace(cardSn: string, pin: string): Promise<CardPinCheck>;
  /** Wants the card logged in. */
  checkPcBound(cardSn: string): Promise<PcBoundCheck>;
  /** The service's id of the card; null unless it is the signed-in account's. Fails when the service can't be asked. */
  ownCardId(cardSn: string): Promise<string | null>;
  /** The card's SM2 signature. Fails with "card-unavailable" or "card-changed". */
  signInCard(cardSn: string, data: Uint8Array): Promise<Uint8Array>;
}

/** One run of setup, from the inserted card to its encrypted space. */
export interface CardSetup {
  detect(): Promise<ActivationDetectResult>;
  preparePin(): Promise<PreparePinResult>;
  setPin(pin: string): Promise<PinEntryResult>;
  verifyPin(pin: string): Promise<PinEntryResult>;
  summary(): ActivationSummary;
  activate(): Promise<ActivateResult>;
  progress(): ActivationProgress;
  precheckSpace(): Promise<ActivationSpacePrecheck>;
  buildSpace(target: SpaceProposal): Promise<BuildSpaceResult>;
  /** `currentSn`: the verified card, for an offer outside setup. */
  adoptStatus(currentSn: string | null): Promise<AdoptStatus>;
  adoptPendingLocalData(currentSn: string | null): Promise<AdoptLocalDataResult>;
  /** Forgets the run, and the PIN with it. */
  reset(): void;
}

/** What setup has to do with data recovery: the consent of a new user, the arrival of a replacement card. */
export interface RecoverySteps {
  recoveryDisclosure(): Promise<RecoveryDisclosureState>;
  confirmRecoveryDisclosure(): Promise<RecoveryStepResult>;
  recoveryReadiness(): Promise<RecoveryReadinessView>;
  recoverySendSms(): Promise<RecoveryStepResult>;
  recoveryVerifyDelivery(smsCode: string): Promise<DeliveryVerifyResult>;
}

/** The settings of a card in service, `cardSn` being the verified one. None of them fails. */
export interface CardSettings {
  listAuthorizedPcs(cardSn: string): Promise<AuthorizedPcsView>;
  changePin(cardSn: string, currentPin: string, newPin: string): Promise<PinChangeResult>;
  unbindThisPc(cardSn: string, pin: string): Promise<UnbindThisPcResult>;
  resetPinSms(): Promise<PinResetSmsResult>;
  resetPin(smsCode: string, password: string): Promise<PinResetResult>;
  completeResetPin(newPin: string): Promise<PinResetResult>;
  lossState(): Promise<CardLossView>;
  lossReport(): Promise<LossResult>;
  lossRecoverSms(): Promise<LossSmsResult>;
  lossRecover(smsCode: string, password: string): Promise<LossResult>;
  accountCard(): Promise<AccountCardKind>;
  accountHandle(): Promise<string | null>;
}

/** All that takes the card and the service together. A caller asks for the part it needs. */
export interface ActivationHost extends CardChecks, CardSetup, RecoverySteps, CardSettings {}
