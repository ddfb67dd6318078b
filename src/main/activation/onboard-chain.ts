import type { OnboardStep } from '#shared/activation';
import { errorCodeOf } from './error-code';

/** A card that refuses a PIN names the tries left or is locked; one that does neither has failed. */
export interface PinAnswer {
  ok: boolean;
  leftRetryCnt?: number;
  locked?: boolean;
}

/** All that the chain does to card and service. Each may fail with an error that has a code. */
export interface OnboardOps {
  /** The serial; null unless exactly one card is inserted. */
  queryPresence(): Promise<string | null>;
  logout(): Promise<void>;
  queryBindingStatus(): Promise<string>;
  /** Leaves the card logged in. */
  bindToCurrentUser(pin: string): Promise<unknown>;
  resolveCurrentCardId(): Promise<string | null>;
  getCardSessionState(cardId: string): Promise<{ isActivated: boolean; isLocked: boolean }>;
  verifyPinForActivation(cardId: string, pin: string): Promise<PinAnswer>;
  activateCard(cardId: string): Promise<unknown>;
  /** Settles an activation that was begun and never confirmed; null when there is none. */
  resumeActivation(cardId: string): Promise<object | null>;
  bindCurrentPcMac(): Promise<void>;
  /** False too where the card knows this computer and the service doesn't: its registration is still due. */
  isCurrentPcMacBoundLocally(cardId: string): Promise<boolean>;
  verifyPinForPcBinding(pin: string): Promise<PinAnswer>;
  bindCurrentPc(cardId: string): Promise<unknown>;
}

type OnStep = (step: OnboardStep) => void;
type Log = (line: string) => void;

export interface OnboardInput {
  pin: string;
  expectedCardSn: string;
}

export interface OnboardResult {
  boundToUser: true;
  activated: true;
  boundToThisPc: true;
}

export class OnboardError extends Error {
  override readonly name = 'OnboardError';

  constructor(
    readonly code: string,
    detail?: string,
  ) {
    super(detail === undefined ? code : `${code}: ${detail}`);
  }
}

/**
 * Puts the card into service for the account, on this computer, and leaves it logged in. It remembers nothing:
 * what an earlier run has achieved is read from card and service, and skipped.
 */
export async function runOnboardChain(
  ops: OnboardOps,
  input: OnboardInput,
  onStep: OnStep = () => undefined,
  log: Log = () => undefined,
): Promise<OnboardResult> {
  await takeSteps(ops, input, onStep, log);
  log('DONE bound=true activated=true pc=true');
  return { boundToUser: true, activated: true, boundToThisPc: true };
}

async function takeSteps(
  ops: OnboardOps,
  { pin, expectedCardSn }: OnboardInput,
  onStep: OnStep,
  log: Log,
): Promise<void> {
  if ((await ops.queryPresence()) !== expectedCardSn) {
    throw new OnboardError('F01_CARD_NOT_PRESENT', 'no unique present card or card changed');
  }
  log('defensive logout');
  await ops.logout();

  onStep('account');
  const status = await ops.queryBindingStatus();
  log(`F41 bindingStatus=${status}`);
  if (status === 'bound-other-user') {
    throw new OnboardError('F41_BOUND_OTHER_USER', 'card bound to another account');
  }
  const wasBound = status === 'bound-current-user';
  if (!wasBound) await ops.bindToCurrentUser(pin);
  const cardId = await ops.resolveCurrentCardId();
  if (cardId === null) throw new OnboardError('F41_CARD_ID_UNRESOLVED', 'cardId unresolved after bind');
  const { isActivated, isLocked } = await ops.getCardSessionState(cardId);
  if (isLocked) throw new OnboardError('F42_CARD_LOCKED');

  if (!isActivated) {
    const logIn = async () =>
      requireAccepted(
        await ops.verifyPinForActivation(cardId, pin),
        wasBound ? 'F42_CARD_RESET_DESYNC' : 'F42_PIN_INVALID',
      );
    onStep('computer');
    if (wasBound) await logIn();
    // The card takes its key only from a bound computer, and knows of the binding only after a new login.
    await ops.bindCurrentPcMac();
    await ops.logout();
    await logIn();
    onStep('activate');
    await ops.activateCard(cardId);
    onStep('register');
    await register(ops, cardId, true, log);
    return;
  }

  const resumed = (await ops.resumeActivation(cardId)) !== null;
  const logIn = async () => requireAccepted(await ops.verifyPinForPcBinding(pin), 'F44_PIN_INVALID');
  onStep('register');
  if (wasBound) await logIn();
  if (await ops.isCurrentPcMacBoundLocally(cardId)) return;
  await register(ops, cardId, resumed, log);
  await ops.logout();
  await logIn();
}

async function register(
  ops: OnboardOps,
  cardId: string,
  escrowEstablished: boolean,
  log: Log,
): Promise<void> {
  try {
    await ops.bindCurrentPc(cardId);
  } catch (error) {
    const code = errorCodeOf(error);
    if (code === 'F44_ALREADY_BOUND') return log('F44 already bound (idempotent success)');
    if (code !== 'F44_CARD_NOT_ACTIVATED' || escrowEstablished) throw error;
    throw new OnboardError(
      'F42_ACTIVATION_ESCROW_DESYNC',
      'card firmware reports activated but server escrow is missing; re-initialize the card then re-onboard',
    );
  }
}

function requireAccepted({ ok, leftRetryCnt, locked }: PinAnswer, refusalCode: string): void {
  if (ok) return;
  if (locked ?? leftRetryCnt === 0) throw new OnboardError('F42_CARD_LOCKED');
  if (!leftRetryCnt) throw new OnboardError('CARD_UNREACHABLE', 'no answer to the PIN');
  throw new OnboardError(refusalCode, `leftRetryCnt=${leftRetryCnt}`);
}
